/*
 * Writes a room as one binary glTF file. Each item with charts becomes a mesh node under a root
 * node for its instance, and its geometry goes into a growing binary chunk while the JSON that
 * describes it is collected alongside. The preview pictures are appended to the same chunk after
 * the geometry. Only when everything has been added are the lengths read and both chunks packed,
 * because the JSON has to state the final size.
 */
import type { Chart } from "../bake/atlas-layout.ts";
import { boundsOf, triangulate } from "../mesh/triangles.ts";
import type { Item, Room } from "../rooms/room.ts";

const FLOAT = 5126;
const UNSIGNED_INT = 5125;
const UNSIGNED_SHORT = 5123;
const ARRAY_BUFFER = 34962;
const ELEMENT_ARRAY_BUFFER = 34963;
const LINEAR = 9729;
const LINEAR_MIPMAP_LINEAR = 9987;
const CLAMP_TO_EDGE = 33071;

export function meshName(item: Item, atlasId: string): string {
  return `Instance_${item.instance}_${atlasId}`;
}

/**
 * The room model: unlit materials named after their atlas, one mesh for each item. `previews` are
 * small JPEG pictures of the day atlases; they show while or if an atlas does not load.
 */
export function writeGlb(room: Room, charts: readonly Chart[], previews: Uint8Array[]): Uint8Array {
  const binary = createBinary();
  // The position in this list is the index of the material and of its texture. With atlases 0 and
  // 2 in use, atlas 2 gets material 1, so `previews` must hold one picture for each used atlas, in
  // ascending order.
  const used = [...new Set(charts.map((chart) => chart.atlas))].sort((a, b) => a - b);
  const nodes: Record<string, unknown>[] = [];
  const meshes: Record<string, unknown>[] = [];
  const accessors: Record<string, unknown>[] = [];
  const roots: number[] = [];
  // The mesh nodes of each instance. The root node holds the same array as its `children`, so a
  // later push here also extends the root.
  const parts = new Map<number, number[]>();
  room.items.forEach((item, index) => {
    const own = charts.filter((chart) => chart.item === index);
    // glTF does not allow a mesh without primitives, so an item with no charts is left out.
    if (own.length === 0) return;
    // A mesh has a single material, so all charts of an item need to lie in the atlas of its first
    // one.
    const atlas = own[0]!.atlas;
    const atlasId = room.atlases[atlas]!.id;
    meshes.push({
      name: meshName(item, atlasId),
      primitives: [{ ...writeGeometry(binary, accessors, own), material: used.indexOf(atlas) }],
    });
    // `push` returns the new length, which is why the node's own index is `mesh - 1`.
    const mesh = nodes.push({
      name: meshName(item, atlasId),
      mesh: meshes.length - 1,
      extras: { ...identity(item), ...item.extras, atlas_key: atlasId },
    });
    const siblings = parts.get(item.instance);
    siblings?.push(mesh - 1);
    // The instance already has its root; a second one would split the piece in two.
    if (siblings) return;
    parts.set(item.instance, [mesh - 1]);
    const root = nodes.push({
      name: `${item.instance < 0 ? "Building" : "Furniture"}_${item.instance}`,
      children: parts.get(item.instance),
      extras: {
        ...identity(item),
        name: item.name,
        category: item.category,
        ...(item.instance >= 0 && { interactionRoot: true }),
      },
    });
    roots.push(root - 1);
  });
  // Must run before `binary.length()` and `binary.join()` are called below, or the pictures would
  // be missing from the buffer.
  const images = previews.map((bytes) => ({
    bufferView: binary.add(bytes),
    mimeType: "image/jpeg",
  }));
  const json = {
    asset: { version: "2.0", generator: "Marquil sample world" },
    extensionsUsed: ["KHR_materials_unlit"],
    scene: 0,
    scenes: [{ name: room.key, nodes: roots }],
    nodes,
    meshes,
    materials: used.map((atlas, texture) => ({
      name: `${room.atlases[atlas]!.id}_baked_unlit`,
      pbrMetallicRoughness: {
        baseColorTexture: { index: texture },
        metallicFactor: 0,
        roughnessFactor: 1,
      },
      extensions: { KHR_materials_unlit: {} },
    })),
    textures: images.map((_, source) => ({ source, sampler: 0 })),
    samplers: [
      {
        magFilter: LINEAR,
        minFilter: LINEAR_MIPMAP_LINEAR,
        wrapS: CLAMP_TO_EDGE,
        wrapT: CLAMP_TO_EDGE,
      },
    ],
    images,
    accessors,
    bufferViews: binary.views,
    buffers: [{ byteLength: binary.length() }],
  };
  return pack(json, binary.join());
}

/** Readers differ in which spelling of the source instance they look for. */
export function identity(item: Item): Record<string, unknown> {
  const ids = { sourceInstance: item.instance, source_instance: item.instance };
  // Parts of the building have negative instances and carry no catalogue ids.
  return item.instance < 0 ? ids : { ...ids, instanceId: item.instanceId, assetId: item.assetId };
}

function writeGeometry(
  binary: Binary,
  accessors: Record<string, unknown>[],
  charts: readonly Chart[],
) {
  const positions: number[] = [];
  const uvs: number[] = [];
  const indices: number[] = [];
  for (const chart of charts) {
    const mesh = triangulate(chart.patch);
    // Each patch counts its points from 0. After a first chart of 4 points, index 0 of the second
    // becomes 4.
    const first = positions.length / 3;
    const size = chart.atlasSize;
    for (const value of mesh.points) positions.push(value);
    // Places run from 0 to 1 within a chart. For a chart at x 8, 16 wide, in an atlas of 64, the
    // place 0.5 gives u = (8 + 8) / 64 = 0.25.
    for (let at = 0; at < mesh.places.length; at += 2) {
      uvs.push(
        (chart.x + mesh.places[at]! * chart.width) / size,
        (chart.y + mesh.places[at + 1]! * chart.height) / size,
      );
    }
    for (const index of mesh.indices) indices.push(first + index);
  }
  const count = positions.length / 3;
  // glTF requires bounds on the positions.
  const { min, max } = boundsOf(charts.map((chart) => chart.patch));
  const accessor = (view: number, more: Record<string, unknown>) =>
    accessors.push({ bufferView: view, ...more }) - 1;
  // glTF reserves the highest value of an index type. With 65535 points the last index is 65534,
  // which still fits 16 bits; one more point needs 32.
  const wide = count > 65535;
  return {
    attributes: {
      POSITION: accessor(binary.add(new Float32Array(positions), ARRAY_BUFFER), {
        componentType: FLOAT,
        count,
        type: "VEC3",
        min,
        max,
      }),
      TEXCOORD_0: accessor(binary.add(new Float32Array(uvs), ARRAY_BUFFER), {
        componentType: FLOAT,
        count,
        type: "VEC2",
      }),
    },
    indices: accessor(
      binary.add(wide ? new Uint32Array(indices) : new Uint16Array(indices), ELEMENT_ARRAY_BUFFER),
      {
        componentType: wide ? UNSIGNED_INT : UNSIGNED_SHORT,
        count: indices.length,
        type: "SCALAR",
      },
    ),
  };
}

type Binary = ReturnType<typeof createBinary>;

/** The binary chunk: views of 4-byte aligned parts. */
function createBinary() {
  const parts: Uint8Array[] = [];
  const views: Record<string, unknown>[] = [];
  let length = 0;
  return {
    views,
    // A function, since a plain property would keep the value 0 from the time of creation.
    length: () => length,
    add(data: Uint8Array | Float32Array | Uint16Array | Uint32Array, target?: number): number {
      // Takes just the part of the underlying buffer that `data` covers, which may be a window
      // into a larger one.
      const bytes = new Uint8Array(data.buffer, data.byteOffset, data.byteLength);
      // Three 16-bit indices take 6 bytes and are padded to 8. The view still states 6, while the
      // next one starts at a multiple of 4, as float data needs.
      const padded = new Uint8Array(Math.ceil(bytes.length / 4) * 4);
      padded.set(bytes);
      parts.push(padded);
      views.push({
        buffer: 0,
        byteOffset: length,
        byteLength: bytes.length,
        ...(target && { target }),
      });
      length += padded.length;
      return views.length - 1;
    },
    join: () => Buffer.concat(parts),
  };
}

function pack(json: unknown, binary: Uint8Array): Uint8Array {
  const text = new TextEncoder().encode(JSON.stringify(json));
  const textLength = Math.ceil(text.length / 4) * 4;
  // A 12-byte header, then two chunks that each begin with 8 bytes for length and type. The fill
  // pads the JSON with spaces, as the format demands; everything else is overwritten. JSON of 101
  // bytes takes 104, so the binary data starts at 132.
  const glb = new Uint8Array(12 + 8 + textLength + 8 + binary.length).fill(0x20);
  const view = new DataView(glb.buffer);
  view.setUint32(0, 0x46546c67, true);
  view.setUint32(4, 2, true);
  view.setUint32(8, glb.length, true);
  view.setUint32(12, textLength, true);
  view.setUint32(16, 0x4e4f534a, true);
  glb.set(text, 20);
  view.setUint32(20 + textLength, binary.length, true);
  view.setUint32(24 + textLength, 0x004e4942, true);
  glb.set(binary, 28 + textLength);
  return glb;
}
