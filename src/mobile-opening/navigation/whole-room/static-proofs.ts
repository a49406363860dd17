import { Vector3 } from "three";
import type { SurfaceSupport } from "../../geometry/presence-geometry-runtime.ts";
import { STANDING_LIFT } from "../../room-model/floor-graph-port.ts";
import {
  HEIGHT_TOLERANCE,
  type QualifiedNavigationPoint,
} from "../graph/legacy-navigation-support.ts";
import { toTriple } from "../graph/polylines.ts";
import { legacyArtifactError, type StaticEdgeProof } from "../legacy-navigation-artifact.ts";
import { LEGACY_PROFILE } from "../sidecar/legacy-navigation-identity.ts";

export interface ProvingRoom {
  support: SurfaceSupport;
  floorY: number;
  qualifyNavigationPoint(point: Vector3): QualifiedNavigationPoint | null;
}

const { maxStep, maxSupportBodyLift } = LEGACY_PROFILE;

/** Whether a body is clear at every base height from one to the other. */
export function isSweepClear(
  support: SurfaceSupport,
  { x, z }: Vector3,
  fromY: number,
  toY: number,
) {
  return support.seatGeometry.capsuleClear(
    new Vector3(x, fromY + LEGACY_PROFILE.bodyCapsuleStart, z),
    new Vector3(x, toY + LEGACY_PROFILE.bodyCapsuleEnd, z),
    LEGACY_PROFILE.bodyCapsuleRadius,
    LEGACY_PROFILE.maxSideContactDepth,
  );
}

/** Under a low ceiling a sample keeps a proof for the heights that did hold. */
export function staticEdgeProof(room: ProvingRoom, sample: Vector3): StaticEdgeProof {
  const { support } = room;
  const feetY = sample.y - STANDING_LIFT;
  const liftLimit = Math.max(feetY, room.floorY + maxStep);
  const qualified = room.qualifyNavigationPoint(sample);
  const lift = feetY - (qualified?.supportY ?? Number.NaN);
  if (!qualified || lift < -HEIGHT_TOLERANCE || lift > maxStep + HEIGHT_TOLERANCE) {
    throw legacyArtifactError("edge-support-qualification-unavailable");
  }
  const bodyBaseY = Math.max(feetY, qualified.bodyBaseY);
  const highestBase = Math.max(liftLimit, bodyBaseY);
  const fitsAt = (y: number) => support.isBodyClear(sample.x, sample.z, y);
  if (bodyBaseY > feetY + maxSupportBodyLift + HEIGHT_TOLERANCE || !fitsAt(bodyBaseY)) {
    throw legacyArtifactError("edge-body-qualification-unavailable");
  }
  const sweepsTo = (y: number) => isSweepClear(support, sample, bodyBaseY, y);
  const isSwept = fitsAt(highestBase) && sweepsTo(highestBase);
  const unswept = () => (sweepsTo(bodyBaseY) ? "sample-height" : "runtime-body-query");
  return {
    point: toTriple(sample),
    floorY: feetY,
    supportY: qualified.supportY,
    maxFeetY: isSwept ? liftLimit : feetY,
    bodyBaseY,
    bodyClearance: isSwept ? "vertical-sweep" : unswept(),
    supportQualification: qualified.qualification,
    standing: null,
  };
}
