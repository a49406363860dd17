/** Reviewed local characters are charged by their images' real sizes, and shrink until they fit. */
import { reviewedLocalSources } from "../../../distribution/local-characters.ts";
import { MIB } from "../../bytes.ts";
import { isRecord } from "../../strict-records.ts";
import { cappedSize, type GltfDocument, type ImageSize } from "./character-glb.ts";
import {
  characterTextureSizes,
  imageThirds,
  raiseCaps,
  textureSources,
} from "./character-texture-policy.ts";

/** Bytes that one such character may reserve, however large the budget. */
export const LOCAL_CHARACTER_RUNTIME_LIMIT = 64_000_000;
export const LOCAL_CHARACTER_FILE_LIMIT = 17_811_592;

export interface TexturePlan {
  /** A cap for each image. */
  sizes: number[];
  bytes: number;
  /** The longest edge of any image after capping. */
  textureSize: number;
}

type Document = Partial<GltfDocument>;

/** The runtime key of a model whose rig record names the very source that was reviewed. */
function reviewedKey({ scenes, scene = 0 }: Document): string | undefined {
  const record = scenes?.[scene]?.extras?.tolvaneLocalRig;
  if (!isRecord(record)) return undefined;
  const [key] =
    Object.entries(reviewedLocalSources).find(
      ([key, digest]) => key === record.runtimeKey && digest === record.sourceSha256,
    ) ?? [];
  const isValid =
    record.schema === "tolvane-local-rig/v1" &&
    record.assetId === `local-character-${key}` &&
    record.revision === 1 &&
    record.retarget === "reviewed-world-space";
  return isValid ? key : undefined;
}

export const reviewedLocalTextureSource = (json: Document) => reviewedKey(json) !== undefined;

/** What its face and arm skinning take at run time. */
export function localCharacterAdditionalBytes(json: Document): number {
  const key = reviewedKey(json);
  if (!key) return 0;
  return (key === "nitro-preview" ? 12 : 5) * MIB;
}

export function localTextureBytes(
  { textures = [] }: Document,
  dimensions: readonly ImageSize[],
  sizes: readonly number[],
): number {
  const isEdge = (value: number) => Number.isFinite(value) && value >= 1;
  if (dimensions.length !== sizes.length || !dimensions.flat().every(isEdge)) {
    throw new Error("角色贴图尺寸无效");
  }
  const used = textures.map((texture) => textureSources(texture)[0]);
  let thirds = 0;
  for (const [index, size] of dimensions.entries()) {
    const [width, height] = cappedSize(size, sizes[index]);
    const copies = used.filter((image) => image === index).length;
    thirds += imageThirds(width * height, Math.max(1, copies));
  }
  return Math.ceil(thirds / 3);
}

const FACE = /(^|[-_ ])face($|[-_ ])/i;

function faceImages({ materials = [], textures = [] }: Document): number[] {
  return materials.flatMap(({ name = "", pbrMetallicRoughness }) => {
    const use = FACE.test(name) && pbrMetallicRoughness?.baseColorTexture;
    return use ? textureSources(textures[use.index]).slice(0, 1) : [];
  });
}

/** Caps from the finest down; the face keeps its sharpness longest. */
function ladder(full: number): [colour: number, detail: number, face: number][] {
  const half = Math.min(1024, full);
  return [
    [full, 1024, full],
    [half, 512, full],
    [half, 256, full],
    [512, 256, half],
    [512, 128, half],
    [256, 128, half],
    [512, 256, 512],
    [256, 128, 512],
  ];
}

/** The finest caps that fit; nothing for an ordinary model, or when none does. */
export function localCharacterTexturePlan(
  json: Document,
  dimensions: readonly ImageSize[],
  colourSize: number,
  availableBytes: number,
): TexturePlan | undefined {
  if (!reviewedLocalTextureSource(json)) return undefined;
  const faces = faceImages(json);
  for (const [colour, detail, face] of ladder(colourSize)) {
    const sizes = characterTextureSizes(json, colour, detail);
    raiseCaps(sizes, faces, face);
    const bytes = localTextureBytes(json, dimensions, sizes);
    if (!(bytes <= availableBytes)) continue;
    const edges = dimensions.map((size, index) => Math.min(Math.max(...size), sizes[index]));
    return { sizes, bytes, textureSize: Math.max(0, ...edges) };
  }
  return undefined;
}
