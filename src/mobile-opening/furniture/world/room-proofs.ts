/** What a prop proves of the loaded room before it trusts coordinates that were measured by hand. */
import { Matrix4, type Mesh, type MeshBasicMaterial, type Object3D } from "three";
import { isTriple, type Triple } from "../../../lib/numbers.ts";
import { isRecord } from "../../../lib/strict-records.ts";
import type { FurnitureWorld, PlainBounds, StoryObject } from "./furniture-world.ts";

const IDENTITY = new Matrix4();
const MAX_COORDINATE = 1e5;

export const isRoomPoint = (value: unknown): value is Triple =>
  isTriple(value) && value.every((coordinate) => Math.abs(coordinate) < MAX_COORDINATE);

/** A box that may be flat. */
export function isBounds(value: unknown): value is PlainBounds {
  const { min, max } = isRecord(value) ? value : {};
  return isRoomPoint(min) && isRoomPoint(max) && min.every((low, axis) => low <= max[axis]);
}

export const isSolidBounds = (value: unknown): value is PlainBounds =>
  isBounds(value) && value.min.every((low, axis) => low < value.max[axis]);

export const boundsWithin = (value: unknown, wanted: PlainBounds, tolerance: number) =>
  isBounds(value) &&
  (["min", "max"] as const).every((corner) =>
    value[corner].every((at, axis) => Math.abs(at - wanted[corner][axis]) <= tolerance),
  );

/** Also brings all transforms of the room up to date. */
export function isIdentityRoot(root: Object3D): boolean {
  root.updateWorldMatrix(true, true);
  return root.matrixWorld.equals(IDENTITY);
}

/** Whether the node is a mesh of that instance which still wears its baked atlas. */
export function isBakedMesh(
  node: Object3D | undefined,
  { sourceInstance, atlas }: { sourceInstance: number; atlas: string },
): node is Mesh {
  const mesh = node as Mesh | undefined;
  if (!mesh?.isMesh || !mesh.geometry.attributes.uv) return false;
  const materials = [mesh.material].flat() as MeshBasicMaterial[];
  return (
    mesh.userData.source_instance === sourceInstance &&
    mesh.userData.atlas_key === atlas &&
    materials.length > 0 &&
    materials.every(({ name, map }) => name === `${atlas}_baked_unlit` && Boolean(map))
  );
}

export function isAttachedTo(node: Object3D | null | undefined, root: Object3D): boolean {
  return node === root || (Boolean(node?.parent) && isAttachedTo(node?.parent, root));
}

/** The row of an instance; none when the document has several. */
export function onlyStoryObject(
  { storyObjects }: Pick<FurnitureWorld, "storyObjects">,
  sourceInstance: number,
): StoryObject | undefined {
  const rows = storyObjects.filter((row) => String(row?.sourceInstance) === String(sourceInstance));
  return rows.length === 1 ? rows[0] : undefined;
}
