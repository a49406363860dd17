/** Moves shoes and calves out of the furniture, along the body's own axes and just far enough. */
import { Vector3 } from "three";
import { SIDES, type Side } from "../../../../lib/game/character/character-rig.ts";
import { blocked, type Refusal } from "../../../body/pose/verdict.ts";
import {
  getSeatSurfaceQuery,
  type Solid,
} from "../../../body/surfaces/presence-seat-surface-guard.ts";
import { type InvalidEnvelope, SKIN_TOLERANCE } from "../../../body/surfaces/seat-envelope.ts";
import { worldPoint } from "../../../body/two-bone.ts";
import type { FeetDiagnostic } from "../components.ts";
import {
  type CurvedEnvelopeResult,
  evaluateCurvedEnvelopeSteps,
  pointsNear,
  SLICE_MS,
} from "./curved-envelope.ts";
import type { CurvedCandidate, FootwearCorrection, SidedPoint, Steps } from "./curved-records.ts";
import { levelAxes } from "./seat-places.ts";
import { along, prepareObstacle, type TrialTools } from "./trial-state.ts";

/** One for a whole trial, however many heights it measures. */
export interface FootwearRepairState {
  corrections: FootwearCorrection[];
  /** The index of the direction that each side took last. */
  directions: Partial<Record<Side, number>>;
  repairs: number;
}

interface ClearFootwear {
  status: "ready";
  corrections: FootwearCorrection[];
  originalShoeVertices: number;
  originalLowerLegVertices: number;
  feet: FeetDiagnostic;
}

type LegPoint = SidedPoint & { region: string };
type Hit = { obstacle: Solid & { key: string }; scan: CurvedEnvelopeResult<LegPoint> };
type Buried = { row: LegPoint; obstacle: Solid };

const MAX_REPAIRS = 3;
const MAX_RAY = 3;
/** A face that a ray leaves through looks its way at least this much. */
const OUTWARD = 0.1;
/** Amounts closer than this share of the height are equal. */
const SAME_AMOUNT = 2 ** -23;

function* findHits(seat: CurvedCandidate, skin: LegPoint[]): Steps<Hit[] | InvalidEnvelope> {
  const hits: Hit[] = [];
  for (const obstacle of new Set([seat.seatSurface, ...(seat.bodyObstacles ?? [])])) {
    if (!pointsNear(skin, obstacle.bounds()).length) continue;
    yield* prepareObstacle(obstacle);
    const slices = { sliceMs: SLICE_MS, stage: "curved-original-leg-triangles" };
    const scan = yield* evaluateCurvedEnvelopeSteps(skin, obstacle, slices);
    if (scan.status === "invalid") return scan;
    if (scan.intersectionCount) hits.push({ obstacle, scan });
  }
  return hits;
}

/** A calf leaves by its own vertex, a shoe by its rearmost. NaN where there is no way out. */
function wayOut({ row, obstacle }: Buried, direction: Vector3, heel: number): number {
  const origin = new Vector3(...row.position).addScaledVector(direction, SKIN_TOLERANCE);
  const reach = Math.min(MAX_RAY, obstacle.bounds().getSize(new Vector3()).length());
  const exit = getSeatSurfaceQuery(obstacle)?.raycast(origin, direction, reach);
  if (!exit || new Vector3(...exit.normal).dot(direction) <= OUTWARD) return Number.NaN;
  const from = row.region === "original-lower-leg" ? along(row, direction) : heel;
  return along(exit, direction) - from + SKIN_TOLERANCE;
}

function chooseEscape(
  { body }: TrialTools,
  { seatConstraint, quaternion }: CurvedCandidate,
  { side, buried, shoes }: { side: Side; buried: Buried[]; shoes: LegPoint[] },
  last: number | undefined,
) {
  const { joints, upper, lower } = body.legs[side];
  const hip = worldPoint(joints[0]);
  const shoe = shoes.filter((point) => point.side === side);
  const options = levelAxes(quaternion).map((direction, index) => {
    const heel = Math.min(...shoe.map((point) => along(point, direction)));
    const amount = Math.max(...buried.map((one) => wayOut(one, direction, heel)));
    const ankle = new Vector3(...seatConstraint.feet[side].position);
    return { side, index, direction, amount, hip, goal: ankle.addScaledVector(direction, amount) };
  });
  const longer = (by: number) => (Math.abs(by) <= SAME_AMOUNT * body.height ? 0 : by);
  return options
    .filter(({ amount, goal }) => amount > 0 && hip.distanceTo(goal) < upper + lower - 0.002)
    .sort(
      (a, b) => Number(b.index === last) - Number(a.index === last) || longer(a.amount - b.amount),
    )
    .at(0);
}

function moveTargets(
  tools: TrialTools,
  candidate: CurvedCandidate,
  { hits, shoes }: { hits: Hit[]; shoes: LegPoint[] },
  { corrections, directions }: FootwearRepairState,
): Refusal | null {
  const all = hits.flatMap(({ obstacle, scan }) =>
    scan.intersections.map((row) => ({ row, obstacle })),
  );
  const escapes = [];
  for (const side of SIDES) {
    const buried = all.filter(({ row }) => row.side === side);
    if (!buried.length) continue;
    const best = chooseEscape(tools, candidate, { side, buried, shoes }, directions[side]);
    if (!best) return blocked("original-footwear-escape-outside-leg", { side, corrections });
    directions[side] = best.index;
    escapes.push(best);
  }
  if (!escapes.length) return blocked("original-footwear-region-unresolved", { corrections });
  const toBody = candidate.quaternion.clone().invert();
  for (const { side, goal, hip, amount, direction } of escapes) {
    const target = candidate.seatConstraint.feet[side];
    target.position = goal.toArray();
    target.hipOffset &&= goal.sub(hip).applyQuaternion(toBody).toArray();
    const source = "actual-nearest-outward-original-triangle";
    corrections.push({ side, amount, direction: direction.toArray(), source });
  }
  return null;
}

const describeHit = ({ obstacle, scan }: Hit) => ({
  obstacle: obstacle.key,
  intersections: scan.intersectionCount,
  worst: scan.intersections.slice(0, 1),
});

/** Changes the candidate's ankle targets and the state, also where it then fails. */
export function* clearOriginalFootwear(
  tools: TrialTools,
  candidate: CurvedCandidate,
  initialFeet: FeetDiagnostic,
  state: FootwearRepairState,
): Steps<ClearFootwear | Refusal> {
  const [{ body, lowerLegs }, { corrections }] = [tools, state];
  for (let feet = initialFeet; ; ) {
    const shoes = body.envelope
      .snapshotFootwear()
      .map((point) => ({ ...point, region: "original-footwear" }));
    const legs = yield* lowerLegs.snapshotSteps();
    if ("reason" in legs) return blocked(legs.reason);
    const inShoe = new Set(shoes.map(({ meshId, index }) => `${meshId}:${index}`));
    const calves = legs.filter(({ meshId, index }) => !inShoe.has(`${meshId}:${index}`));
    const hits = yield* findHits(candidate, [...shoes, ...calves]);
    if ("reason" in hits) return blocked(hits.reason);
    if (!hits.length) {
      const counts = { originalShoeVertices: shoes.length, originalLowerLegVertices: legs.length };
      return { status: "ready", corrections, ...counts, feet };
    }
    if (state.repairs >= MAX_REPAIRS) {
      const remaining = { corrections, hits: hits.map(describeHit) };
      return blocked("posed-neighbor-footwear-penetration", remaining);
    }
    const refusal = moveTargets(tools, candidate, { hits, shoes }, state);
    if (refusal) return refusal;
    const iteration = state.repairs++;
    const { solved, fit } = body.plantFeet(candidate);
    if (fit?.status !== "contact") {
      const seen = { solved, fit, corrections };
      return blocked("original-footwear-escape-floor-or-leg-unavailable", seen);
    }
    feet = fit;
    body.noteFeet(candidate);
    yield {
      stage: "curved-footwear-constraint-repair",
      iteration,
      corrections: corrections.length,
    };
  }
}
