/** How large the images of a character may be. A cap is the longest edge allowed, in pixels. */
import type { GltfDocument, GltfTexture } from "./character-glb.ts";

/** The images that a texture may show: its own source first, then its extensions' variants. */
export function textureSources(texture: GltfTexture | undefined): number[] {
  const variants = Object.values(texture?.extensions ?? {}).map((extension) => extension?.source);
  return [texture?.source, ...variants].filter((source) => typeof source === "number");
}

/** Raises the caps of these images, where they exist, to at least `cap`. */
export function raiseCaps(caps: number[], images: readonly number[], cap: number): void {
  for (const image of images) {
    if (image in caps) caps[image] = Math.max(caps[image], cap);
  }
}

/** A cap for each image: base colour and emission get the colour size, all else the detail size. */
export function characterTextureSizes(
  { images = [], materials = [], textures = [] }: Partial<GltfDocument>,
  colourSize = 1024,
  detailSize = 1024,
): number[] {
  const caps = images.map(() => detailSize);
  const colourImages = materials
    .flatMap((material) => [
      material.pbrMetallicRoughness?.baseColorTexture,
      material.emissiveTexture,
    ])
    .flatMap((use) => (use ? textureSources(textures[use.index]) : []));
  raiseCaps(caps, colourImages, colourSize);
  return caps;
}

/**
 * Thirds of a byte, so that sums stay whole: four bytes a pixel for the decoded image, and a third
 * more than that for each copy on the GPU with its mip maps.
 */
export const imageThirds = (pixels: number, copies = 1) => pixels * 4 * (3 + 4 * copies);

/** What images that fill their caps take once decoded. */
export function characterTextureBytes(sizes: readonly number[]): number {
  return Math.ceil(sizes.reduce((sum, cap) => sum + imageThirds(cap * cap), 0) / 3);
}
