import {
  Box3,
  type Intersection,
  type Material,
  Matrix3,
  type Mesh,
  type Object3D,
  Raycaster,
  type SkinnedMesh,
  Vector3,
} from "three";

/** Two carpets, by source instance, whose top faces lie in one plane. */
export interface FloorLayerPair {
  a: number;
  b: number;
  /** Largest height difference measured, in metres. */
  maxGap: number;
}

export interface FloorLayersResult {
  pairs: FloorLayerPair[];
  /** Polygon-offset units by source instance; more negative lies on top. */
  layers: { id: number; units: number }[];
}

const CARPET = "地毯";
const MAX_CARPETS = 128;
const MAX_HEIGHT = 0.06;
const MIN_WIDTH = 0.1;
const MIN_OVERLAP = 0.02;
/** Metres between two tops that count as one plane. */
const MAX_GAP = 0.0002;
/** Fractions of the overlap's x and z extents where both carpets must be hit. */
const PROBES = [
  [0.25, 0.25],
  [0.75, 0.25],
  [0.5, 0.5],
  [0.25, 0.75],
  [0.75, 0.75],
];

interface Carpet {
  id: number;
  meshes: Set<Mesh>;
  bounds: Box3;
  links: Carpet[];
}

const results = new WeakMap<Object3D, FloorLayersResult>();

function isPlain(mesh: Mesh): boolean {
  const materials = [mesh.material].flat();
  return (
    !(mesh as Partial<SkinnedMesh>).isSkinnedMesh &&
    materials.every((each) => !each.transparent && each.depthWrite && !each.polygonOffset)
  );
}

/** One carpet for each source instance, even when several nodes of it carry the carpet's name. */
function collectCarpets(root: Object3D): Carpet[] {
  const carpets = new Map<number, Carpet>();
  root.traverse((node) => {
    const { category, name, sourceInstance: id } = node.userData;
    if ((category !== CARPET && name !== CARPET) || !Number.isSafeInteger(id) || id < 0) return;
    const carpet = carpets.get(id) ?? { id, meshes: new Set(), bounds: new Box3(), links: [] };
    carpets.set(id, carpet);
    carpet.bounds.expandByObject(node);
    node.traverse((each) => {
      if ((each as Partial<Mesh>).isMesh) carpet.meshes.add(each as Mesh);
    });
  });
  const size = new Vector3();
  return [...carpets.values()]
    .filter(({ meshes, bounds }) => {
      bounds.getSize(size);
      const flat = size.y <= MAX_HEIGHT && size.x >= MIN_WIDTH && size.z >= MIN_WIDTH;
      return meshes.size > 0 && flat && [...meshes].every(isPlain);
    })
    .sort((a, b) => a.id - b.id);
}

const raycaster = new Raycaster();
const normalMatrix = new Matrix3();
const DOWN = new Vector3(0, -1, 0);

function facesUp({ face, object }: Intersection): boolean {
  const normal = face?.normal.clone();
  return normal
    ? normal.applyNormalMatrix(normalMatrix.getNormalMatrix(object.matrixWorld)).y > 0.98
    : false;
}

/** Height of the carpet's top face at a plan point; NaN where there is none. */
function topAt({ meshes, bounds }: Carpet, x: number, z: number): number {
  raycaster.set(new Vector3(x, bounds.max.y + 0.01, z), DOWN);
  raycaster.near = 0;
  raycaster.far = bounds.max.y - bounds.min.y + 0.02;
  return raycaster.intersectObjects([...meshes], false).find(facesUp)?.point.y ?? Number.NaN;
}

/** The largest gap between two tops where they overlap, or undefined unless they share one plane. */
function coplanarGap(a: Carpet, b: Carpet): number | undefined {
  if (Math.abs(a.bounds.max.y - b.bounds.max.y) > MAX_GAP) return;
  const minX = Math.max(a.bounds.min.x, b.bounds.min.x);
  const minZ = Math.max(a.bounds.min.z, b.bounds.min.z);
  const width = Math.min(a.bounds.max.x, b.bounds.max.x) - minX;
  const depth = Math.min(a.bounds.max.z, b.bounds.max.z) - minZ;
  if (width < MIN_OVERLAP || depth < MIN_OVERLAP) return;
  let largest = 0;
  for (const [u, v] of PROBES) {
    const x = minX + u * width;
    const z = minZ + v * depth;
    const gap = Math.abs(topAt(a, x, z) - topAt(b, x, z));
    if (!(gap <= MAX_GAP)) return;
    largest = Math.max(largest, gap);
  }
  return largest;
}

function findPairs(carpets: readonly Carpet[]): FloorLayerPair[] {
  const pairs: FloorLayerPair[] = [];
  carpets.forEach((a, index) => {
    for (const b of carpets.slice(index + 1)) {
      const maxGap = coplanarGap(a, b);
      if (maxGap === undefined) continue;
      a.links.push(b);
      b.links.push(a);
      pairs.push({ a: a.id, b: b.id, maxGap });
    }
  });
  return pairs;
}

/** Groups of carpets that lie on each other, directly or through others; each in source order. */
function stacks(carpets: readonly Carpet[]): Carpet[][] {
  const seen = new Set<Carpet>();
  const found: Carpet[][] = [];
  for (const start of carpets) {
    if (!start.links.length || seen.has(start)) continue;
    const stack = new Set([start]);
    for (const carpet of stack) for (const link of carpet.links) stack.add(link);
    for (const carpet of stack) seen.add(carpet);
    found.push([...stack].sort((a, b) => a.id - b.id));
  }
  return found;
}

/**
 * Corners are snapped to a fraction of a pixel before depth is interpolated, so two planes that are
 * seen at an angle part by that fraction of their depth slope. Units alone can't cover it.
 */
const SLOPE_PER_UNIT = 1 / 16;

/** A clone that draws `units` nearer. `Material.clone()` leaves the compile hook and its key behind. */
function offsetMaterial(source: Material, units: number): Material {
  const material = source.clone();
  material.onBeforeCompile = source.onBeforeCompile;
  material.customProgramCacheKey = source.customProgramCacheKey;
  material.polygonOffset = true;
  material.polygonOffsetFactor = units * SLOPE_PER_UNIT;
  material.polygonOffsetUnits = units;
  return material;
}

function offsetCarpet({ meshes }: Carpet, units: number) {
  const clones = new Map<Material, Material>();
  const replace = (source: Material) => {
    const clone = clones.get(source) ?? offsetMaterial(source, units);
    clones.set(source, clone);
    return clone;
  };
  for (const mesh of meshes) {
    mesh.material = Array.isArray(mesh.material)
      ? mesh.material.map(replace)
      : replace(mesh.material);
  }
}

/**
 * Gives carpets whose tops lie in one plane a depth bias each, so that they don't flicker. Nothing
 * is moved or merged. Runs once for a root; later calls return the first result.
 */
export function prepareCoplanarFloorLayers(root: Object3D): FloorLayersResult {
  const known = results.get(root);
  if (known) return known;
  root.updateWorldMatrix(true, true);
  const result: FloorLayersResult = { pairs: [], layers: [] };
  results.set(root, result);
  const carpets = collectCarpets(root);
  if (carpets.length > MAX_CARPETS) return result;
  result.pairs = findPairs(carpets);
  for (const stack of stacks(carpets)) {
    stack.forEach((carpet, rank) => {
      const units = -2 * (rank + 1);
      offsetCarpet(carpet, units);
      result.layers.push({ id: carpet.id, units });
    });
  }
  return result;
}
