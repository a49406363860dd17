/*
 * Makes a baked GLB heavier without changing its look. The file is taken apart into its JSON and
 * one byte array per buffer view; triangles are split and meshes handed to copied materials there,
 * and then offsets are counted anew and all is written as one file. Accessors and views are
 * changed in place, so the layout may only be computed after the last cut. The map that is
 * returned tells the caller which picture each added atlas needs.
 */
import { writeGlb } from "../../src/scene-assets/glb.fixture.ts";

const [JSON_LENGTH_AT, JSON_AT, CHUNK_HEADER] = [12, 20, 8];
/**
 * The component types of glTF, which are the numbers of WebGL's constants.
 */
const [FLOAT, UNSIGNED_INT, UNSIGNED_SHORT] = [5126, 5125, 5123];
const ATLAS = /^(atlas_\d+)(_baked_unlit)$/;

export interface HeavyModel {
  glb: Uint8Array;
  /** Id of each added atlas → id of the atlas whose picture it shows. */
  addedAtlases: Map<string, string>;
}

interface Accessor {
  bufferView: number;
  componentType: number;
  count: number;
  type: string;
}

/**
 * Just the fields that are used here. The others stay in the parsed object and are written out
 * again with it.
 */
interface Gltf {
  accessors: Accessor[];
  bufferViews: { byteOffset: number; byteLength: number }[];
  buffers: { byteLength: number }[];
  materials: { name: string }[];
  meshes: {
    primitives: { attributes: Record<string, number>; indices: number; material: number }[];
  }[];
}

/**
 * The same room with its triangles cut into four, mesh after mesh, until there are this many, and its
 * meshes spread over this many atlases. It looks no different, but weighs like one that was modelled
 * without mercy.
 */
export function makeHeavyModel(model: Buffer, triangles: number, atlases: number): HeavyModel {
  const jsonEnd = JSON_AT + model.readUInt32LE(JSON_LENGTH_AT);
  const gltf: Gltf = JSON.parse(model.toString("utf8", JSON_AT, jsonEnd));
  const binary = model.subarray(jsonEnd + CHUNK_HEADER);
  // Copies, because numbers() reads the whole buffer behind a view: a subarray would still point
  // to the entire file. This relies on each accessor having a view to itself.
  const views = gltf.bufferViews.map(({ byteOffset, byteLength }) =>
    Uint8Array.from(binary.subarray(byteOffset, byteOffset + byteLength)),
  );
  const numbers = (index: number) => {
    const { bufferView, componentType } = gltf.accessors[index];
    const List = { [FLOAT]: Float32Array, [UNSIGNED_INT]: Uint32Array }[componentType];
    return Array.from(new (List ?? Uint16Array)(views[bufferView].buffer));
  };
  const replace = (index: number, values: number[], size: number) => {
    const accessor = gltf.accessors[index];
    // Added vertices can push an index past 65535, so short indices become 32 bits wide on the
    // first cut.
    if (accessor.componentType === UNSIGNED_SHORT) accessor.componentType = UNSIGNED_INT;
    const List = accessor.componentType === FLOAT ? Float32Array : Uint32Array;
    views[accessor.bufferView] = new Uint8Array(new List(values).buffer);
    accessor.count = values.length / size;
  };
  const parts = gltf.meshes.flatMap(({ primitives }) => primitives);
  let total = parts.reduce((sum, { indices }) => sum + gltf.accessors[indices].count / 3, 0);
  for (let next = 0; total < triangles; next = (next + 1) % parts.length) {
    const { attributes, indices } = parts[next];
    const points = numbers(attributes.POSITION);
    const places = numbers(attributes.TEXCOORD_0);
    const corners = numbers(indices);
    // Each triangle that is cut adds three.
    const cut = Math.min(corners.length, 3 * Math.ceil((triangles - total) / 3));
    // The number of corners cut is also the number of triangles gained. If 4 are lacking, 2
    // triangles are cut, which are 6 corners and bring 6 more.
    total += cut;
    // Has to come before the two lines below, because quarter() appends the new vertices to points
    // and places. Old vertices keep their numbers, so the uncut corners remain valid.
    replace(indices, quarter(corners.slice(0, cut), points, places).concat(corners.slice(cut)), 1);
    replace(attributes.POSITION, points, 3);
    replace(attributes.TEXCOORD_0, places, 2);
  }
  const addedAtlases = spreadOverAtlases(gltf, atlases);
  let length = 0;
  for (const [index, view] of gltf.bufferViews.entries()) {
    Object.assign(view, { byteOffset: length, byteLength: views[index].length });
    // Fills each view up to a multiple of four, as floats and 32-bit indices need. Ten bytes get
    // two more, while byteLength stays ten.
    views[index] = Buffer.concat([views[index], Buffer.alloc(-views[index].length & 3)]);
    length += views[index].length;
  }
  gltf.buffers = [{ byteLength: length }];
  return { glb: new Uint8Array(writeGlb(gltf, Buffer.concat(views))), addedAtlases };
}

/** Adds the middle of each edge once, and answers the corners of four triangles for each. */
function quarter(corners: readonly number[], points: number[], places: number[]): number[] {
  const middles = new Map<number, number>();
  const between = (a: number, b: number) => {
    // The smaller number goes first, so that edge 3-7 and edge 7-3 of the neighbouring triangle
    // share one middle. Keys are distinct and exact for numbers below 2 ** 26.
    const edge = Math.min(a, b) * 2 ** 26 + Math.max(a, b);
    const known = middles.get(edge);
    if (known !== undefined) return known;
    for (const [list, size] of [
      [points, 3],
      [places, 2],
    ] as const)
      for (let at = 0; at < size; at++) list.push((list[a * size + at] + list[b * size + at]) / 2);
    const added = points.length / 3 - 1;
    middles.set(edge, added);
    return added;
  };
  const result: number[] = [];
  for (let at = 0; at < corners.length; at += 3) {
    const [a, b, c] = corners.slice(at, at + 3);
    const [ab, bc, ca] = [between(a, b), between(b, c), between(c, a)];
    // Three corner triangles and the inner one, all turning the same way as a, b, c, so that none
    // faces backwards.
    result.push(a, ab, ca, ab, b, bc, ca, bc, c, ab, bc, ca);
  }
  return result;
}

function spreadOverAtlases(gltf: Gltf, count: number): Map<string, string> {
  const { materials } = gltf;
  const owned = materials.map((_, index) => [index]);
  const added = new Map<string, string>();
  for (let number = 20; materials.length < count; number++) {
    // Takes the room's own materials in turn, as owned does not grow: with 3 of them and a count
    // of 8, the copies are of 0, 1, 2, 0, 1.
    const original = materials.length % owned.length;
    const [, source, kind] = ATLAS.exec(materials[original].name)!;
    added.set(`atlas_${number}`, source);
    owned[original].push(materials.length);
    materials.push({ ...materials[original], name: `atlas_${number}${kind}` });
  }
  for (const [index, { primitives }] of gltf.meshes.entries())
    for (const primitive of primitives) {
      // Only copies of the mesh's own material are eligible, so its texture places still fit the
      // picture.
      const choice = owned[primitive.material];
      primitive.material = choice[index % choice.length];
    }
  return added;
}
