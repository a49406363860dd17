import type {
  BufferAttribute,
  BufferGeometry,
  InterleavedBufferAttribute,
  Mesh,
  Object3D,
  SkinnedMesh,
  Texture,
} from "three";
import { MIB } from "../lib/bytes.ts";
import { wholeBytes } from "./memory-bytes.ts";
import { isTexture, materialValues, modelMaterials } from "./model-materials.ts";

export interface RoomMemoryInventory {
  bytes: number;
  textureCpuBytes: number;
  textureGpuBytes: number;
  geometryCpuBytes: number;
  geometryGpuBytes: number;
  overheadBytes: number;
  textureCount: number;
  imageCount: number;
  geometryCount: number;
}

/**
 * What a parsed room owns. Shared images and buffers count once on the processor's side, while every
 * texture object counts on the GPU. `textures` are those that only shader hooks know.
 */
export function estimateRoomMemory(
  root: Object3D,
  { textures = [], ...options }: { textures?: Iterable<Texture>; overheadBytes?: number } = {},
): RoomMemoryInventory {
  const overheadBytes = wholeBytes(options.overheadBytes ?? 4 * MIB, "overheadBytes");
  const geometries = new Set<BufferGeometry>();
  const found = new Set(textures);
  const collect = (value: unknown): void => {
    if (Array.isArray(value)) value.forEach(collect);
    else if (isTexture(value)) found.add(value);
  };
  root.traverse((node) => {
    const { geometry, skeleton } = node as Partial<Mesh & SkinnedMesh>;
    if (geometry) geometries.add(geometry);
    collect(skeleton?.boneTexture);
  });
  collect([...modelMaterials(root)].map(materialValues));
  const geometry = measureGeometries(geometries);
  const texture = measureTextures(found);
  const sizes = { ...texture.sizes, ...geometry, overheadBytes };
  return {
    bytes: Object.values(sizes).reduce((sum, size) => sum + size),
    ...sizes,
    textureCount: found.size,
    imageCount: texture.imageCount,
    geometryCount: geometries.size,
  };
}

function measureGeometries(geometries: Set<BufferGeometry>) {
  const owners = new Set<{ array: ArrayBufferView }>();
  for (const { attributes, index, morphAttributes } of geometries) {
    const all = [...Object.values(attributes), index, ...Object.values(morphAttributes).flat()];
    for (const attribute of all as (BufferAttribute | InterleavedBufferAttribute | null)[]) {
      if (attribute) owners.add("data" in attribute ? attribute.data : attribute);
    }
  }
  const arrays = [...owners].map(({ array }) => array);
  const blocks = new Set(arrays.map(({ buffer }) => buffer));
  return {
    geometryCpuBytes: [...blocks].reduce((sum, { byteLength }) => sum + byteLength, 0),
    geometryGpuBytes: arrays.reduce((sum, { byteLength }) => sum + byteLength, 0),
  };
}

interface ImageSource {
  width?: number;
  height?: number;
  depth?: number;
  naturalWidth?: number;
  naturalHeight?: number;
  videoWidth?: number;
  videoHeight?: number;
  data?: { byteLength?: number } | null;
}

function measureTextures(textures: Set<Texture>) {
  const images = new Set<ImageSource>();
  const sizes = { textureCpuBytes: 0, textureGpuBytes: 0 };
  for (const { image, source, generateMipmaps } of textures) {
    const sources = [image ?? source?.data ?? []].flat() as ImageSource[];
    let base = 0;
    for (const one of sources) {
      const bytes = pixelBytes(one);
      base += bytes;
      if (!images.has(one)) sizes.textureCpuBytes += bytes;
      images.add(one);
    }
    sizes.textureGpuBytes += Math.ceil(generateMipmaps ? (base * 4) / 3 : base);
  }
  return { sizes, imageCount: images.size };
}

/** Four bytes a pixel at least, since compressed sources are decoded to that. */
function pixelBytes(image: ImageSource): number {
  const width = image.width || image.naturalWidth || image.videoWidth || 0;
  const height = image.height || image.naturalHeight || image.videoHeight || 0;
  return Math.max(width * height * (image.depth || 1) * 4, image.data?.byteLength ?? 0);
}
