import { Box3, type Mesh, type Object3D, type PerspectiveCamera, Vector3 } from "three";
import type { GeometryQueries } from "../../geometry/presence-geometry-runtime.ts";
import type { RoomCutaway } from "../../room-files/room-manifest.ts";
import { CAMERA_RADIUS } from "./camera-geometry.ts";
import { isValidBox } from "./camera-shot.ts";
import { boxCorners } from "./camera-subject.ts";
import { type ContactFacing, contactFacingDot, MIN_CONTACT_FRONT_DOT } from "./contact-facing.ts";
import { type FittedShot, fitShot } from "./fitted-shot.ts";
import { createRenderedSight, drawnVertex, renderDrawState } from "./rendered-sight.ts";

export interface ContactActorSample {
  bounds: Box3;
  /** Joints that should be seen. */
  points: Vector3[];
}

export interface ContactShotRequest {
  root: Object3D;
  actor: ContactActorSample;
  targetBounds: Box3;
  targetNodes: readonly Mesh[];
  camera: Pick<PerspectiveCamera, "aspect">;
  facing: ContactFacing;
  geometry: GeometryQueries;
  cutaway?: RoomCutaway;
}

/** Flesh and hair around the joints, metres. */
const AROUND_JOINTS = new Vector3(0.14, 0.08, 0.14);
const ABOVE_HEAD = 0.22;
const SAMPLES = 8;
const MIN_SEEN = 0.6;
/** Radians off the facing, to the resident's left; the best first. */
const RESTING_SIDES = [0.55, 0.95, 0.15, 1.35].flatMap((side) => [side, -side]);
/** The plant stands in front of whoever waters it, and the can is in the right hand. */
const WATERING_SIDES = [-1.25, -0.9, -1.6, -0.55, 1.25, 0.9, 1.6, 0.55];
const RISES = [0.32, 0.62];

function spread<Item>(items: readonly Item[]): Item[] {
  const stride = Math.ceil(items.length / SAMPLES);
  return items.filter((_, at) => at % stride === 0);
}

export function sampleContactActor(
  actorRoot: Object3D,
  bones: Readonly<Record<string, Object3D | undefined>> | undefined,
): ContactActorSample | undefined {
  actorRoot.updateWorldMatrix(true, true);
  const joints = Object.values(bones ?? {}).flatMap((bone) =>
    bone ? [new Vector3().setFromMatrixPosition(bone.matrixWorld)] : [],
  );
  const bounds = new Box3().setFromPoints(joints).expandByVector(AROUND_JOINTS);
  bounds.max.y += ABOVE_HEAD;
  return isValidBox(bounds) ? { bounds, points: spread(joints) } : undefined;
}

/** A few drawn vertices of the furniture. */
function targetPoints(nodes: readonly Mesh[]): Vector3[] {
  const points = nodes.flatMap((mesh) => {
    const state = renderDrawState(mesh);
    const { position } = mesh.geometry.attributes;
    return spread([...Array(position.count).keys()])
      .filter((vertex) => drawnVertex(state, vertex))
      .map((vertex) => mesh.localToWorld(new Vector3().fromBufferAttribute(position, vertex)));
  });
  return spread(points);
}

function candidateShots({ actor, targetBounds, facing, camera }: ContactShotRequest): FittedShot[] {
  const points = [actor.bounds, targetBounds].flatMap(boxCorners);
  const centre = actor.bounds.clone().union(targetBounds).getCenter(new Vector3());
  const front = Math.atan2(facing.normal.x, facing.normal.z);
  const sides = facing.source.includes("plant") ? WATERING_SIDES : RESTING_SIDES;
  const { aspect } = camera;
  return RISES.flatMap((rise) =>
    sides.map((side) => fitShot(points, centre, { yaw: front + side, rise, aspect })),
  );
}

/** Views of the resident and its furniture together, the best first. */
export function planContactShots(request: ContactShotRequest): { shots: FittedShot[] } {
  const { root, actor, targetNodes, facing, geometry, cutaway } = request;
  const sightFrom = createRenderedSight(root, geometry, cutaway);
  const furniture = targetPoints(targetNodes);

  function seenShare(eye: Vector3, points: readonly Vector3[], without?: readonly Mesh[]) {
    const sight = sightFrom(eye, without);
    const seen = points.filter((point) => sight(point, eye.distanceTo(point)) === undefined);
    return seen.length / points.length;
  }

  return geometry.batch(() => {
    const judged = candidateShots(request).flatMap((shot, rank) => {
      const { eye } = shot;
      if (contactFacingDot(facing, eye) < MIN_CONTACT_FRONT_DOT) return [];
      if (!geometry.capsuleClear(eye, eye, CAMERA_RADIUS)) return [];
      const shares = [seenShare(eye, actor.points), seenShare(eye, furniture, targetNodes)];
      const score = shares[0] + shares[1] - 0.02 * rank;
      return Math.min(...shares) >= MIN_SEEN ? [{ shot, score }] : [];
    });
    return { shots: judged.sort((a, b) => b.score - a.score).map(({ shot }) => shot) };
  });
}
