/** Groups a room's meshes into the things that a pet may or may not stand on. */
import { Box3 } from "three";
import type { PetMeshDescriptor } from "./pet-geometry.ts";
import {
  classifySceneActivityObject,
  type SceneActivityPolicy,
  type SceneObjectDescription,
} from "./scene-activity-policy.ts";

/** What the room's catalogue knows of a geometry object. What it leaves out, the meshes tell. */
export type SceneObjectHint = Omit<SceneObjectDescription, "metadata">;

export interface SceneActivityObject {
  id: string;
  geometryObjectId: string | null;
  meshKeys: string[];
  name: string;
  policy: SceneActivityPolicy;
  status: "pending" | "scanning" | "scanned" | "excluded";
  reason?: string;
  planes: string[];
  meshes: readonly PetMeshDescriptor[];
  description: SceneObjectDescription;
}

const text = (value: unknown) => (typeof value === "string" ? value : undefined);

export const boundsOf = (meshes: readonly PetMeshDescriptor[]) =>
  meshes.reduce((box, { bounds }) => box.union(bounds), new Box3());

function describe(id: string, meshes: PetMeshDescriptor[], hint?: SceneObjectHint) {
  const all = meshes.map(({ userData }) => userData);
  const { category, name, opening_kind, runtime_surface } =
    all.find((data) => data.category || data.opening_kind || data.runtime_surface) ?? all[0];
  return {
    id,
    category: hint?.category ?? text(category),
    name: hint?.name ?? text(name) ?? meshes[0].name,
    provenance: hint?.provenance ?? { source: "glb-metadata", verified: true, reference: id },
    metadata: { opening_kind, runtime_surface },
  };
}

export function collectSceneObjects(
  descriptors: readonly PetMeshDescriptor[],
  hints: readonly SceneObjectHint[],
): SceneActivityObject[] {
  const groups = new Map<string, PetMeshDescriptor[]>();
  for (const mesh of descriptors) {
    const key = mesh.id ?? `mesh:${mesh.meshKey}`;
    groups.set(key, [...(groups.get(key) ?? []), mesh]);
  }
  return Array.from(groups, ([id, meshes]) => {
    const geometryObjectId = meshes[0].id ?? null;
    const hint = hints.find((each) => each.id === geometryObjectId);
    const description = describe(id, meshes, hint);
    return {
      id,
      geometryObjectId,
      meshKeys: meshes.map(({ meshKey }) => meshKey),
      name: description.name || id,
      policy: classifySceneActivityObject(description),
      status: "pending",
      planes: [],
      meshes,
      description,
    };
  });
}
