/** The smallest files that pass for a character, for tests. */
import { type GltfDocument, packGlb, parseCharacterGlb } from "./character-glb.ts";

/** Enough of a PNG for its size to be read, and for a decoder to fail on it. */
export function pngHeader(width: number, height: number): Uint8Array {
  const view = new DataView(new ArrayBuffer(32));
  view.setUint16(0, 0x8950);
  view.setUint32(16, width);
  view.setUint32(20, height);
  return new Uint8Array(view.buffer);
}

export interface TestModel {
  /** Its base colour. */
  image?: Uint8Array;
  /** The rest rotation of its one bone. */
  hips?: number[];
  /** Members that replace the document's. */
  changes?: object;
}

/** One triangle on one bone. */
export function modelFile({ image, hips = [0, 0, 0, 1], changes }: TestModel = {}): ArrayBuffer {
  const floats = (...values: number[]) => new Uint8Array(Float32Array.from(values).buffer);
  const chunks = [
    floats(0, 0, 0, 1, 0, 0, 0, 1, 1),
    new Uint8Array(12),
    floats(1, 0, 0, 0, 1, 0, 0, 0, 1, 0, 0, 0),
    ...(image ? [image] : []),
  ];
  const attributes = { POSITION: 0, JOINTS_0: 1, WEIGHTS_0: 2 };
  const json = {
    asset: { version: "2.0" },
    buffers: [{}],
    bufferViews: chunks.map(() => ({ buffer: 0, byteLength: 0 })),
    accessors: [
      {
        bufferView: 0,
        count: 3,
        type: "VEC3",
        componentType: 5126,
        min: [0, 0, 0],
        max: [1, 1, 1],
      },
      { bufferView: 1, count: 3, type: "VEC4", componentType: 5121 },
      { bufferView: 2, count: 3, type: "VEC4", componentType: 5126 },
    ],
    meshes: [{ primitives: [{ attributes, material: 0 }] }],
    materials: [image ? { pbrMetallicRoughness: { baseColorTexture: { index: 0 } } } : {}],
    ...(image && { textures: [{ source: 0 }], images: [{ bufferView: 3, mimeType: "image/png" }] }),
    skins: [{ joints: [1] }],
    nodes: [
      { mesh: 0, skin: 0 },
      { name: "Hips", rotation: hips },
    ],
    scenes: [{ nodes: [0, 1] }],
    ...changes,
  };
  return packGlb(json as GltfDocument, chunks);
}

/** Four by four reddish pixels, in a form that no graphics card reads. */
export const KTX2_PIXELS =
  "q0tUWCAyMLsNChoKAAAAAAEAAAAEAAAABAAAAAAAAAAAAAAAAQAAAAEAAAAAAAAAaAAAACwAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAACgAAAAAAAAABAAAAAAAAAAEAAAAAAAAAAsAAAAAAAAAAIAKACmAQIAAwMAABAAAAAAAAAAAAB/AAAAAAAAAAAA/////wAAAAAAAAAAAAAAABeZTOYfAAAAAAAAAAAAAAA=";

export function ktx2ModelFile(): ArrayBuffer {
  const image = Uint8Array.from(atob(KTX2_PIXELS), (byte) => byte.charCodeAt(0));
  const extensions = { KHR_texture_basisu: { source: 0 } };
  const changes = {
    textures: [{ extensions }],
    images: [{ bufferView: 3, mimeType: "image/ktx2" }],
    extensionsUsed: Object.keys(extensions),
  };
  return modelFile({ image, changes });
}

/** The same triangle with its skin, as a Draco encoder wrote it. */
const DRACO_TRIANGLE =
  "RFJBQ08CAgEBAAAAAwECAQAAAQf/AREBAQABAQAD/wAAAAAAAQAAAQAJAwAAAgEEAgQAAQEBBAkEAAICAQEBAAMDVRWtKgMEcIGxUAAAAAD/PwAAAAAAAAAAAAAAAAAAAACAPw4BAQEBAQEBQAEAAAAAAAAAAAABAQEBAQEBQAEAAAAAAAAAAAAAAIA/AAAAAAAAAAAAAAAAAACAPww=";

export function dracoModelFile(): ArrayBuffer {
  const { json } = parseCharacterGlb(modelFile());
  const attributes = { POSITION: 0, JOINTS_0: 1, WEIGHTS_0: 2 };
  const extensions = { KHR_draco_mesh_compression: { bufferView: 0, attributes } };
  const compressed = {
    ...json,
    extensionsUsed: Object.keys(extensions),
    bufferViews: json.bufferViews!.slice(0, 1),
    accessors: json.accessors!.map((accessor) => ({ ...accessor, bufferView: undefined })),
    meshes: [{ primitives: [{ attributes, extensions }] }],
  };
  return packGlb(compressed, [Uint8Array.from(atob(DRACO_TRIANGLE), (byte) => byte.charCodeAt(0))]);
}
