import { MIB } from "../../bytes.ts";
import { refusal } from "./character-errors.ts";
import { characterGeometryBytes, embeddedImageSize, parseCharacterGlb } from "./character-glb.ts";
import {
  LOCAL_CHARACTER_FILE_LIMIT,
  LOCAL_CHARACTER_RUNTIME_LIMIT,
  localCharacterAdditionalBytes,
  localCharacterTexturePlan,
  reviewedLocalTextureSource,
  type TexturePlan,
} from "./character-local-texture-plan.ts";
import { characterTextureBytes, characterTextureSizes } from "./character-texture-policy.ts";

/** For nodes, skeletons and materials. */
const MODEL_ALLOWANCE = 2 * MIB;

const byCaps = (sizes: number[]): TexturePlan => ({
  sizes,
  bytes: characterTextureBytes(sizes),
  textureSize: Math.max(0, ...sizes),
});

/**
 * The caps of a model's images and the bytes of the whole model once decoded, from the file's own
 * description. Nothing when it doesn't fit into `freeBytes`; throws when the file itself is at fault.
 */
export function planReservation(
  file: ArrayBuffer,
  colourSize: number,
  freeBytes: number,
): TexturePlan | undefined {
  const glb = parseCharacterGlb(file);
  const { json } = glb;
  const fixed =
    characterGeometryBytes(json) + localCharacterAdditionalBytes(json) + MODEL_ALLOWANCE;
  let plan: TexturePlan | undefined;
  if (reviewedLocalTextureSource(json)) {
    if (file.byteLength > LOCAL_CHARACTER_FILE_LIMIT) throw refusal("fileBudget");
    const dimensions = (json.images ?? []).map((_, index) => embeddedImageSize(glb, index));
    const available = Math.min(freeBytes, LOCAL_CHARACTER_RUNTIME_LIMIT) - fixed;
    plan = localCharacterTexturePlan(json, dimensions, colourSize, available);
  } else {
    plan = byCaps(characterTextureSizes(json, colourSize));
    if (colourSize === 1024 && fixed + plan.bytes > freeBytes)
      plan = byCaps(plan.sizes.map(() => 512));
  }
  // Written so that a count which is no number doesn't fit either.
  if (!plan || !(fixed + plan.bytes <= freeBytes)) return undefined;
  return { ...plan, bytes: Math.ceil(fixed + plan.bytes) };
}
