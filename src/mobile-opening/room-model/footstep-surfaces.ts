/*
 * Sorts floors and furniture into five kinds of footstep by the words in their names, then tells
 * which kind lies under a point. Names are matched once, while the resolver is built, and the
 * result is kept per mesh in a map. Each later call only casts a ray down and looks up the mesh it
 * hit. A floor without a telling word counts as wood; such furniture is left out, so the ray
 * passes through it.
 */
import { Matrix3, type Mesh, type Object3D, Raycaster, Vector3 } from "three";
import { isRecord } from "../../lib/strict-records.ts";

export const footstepSurfaces = ["wood", "concrete", "carpet", "grass", "snow"] as const;

export type FootstepSurface = (typeof footstepSurfaces)[number];
export type FootstepResolver = (x: number, z: number, feetY: number) => FootstepSurface;

/** The first that matches wins. */
const RULES: readonly (readonly [FootstepSurface, RegExp])[] = [
  ["carpet", /carpet|\brug\b|地毯|地垫|毛毯/i],
  ["snow", /\bsnow\b|积雪|雪地/i],
  ["grass", /\b(?:grass|lawn)\b|草地|草坪/i],
  ["concrete", /concrete|stone|marble|ceramic|\btile|瓷砖|石材|大理石|水泥|地砖/i],
  ["wood", /wood|parquet|timber|木地板|木纹|实木/i],
];

const NAMING_FIELDS = [
  "footstepSurface",
  "surface",
  "materialName",
  "category",
  "name",
  "model_name",
  "product_name",
];

function namesOf(value: unknown): string {
  if (!isRecord(value)) return typeof value === "string" ? value : "";
  const material = isRecord(value.material) ? value.material.name : undefined;
  return [...NAMING_FIELDS.map((field) => value[field]), material]
    .filter((name) => typeof name === "string")
    .join(" ");
}

/** The surface that a name, or the names in a record, speak of. */
export function footstepSurface(value: unknown): FootstepSurface;
export function footstepSurface<Fallback>(
  value: unknown,
  fallback: Fallback,
): FootstepSurface | Fallback;
export function footstepSurface(value: unknown, fallback: unknown = "wood"): unknown {
  const names = namesOf(value);
  // "Wood tile" gives concrete, as that rule stands before wood. A null fallback comes back as
  // null, which lets callers tell "no match" from wood.
  return RULES.find(([, words]) => words.test(names))?.[0] ?? fallback;
}

function floorSurface({ userData, name, material }: Mesh): FootstepSurface {
  const materials = [material].flat().map((one) => one?.name);
  // User data outranks the mesh and material names, which are read only if it names no surface.
  return footstepSurface(userData, null) ?? footstepSurface([name, ...materials].join(" "));
}

function meshesBelow(nodes: readonly Object3D[]): Mesh[] {
  const meshes: Mesh[] = [];
  for (const top of nodes)
    top.traverse((node) => (node as Mesh).isMesh && meshes.push(node as Mesh));
  return meshes;
}

/** Tells what lies under a foot, by one short ray; ask only when a step is about to sound. */
export function createFloorFootstepResolver(
  floors: readonly Object3D[],
  furniture: readonly { category: string | null; name?: string; nodes: readonly Object3D[] }[] = [],
): FootstepResolver {
  const surfaces = new Map<Object3D, FootstepSurface>();
  for (const mesh of meshesBelow(floors)) surfaces.set(mesh, floorSurface(mesh));
  for (const { category, name, nodes } of furniture) {
    const surface = footstepSurface({ category, name }, null);
    // Runs after the floors, so a mesh listed in both takes the furniture's surface.
    if (surface) for (const mesh of meshesBelow(nodes)) surfaces.set(mesh, surface);
  }
  const meshes = [...surfaces.keys()];
  const raycaster = new Raycaster(new Vector3(), new Vector3(0, -1, 0), 0, 0.65);
  const toWorld = new Matrix3();
  return (x, z, feetY) => {
    // Starting 0.24 above the feet, the 0.65 ray ends 0.41 below them.
    raycaster.ray.origin.set(x, feetY + 0.24, z);
    const hit = raycaster.intersectObjects(meshes, false).find(({ object, face }) => {
      if (!object.visible || !face) return false;
      // Face normals are in the mesh's own space, so a rotated or scaled mesh needs this before
      // its tilt is judged.
      toWorld.getNormalMatrix(object.matrixWorld);
      // Passes faces tilted up to about 49° from level, facing up or down; walls and steep sides
      // are skipped for the next hit.
      return Math.abs(face.normal.applyNormalMatrix(toWorld).y) > 0.65;
    });
    return (hit && surfaces.get(hit.object)) ?? "wood";
  };
}
