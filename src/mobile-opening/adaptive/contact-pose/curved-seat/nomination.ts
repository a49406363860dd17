/** Finds places for a pelvis by moving one captured pose rigidly over the seat. */

import { Box3, Vector3 } from "three";
import { SIDES } from "../../../../lib/game/character/character-rig.ts";
import { isTriple, type Triple } from "../../../../lib/numbers.ts";
import { yawRotation } from "../../../body/standing.ts";
import { exposedFace } from "../../../body/surfaces/furniture-contact-surface.ts";
import type {
  CurvedBodyProposal,
  CurvedFit,
  CurvedSeat,
  SidedPoint,
  Steps,
} from "./curved-records.ts";
import type { SourceCloud } from "./curved-trial.ts";
import { endCall, OWNER_CHANGED, type PlannerCall, runTrial, timed } from "./planner-call.ts";
import { inspectCurvedSeatMaterial } from "./seat-material.ts";
import { levelAxes } from "./seat-places.ts";
import { extremesOf } from "./trial-state.ts";

type Scan = NonNullable<ReturnType<typeof scanPlace>>;

const SEEDS = [
  { offset: 0.05, lateral: -0.025, forward: 0.45 },
  { offset: 0, lateral: 0, forward: 0.45 },
  { offset: 0.05, lateral: -0.075, forward: 0.5 },
];
const YAWS = [0, -0.35, 0.35, -0.7, 0.7, -1.05, 1.05];
const MAX_SCANS = 512;
const MAX_CELLS = Math.floor(MAX_SCANS / YAWS.length);
const MAX_PROPOSALS = 24;
const LEAST_STEP = 0.035;

function* captureCloud(call: PlannerCall): Steps<SourceCloud | null> {
  for (const seed of SEEDS) {
    const { result } = yield* runTrial(call, { ...seed, captureOnly: true });
    if (result?.status === "proposal") return result;
  }
  return null;
}

/** In the seat's frame, from `origin`. */
function boxOf({ quaternion }: CurvedSeat, points: readonly Vector3[], origin: Vector3): Box3 {
  const toSeat = quaternion.clone().invert();
  return new Box3().setFromPoints(points.map((point) => point.sub(origin).applyQuaternion(toSeat)));
}

const cornersOf = ({ seatSurface }: CurvedSeat) =>
  seatSurface.nodes.flatMap(({ geometry, matrixWorld }) => {
    if (!geometry.boundingBox) geometry.computeBoundingBox();
    const { min, max } = geometry.boundingBox!;
    return Array.from({ length: 8 }, (_, corner) => {
      const end = (bit: number) => (corner & bit ? max : min);
      return new Vector3(end(1).x, end(2).y, end(4).z).applyMatrix4(matrixWorld);
    });
  });

/** In the frame of the seat's box. `span` is the size of the skin that bears. */
function hipLocations(box: Box3, span: Vector3, height: number): Vector3[] {
  const inset = Math.max(0.1, 0.05 * height);
  const { x: width, z: depth } = box
    .getSize(new Vector3())
    .subScalar(2 * inset)
    .clampScalar(0, Infinity);
  const even = Math.sqrt((width * depth * YAWS.length) / MAX_SCANS);
  const step = Math.max(LEAST_STEP, Math.min(span.x, span.z), even);
  const across = Math.floor(Math.sqrt((MAX_CELLS * width) / Math.max(depth, Number.EPSILON)));
  const limitX = Math.max(1, Math.min(MAX_CELLS, across));
  const limitZ = Math.max(1, Math.floor(MAX_CELLS / limitX));
  const centres = (from: number, length: number, limit: number) => {
    const count = Math.min(Math.ceil(length / step), limit);
    return Array.from({ length: count }, (_, at) => from + inset + ((at + 0.5) * length) / count);
  };
  const cells = centres(box.min.x, width, limitX).flatMap((x) =>
    centres(box.min.z, depth, limitZ).map((z) => new Vector3(x, 0, z)),
  );
  return [new Vector3(), box.getCenter(new Vector3()).setY(0), ...cells].filter(
    (place, at, all) => all.findIndex((other) => other.distanceTo(place) <= 1e-6) === at,
  );
}

/** Null where the load would not rest on the seat's open top. */
function scanPlace(seat: CurvedSeat, cloud: SourceCloud, target: Vector3, yaw: number) {
  const { seatSurface: surface, poseGeometry: geometry, floorY } = seat;
  const [origin, turn] = [new Vector3(...cloud.loadPoints.Hips), yawRotation(yaw)];
  const move = (point: Triple) =>
    new Vector3(...point).sub(origin).applyQuaternion(turn).add(target);
  const moveAll = (rows: SidedPoint[]) =>
    rows.map((row) => ({ ...row, position: move(row.position).toArray() }));
  const faces = Object.values(cloud.loadPoints)
    .map(move)
    .map(({ x, z }) => exposedFace(surface, x, z, { withTriangleWitness: true }))
    .filter(({ isExposed }) => isExposed);
  const normal = faces
    .map(({ hit }) => hit?.triangleWitness?.normal)
    .filter(isTriple)
    .reduce((sum, one) => sum.add(new Vector3(...one)), new Vector3());
  if (faces.length < 2 || !normal.lengthSq()) return null;
  normal.normalize().applyQuaternion(seat.quaternion.clone().multiply(turn).invert());
  const rows = { soleRows: moveAll(cloud.soleRows), bodyRows: moveAll(cloud.rows) };
  return {
    yaw,
    material: inspectCurvedSeatMaterial({ surface, geometry, floorY, ...rows }),
    hipTarget: [target.x, target.z] as const,
    pitch: Math.atan2(normal.z, normal.y),
    roll: -Math.atan2(normal.x, normal.y),
    forward: null,
  };
}

function ranked(scans: Scan[], { position }: CurvedSeat): Scan[] {
  const keysOf = ({ material, hipTarget: [x, z] }: Scan) => [
    material.floorMissing,
    material.footwearIntersections,
    material.bodyMissing,
    -material.bodyContactSides,
    -material.bodyContactPoints,
    material.bodyGapSpread,
    Math.hypot(x - position.x, z - position.z),
  ];
  return scans.sort((a, b) => {
    const [first, second] = [keysOf(a), keysOf(b)];
    const at = first.findIndex((key, index) => key !== second[index]);
    return at < 0 ? 0 : first[at] - second[at];
  });
}

/** The best places, or the result that ends the call. */
export function* nominate(call: PlannerCall): Steps<CurvedBodyProposal[] | CurvedFit> {
  const { seat, body } = call;
  const cloud = yield* captureCloud(call);
  if (!cloud) return endCall(call, "no-current-bearing-proposal");
  const captured = { samples: cloud.rows.length, sourceCoverage: cloud.coverage };
  yield { stage: "curved-source-cloud", ...captured, actualPoseRestored: true };

  const origin = new Vector3(...cloud.loadPoints.Hips);
  const hip = body.hip.clone().setY(0).applyQuaternion(seat.quaternion).add(seat.position);
  const skin = cloud.rows.map(({ position }) => new Vector3(...position));
  const span = boxOf(seat, skin, origin).getSize(new Vector3());
  const targets = hipLocations(boxOf(seat, cornersOf(seat), hip), span, body.height).map((place) =>
    place.applyQuaternion(seat.quaternion).add(hip).setY(origin.y),
  );
  const rows = SIDES.flatMap((side) => {
    const own = cloud.rows.filter((row) => row.side === side);
    return extremesOf(own, levelAxes(seat.quaternion));
  });

  const scans: (Scan | null)[] = [];
  for (const yaw of YAWS) {
    for (const target of targets) {
      if (!call.isValid()) return endCall(call, OWNER_CHANGED);
      const scan = () => scanPlace(seat, { ...cloud, rows }, target, yaw);
      const step = timed(call, () => seat.seatSurface.batch(scan), { isChunk: false });
      scans.push(step.value);
      yield { stage: "curved-geometric-proposal", scans: scans.length, ...step.progress };
    }
  }
  const found = scans.filter((scan) => scan !== null);
  const proposals = ranked(found, seat).slice(0, MAX_PROPOSALS);
  yield {
    stage: "curved-geometric-proposals",
    proposals: proposals.length,
    sourceCloudFloorQualified: false,
    bodyBearing: false,
    wholePoseCertificate: false,
    actualPoseRestored: true,
  };
  return proposals;
}
