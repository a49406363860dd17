/** Turns sculpted parts into skinned meshes that share one small image. */
import { MeshoptSimplifier } from "meshoptimizer";
import { blend, clamp, type Field } from "./fields.ts";
import { type Bitmap, createPalette, type Ramp } from "./palette.ts";
import type { Joint, Point, Pose } from "./rig.ts";
import { type Skin, strongest, type Weights } from "./skin.ts";
import { meshSurface, type Surface } from "./surface-nets.ts";

/** One closed shape of a figure: a sleeve, a head, a shoe. */
export interface Part {
  shape: Field;
  skin: Skin;
  ramp: Ramp;
  /** The position on the ramp; 0 without it. */
  paint?: Field;
  /** Side of the mesher's cells in metres: about half the smallest feature. */
  cell: number;
  triangles: number;
  /** What covers this part in every pose. Triangles inside it are left out. */
  cover?: Field;
  /** How dark creases get; 1 without it. */
  shade?: number;
  /** Parts of one material become one mesh. */
  material?: string;
}

export interface Vertex {
  point: Point;
  normal: Point;
  weights: Weights;
  /** The position on the ramp. */
  paint: number;
  /** Where each morph target that moves this vertex puts it. */
  morphs?: Record<string, Point>;
}

/** Finished triangles, such as an eye that lies on a face. */
export interface Sheet {
  vertices: Vertex[];
  indices: number[];
  ramp: Ramp;
  material?: string;
}

export interface Sculpture {
  skeleton: Joint[];
  /** The pose that the parts are sculpted in. Halfway through its range, a joint bends best. */
  sculpted: Pose;
  parts: Part[];
  sheets: Sheet[];
  /** Size relative to a person: how far the shade of a crease reaches. */
  scale?: number;
}

/** Flat attribute lists, as a glTF primitive has them. */
export interface FigureMesh {
  material: string;
  positions: number[];
  normals: number[];
  uvs: number[];
  joints: number[];
  weights: number[];
  indices: number[];
  /** Offsets by target name; a list may end early or have holes where nothing moves. */
  morphs: Map<string, number[]>;
}

export interface Figure extends Pick<Sculpture, "skeleton" | "sculpted"> {
  meshes: FigureMesh[];
  image: Bitmap;
}

const PLAIN_MATERIAL = "figure";
/** Distances along the normal at which a vertex looks for what shades it, in metres. */
const SHADE_PROBES = [0.008, 0.018, 0.035, 0.06];
/** What the simplifier keeps besides the shape: normal, ramp position, and where joints bend. */
const KEPT_ATTRIBUTES = [0.45, 0.45, 0.45, 2, 1];

export async function buildFigure(sculpture: Sculpture): Promise<Figure> {
  await MeshoptSimplifier.ready;
  const { skeleton, sculpted, parts, sheets, scale = 1 } = sculpture;
  const whole = blend(0, ...parts.map(({ shape }) => shape));
  const bones = new Map(skeleton.map(({ name }, index) => [name, index]));
  const palette = createPalette();
  const meshes = new Map<string, FigureMesh>();

  const add = (sheet: Sheet, shade: number) => {
    const { material = PLAIN_MATERIAL, ramp } = sheet;
    const mesh = meshes.get(material) ?? emptyMesh(material);
    meshes.set(material, mesh);
    const first = mesh.positions.length / 3;
    for (const index of sheet.indices) mesh.indices.push(first + index);
    for (const vertex of sheet.vertices) {
      const light = shade > 0 ? 1 - shade * occlusion(whole, vertex, scale) : 1;
      mesh.uvs.push(...palette.locate(ramp, vertex.paint, light));
      addVertex(mesh, vertex, bones);
    }
  };

  for (const part of parts) add(meshPart(part), part.shade ?? 1);
  for (const sheet of sheets) add(sheet, 0);
  return { skeleton, sculpted, meshes: [...meshes.values()], image: palette.paint() };
}

export function emptyMesh(material: string): FigureMesh {
  const lists = { positions: [], normals: [], uvs: [], joints: [], weights: [], indices: [] };
  return { material, ...lists, morphs: new Map() };
}

function addVertex(mesh: FigureMesh, vertex: Vertex, bones: ReadonlyMap<string, number>) {
  const { point, normal, morphs = {} } = vertex;
  for (const [name, target] of Object.entries(morphs)) {
    const offsets = mesh.morphs.get(name) ?? [];
    mesh.morphs.set(name, offsets);
    for (const axis of [0, 1, 2])
      offsets[mesh.positions.length + axis] = target[axis]! - point[axis]!;
  }
  mesh.positions.push(...point);
  mesh.normals.push(...normal);
  const kept = strongest(vertex.weights);
  for (let place = 0; place < 4; place++) {
    const [bone, weight] = kept[place] ?? [undefined, 0];
    const index = bone === undefined ? 0 : bones.get(bone);
    if (index === undefined) throw new RangeError(`The skeleton has no bone "${bone}"`);
    mesh.joints.push(index);
    mesh.weights.push(weight);
  }
}

/** From 0 in the open to 1 deep in a crease. */
function occlusion(whole: Field, { point: [x, y, z], normal: [u, v, w] }: Vertex, scale: number) {
  let sum = 0;
  for (const probe of SHADE_PROBES) {
    const reach = probe * scale;
    sum += clamp(1 - whole(x + u * reach, y + v * reach, z + w * reach) / reach);
  }
  return sum / SHADE_PROBES.length;
}

function meshPart(part: Part): Sheet {
  const { skin, paint, ramp, material } = part;
  const surface = meshSurface(part.shape, part.cell);
  const dense = surface.points.map(
    (point, index): Vertex => ({
      point,
      normal: surface.normals[index]!,
      weights: skin(...point),
      paint: clamp(paint?.(...point) ?? 0),
    }),
  );
  const kept = simplify(dense, uncovered(surface, part.cover), part.triangles);
  const renumbered = new Map([...new Set(kept)].map((old, index) => [old, index]));
  return {
    vertices: [...renumbered.keys()].map((old) => dense[old]!),
    indices: Array.from(kept, (old) => renumbered.get(old)!),
    ramp,
    material,
  };
}

function uncovered({ points, indices }: Surface, cover?: Field): number[] {
  if (!cover) return indices;
  const shown = points.map((point) => cover(...point) >= 0);
  return indices.filter((_, at) => {
    const first = at - (at % 3);
    return shown[indices[first]!] || shown[indices[first + 1]!] || shown[indices[first + 2]!];
  });
}

function simplify(vertices: Vertex[], indices: number[], triangles: number): Uint32Array {
  const attributes = vertices.flatMap(({ normal, paint, weights }) => {
    const rigidity = [...weights.values()].reduce((sum, weight) => sum + weight * weight, 0);
    return [...normal, paint, rigidity];
  });
  const [kept] = MeshoptSimplifier.simplifyWithAttributes(
    new Uint32Array(indices),
    new Float32Array(vertices.flatMap(({ point }) => point)),
    3,
    new Float32Array(attributes),
    KEPT_ATTRIBUTES.length,
    KEPT_ATTRIBUTES,
    null,
    Math.min(indices.length, 3 * triangles),
    1,
    ["Regularize"],
  );
  return kept;
}
