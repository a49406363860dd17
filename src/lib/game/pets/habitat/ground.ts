import type { PetPoint } from "../ground/ground-step.ts";
import type { PetFootprintProfile } from "../model/footprint.ts";
import type { FreeSpace } from "./free-space.ts";
import type { GroundTiles } from "./ground-tiles.ts";
import type { PetGeometry, PetSurfaceHit } from "./pet-geometry.ts";
import type { SceneActivityPlane } from "./plane-scan.ts";
import { isOnlyVertical } from "./scene-activity-policy.ts";
import type { SceneActivitySurfaces } from "./scene-activity-surfaces.ts";

/** The room as the tests of a body see it. They run inside a batch of its geometry. */
export interface Ground {
  geometry: PetGeometry;
  tiles: GroundTiles;
  freeSpace: FreeSpace;
  scanner: SceneActivitySurfaces;
  /** Whether a disc of this radius lies inside the room. */
  boundary(x: number, z: number, radius: number): boolean;
}

/** A pet, somewhere. */
export interface Body {
  point: PetPoint;
  yaw: number;
  size: number;
  profile?: PetFootprintProfile | null;
}

/** The one surface that may carry the paws. Without a `plane` it is looked up by its id. */
export interface Support {
  supportId?: string;
  plane?: SceneActivityPlane;
}

const PLANE_MARGIN = 0.075;

const holds = ({ meshKeys, bounds }: SceneActivityPlane, { meshKey, y }: PetSurfaceHit) =>
  y >= bounds.min[1] - PLANE_MARGIN &&
  y <= bounds.max[1] + PLANE_MARGIN &&
  meshKeys.includes(meshKey);

export const findPlane = ({ scanner }: Ground, id: string | undefined) =>
  id === undefined ? undefined : scanner.getState().planes.find((plane) => plane.id === id);

/** Whether what was hit may carry a pet. */
export function allowedHit(ground: Ground, hit: PetSurfaceHit, support: Support = {}): boolean {
  const { supportId, plane = findPlane(ground, supportId) } = support;
  if (plane) return holds(plane, hit);
  if (supportId !== undefined) return hit.id === supportId;
  const policy = ground.scanner.objectOfMesh(hit.meshKey)?.policy;
  if (policy?.classification !== "excluded") return true;
  const isSill = (each: SceneActivityPlane) =>
    each.policy.classification === "candidate" && holds(each, hit);
  return isOnlyVertical(policy) && ground.scanner.getState().planes.some(isSill);
}
