/** The static measurements of the grounded floor: nine contacts under a foot, and a body above. */
import { Vector3 } from "three";
import {
  AROUND,
  type MeshSurfaceHit,
  type SurfaceSupport,
} from "../geometry/presence-geometry-runtime.ts";
import { flatDistance } from "../navigation/graph/polylines.ts";
import { LEGACY_PROFILE } from "../navigation/sidecar/legacy-navigation-identity.ts";
import type { GroundedFloorPolicy } from "./floor-policy.ts";

export interface Ground {
  support: SurfaceSupport;
  floorY: number;
  policy: GroundedFloorPolicy;
}

export interface Footprint {
  /** The centre's first, then those around it. */
  hits: MeshSurfaceHit[];
  /** The highest of them. */
  supportY: number;
  heightSpread: number;
}

export interface NoFootprint {
  reason: string;
  /** Of the last centre that failed. */
  detail: Record<string, number | boolean>;
}

const isBuilding = ({ kind }: MeshSurfaceHit) => kind === "architecture";

function hitsBetween(
  { support, floorY, policy }: Ground,
  x: number,
  z: number,
  centre?: MeshSurfaceHit,
): MeshSurfaceHit[] {
  const [y, spread] = centre ? [centre.y, policy.maxFootprintSpread] : [floorY, Infinity];
  const top = Math.min(floorY + policy.maxFloorOffset, y + spread);
  const bottom = Math.max(floorY + policy.minFloorOffset, y - spread);
  return support.seatGeometry.surfaceDown(x, z, top, bottom, {
    objectId: centre?.id ?? "floor",
    minNormalY: policy.minUpwardFaceNormalY,
    maxHits: 32,
    withTriangleWitness: true,
  });
}

function isBodyClear({ support, policy }: Ground, x: number, z: number, y: number): boolean {
  return policy.lowFurnitureMaxHeight === undefined
    ? support.isBodyClear(x, z, y)
    : support.seatGeometry.bodyClear(x, z, y, policy.sideContactDepth);
}

function footprintAround(
  ground: Ground,
  x: number,
  z: number,
  centre: MeshSurfaceHit,
): Footprint | Pick<NoFootprint, "detail"> {
  const { footRadius, maxFootprintSpread } = ground.policy;
  const hits = [centre];
  for (const [dx, dz] of AROUND) {
    const [footX, footZ] = [x + dx * footRadius, z + dz * footRadius];
    const hit = hitsBetween(ground, footX, footZ, centre).find(isBuilding);
    if (!hit) {
      const probe = { failedFootX: footX, failedFootZ: footZ, failedDx: dx, failedDz: dz };
      return { detail: { ...probe, candidateY: centre.y } };
    }
    hits.push(hit);
  }
  const heights = hits.map(({ y }) => y);
  const supportY = Math.max(...heights);
  const heightSpread = supportY - Math.min(...heights);
  if (heightSpread > maxFootprintSpread) return { detail: { heightSpread } };
  if (isBodyClear(ground, x, z, supportY)) return { hits, supportY, heightSpread };
  return { detail: { bodyCollision: true, bodyY: supportY } };
}

/** On the highest floor there that carries a whole foot and has room for the body. */
export function measureFootprint(ground: Ground, x: number, z: number): Footprint | NoFootprint {
  const centres = hitsBetween(ground, x, z);
  let detail = {};
  for (const centre of centres.filter(isBuilding)) {
    const found = footprintAround(ground, x, z, centre);
    if ("hits" in found) return found;
    detail = found.detail;
  }
  const missing = centres.length ? "footprint-or-body" : "centre";
  return { reason: `grounded-${missing}-unavailable`, detail: { x, z, ...detail } };
}

/** Why a body can't move between two neighbouring root points, if it can't. */
export function refuseSweep({ support, policy }: Ground, a: Vector3, b: Vector3) {
  if (Math.abs(a.y - b.y) > policy.maxStep) return "grounded-sweep-step-outside-original-band";
  const { bodyCapsuleStart, bodyCapsuleEnd } = LEGACY_PROFILE;
  const at = (y: number) => new Vector3((a.x + b.x) / 2, y - policy.rootSkin, (a.z + b.z) / 2);
  const isClear = support.seatGeometry.capsuleClear(
    at(Math.min(a.y, b.y) + bodyCapsuleStart),
    at(Math.max(a.y, b.y) + bodyCapsuleEnd),
    policy.bodyRadius + flatDistance(a, b) / 2,
    policy.sideContactDepth,
  );
  return isClear ? undefined : "grounded-sweep-body-collision";
}
