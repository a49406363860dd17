/** What ties a proved pose to the world and the action that it was proved for. */
import type { Object3D } from "three";
import type { FloorAnchor } from "../anchors.ts";
import type { NativeProof, PoseContext, PoseProof, ProvedPose, RefusedPose } from "./pose-proof.ts";

export type PoseStamp = ReturnType<typeof poseStamp>;

/** Travels with a candidate. */
export interface CandidateProof {
  stamp: PoseStamp;
  proof: PoseProof;
  native?: NativeProof;
}

/** Somewhat more than the director lets the root move in one frame; metres and radians. */
const MAX_ROOT_DELTA = 0.25;
const MAX_ROOT_ANGLE = 0.6;

/** The floor of a context, from whichever of its members knows it. */
export const floorOf = ({ poseGeometry, room, floorAnchor, anchor }: PoseContext): FloorAnchor => ({
  ...floorAnchor,
  poseGeometry:
    poseGeometry ?? room?.actionGeometry ?? floorAnchor?.poseGeometry ?? anchor?.poseGeometry,
  floorY: floorAnchor?.floorY ?? room?.floorY ?? anchor?.floorY,
  navigationGraph: floorAnchor?.navigationGraph ?? room?.graph,
});

export function poseStamp(motionKey: string, context: PoseContext) {
  const { id, anchor, standingTurn, transition } = context;
  const { poseGeometry: geometry, floorY, navigationGraph: graph } = floorOf(context);
  return Object.freeze({
    motionKey,
    id,
    sampledId: context.sampledId ?? id,
    requestToken: context.requestToken ?? null,
    phase: context.phase ?? "contact",
    target: anchor?.environmentSource ?? anchor ?? null,
    geometry,
    revision: geometry?.getRevision(),
    room: context.room,
    floorY,
    graph,
    nodes: graph?.nodes,
    supportMode: JSON.stringify(standingTurn ?? transition?.support ?? null),
    requiredRoles: JSON.stringify(context.requiredRoles ?? null),
  });
}

export const samePoseStamp = (a: PoseStamp, b: PoseStamp) =>
  (Object.keys(a) as (keyof PoseStamp)[]).every((field) => a[field] === b[field]);

export function candidateProof(stamp: PoseStamp, pose: ProvedPose): CandidateProof {
  const { status, coverage, continuousTrajectory, skinVertices, maxBoneLengthError } = pose;
  const requiredRoles = Object.freeze([...pose.requiredRoles]);
  const measures = { skinVertices, maxBoneLengthError, requiredRoles };
  const proof = Object.freeze({ status, coverage, continuousTrajectory, ...measures });
  return Object.freeze({ stamp, proof, native: pose.native });
}

/** Notes where the root is. The returned test refuses if it has jumped since. */
export function watchContinuity({ position, quaternion }: Object3D): () => RefusedPose | null {
  const [from, fromQ] = [position.clone(), quaternion.clone()];
  return () => {
    const [rootDelta, angleDelta] = [position.distanceTo(from), quaternion.angleTo(fromQ)];
    if (rootDelta <= MAX_ROOT_DELTA && angleDelta <= MAX_ROOT_ANGLE) return null;
    const limits = { maxRootDelta: MAX_ROOT_DELTA, maxRootAngle: MAX_ROOT_ANGLE };
    const continuity = { rootDelta, angleDelta, ...limits };
    return { status: "blocked", reason: "pose-root-discontinuity", continuity };
  };
}
