import { localCatalogModels, localCatalogRoot } from "../../../distribution/local-characters.ts";
import type { CharacterChoice } from "./character-choice.ts";

const models = localCatalogModels.map(({ id, old, mobile }) => {
  const fileAt = (folder: string) => `${localCatalogRoot}${id}/${folder}/${id}.glb`;
  return { id, old: fileAt(`v1/${old}`), mobile: fileAt(`v2/${mobile}`) };
});

/** The file to download: a local character's first file gives way to its lighter one. */
export function mobileCharacterModelUrl(
  choice: Pick<CharacterChoice, "id" | "modelUrl">,
): string | undefined {
  const [, id] = /^(?:catalog|try|owned|account):(.*)$/s.exec(choice.id) ?? [];
  const model = models.find((row) => row.id === id && row.old === choice.modelUrl);
  return model?.mobile ?? choice.modelUrl;
}
