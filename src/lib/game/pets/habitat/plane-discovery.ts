/** What one pet can do on one plane, and from where it jumps onto it. A few queries at a step. */
import { Box3, Vector3 } from "three";
import { abortError } from "../../../abort.ts";
import type { PetChoice } from "../catalog/pet-catalog.ts";
import {
  copyPoint,
  type PetPoint,
  pointAhead,
  TURN_PROBE_SPACING,
  yawToward,
} from "../ground/ground-step.ts";
import { arcSamples, type PetJumpPlan } from "../ground/jump-arc.ts";
import type { SceneSurfaceRole } from "./activity-words.ts";
import { clear, poseFits, supportedHeight } from "./body-model.ts";
import type { PetContactPreparation } from "./contact-preparation.ts";
import { allowedHit, type Ground } from "./ground.ts";
import { candidateJump } from "./jump-planner.ts";
import { footprint } from "./paw-support.ts";
import { SUPPORT_NORMAL_Y } from "./pet-geometry.ts";
import type { PlaneSample, SceneActivityPlane } from "./plane-scan.ts";
import {
  evaluateSceneSurfaceActivity,
  type PetPose,
  type RuntimeEvidence,
  type SceneActivity,
  type SceneSurfaceActivity,
  type Verdict,
} from "./scene-activity-policy.ts";

/** A place that a pet can jump onto, turn round on, and leave again. */
export interface PetSurface {
  /** The plane's. */
  id: string;
  objectId: string;
  kind: SceneSurfaceRole;
  point: PetPoint;
  /** On the floor, straight behind the pet as it lands. */
  approach: PetPoint;
  yaw: number;
  activities: readonly SceneActivity[];
}

export interface PlaneTrial {
  ground: Ground;
  pet: PetChoice;
  size: number;
  plane: SceneActivityPlane;
  /** Nothing where meshes need no preparing. */
  preparation(): PetContactPreparation | undefined;
  record(result: SceneSurfaceActivity): void;
}

/** Stops between steps, with a promise where geometry must be waited for. */
export type DiscoverySteps<Result> = Generator<Promise<void> | undefined, Result, void>;

export const discoveryRetired = () => abortError("Pet discovery preparation retired");

const TURN_HEADINGS = Math.ceil((2 * Math.PI) / TURN_PROBE_SPACING);
const LANDING_HEADINGS = [0, 0.5, 1, 1.5].map((halves) => halves * Math.PI);
/** For size 1. */
const RUN_UPS = [0.8, 1.05, 1.35, 1.6];
const MIN_AREA = 0.24;
const MIN_WIDTH = 0.7;
/** Metres above the room's lowest point. */
const MIN_HEIGHT = 0.14;

const verdict = (passed: boolean): Verdict => (passed ? "pass" : "fail");

function* prepare(
  trial: PlaneTrial,
  ask: (preparation: PetContactPreparation) => Promise<void> | undefined,
): DiscoverySteps<void> {
  const preparation = trial.preparation();
  const work = preparation && ask(preparation);
  if (!work) return;
  yield work;
  if (!preparation.current()) throw discoveryRetired();
}

const preparePoint = (trial: PlaneTrial, point: PetPoint) =>
  prepare(trial, (preparation) => preparation.prepareContact(point, 0, trial.size));

function standsOnPlane({ ground, size, plane }: PlaneTrial, point: PetPoint, yaw: number) {
  const body = { point, yaw, size };
  return footprint(ground, body, { plane }) !== null && clear(ground, body);
}

function* verifySurfaceTurn(trial: PlaneTrial, point: PetPoint): DiscoverySteps<boolean> {
  yield* preparePoint(trial, point);
  for (let heading = 0; heading < TURN_HEADINGS; heading += 1) {
    yield;
    if (!standsOnPlane(trial, point, (heading * 2 * Math.PI) / TURN_HEADINGS)) return false;
  }
  return true;
}

function* verifyArc(trial: PlaneTrial, plan: PetJumpPlan | null): DiscoverySteps<boolean> {
  if (!plan) return false;
  const yaw = yawToward(plan.launch, plan.landing);
  for (const point of arcSamples(plan)) {
    yield;
    yield* preparePoint(trial, point);
    if (!plan.canOccupy(point, yaw)) return false;
  }
  return true;
}

function* verifyWalk(trial: PlaneTrial, from: PetPoint, yaw = 0): DiscoverySteps<boolean> {
  const { ground, size } = trial;
  for (let step = 0; step <= 6; step += 1) {
    yield;
    const point = pointAhead(from, yaw, step * 0.05 * size);
    yield* preparePoint(trial, point);
    if (supportedHeight(ground, { point, yaw, size }) === null) return false;
  }
  return true;
}

function* verifyHalfTurn(
  { ground, size }: PlaneTrial,
  point: PetPoint,
  yaw: number,
  side: 1 | -1,
): DiscoverySteps<boolean> {
  for (let turned = 0; turned <= Math.PI; turned += TURN_PROBE_SPACING) {
    yield;
    if (supportedHeight(ground, { point, yaw: yaw + side * turned, size }) === null) return false;
  }
  return true;
}

/** A pet that jumps down has its back to the way that it came: it must get on ahead, or round. */
function* verifyDeparture(
  trial: PlaneTrial,
  point: PetPoint,
  yaw: number,
): DiscoverySteps<boolean> {
  return (
    (yield* verifyWalk(trial, point, yaw)) ||
    (yield* verifyHalfTurn(trial, point, yaw, 1)) ||
    (yield* verifyHalfTurn(trial, point, yaw, -1))
  );
}

/** Of a sample at which the pet is known to stand. */
function evaluate(
  trial: PlaneTrial,
  point: PlaneSample,
  yaw: number,
  checks: Partial<RuntimeEvidence>,
) {
  const { ground, pet, size, plane } = trial;
  const { id: surfaceId, objectId, source, geometryRevision } = plane;
  const fits = (pose: PetPose) => verdict(poseFits(ground, { point, yaw, size }, pose, surfaceId));
  const current = { actorId: pet.id, geometryRevision };
  const runtime: RuntimeEvidence = {
    ...current,
    surfaceId,
    support: "pass",
    footprint: "pass",
    bodyClear: "pass",
    poses: { sit: fits("sit"), rest: fits("rest"), sleep: fits("sleep") },
    ...checks,
  };
  const evidence = {
    objectId,
    surfaceId,
    source,
    geometryRevision,
    normalY: point.normalY,
    runtime,
  };
  const result = evaluateSceneSurfaceActivity(plane.policy, evidence, current);
  trial.record(result);
  return result;
}

function* discoverFloor(trial: PlaneTrial): DiscoverySteps<undefined> {
  for (const sample of trial.plane.samples) {
    yield;
    yield* preparePoint(trial, sample);
    if (!standsOnPlane(trial, sample, 0)) continue;
    const walkPath = verdict(yield* verifyWalk(trial, sample));
    const turnClear = verdict(yield* verifySurfaceTurn(trial, sample));
    evaluate(trial, sample, 0, { walkPath, turnClear, jumpUp: "fail", jumpDown: "fail" });
    return;
  }
}

/** The architecture under a point in the air beside the plane. */
function* findApproach(
  trial: PlaneTrial,
  { x, y, z }: PetPoint,
): DiscoverySteps<PetPoint | undefined> {
  const { ground } = trial;
  const [top, bottom] = [y - 0.15, ground.geometry.verticalRange().min - 0.1];
  const column = new Box3(
    new Vector3(x - 1e-6, bottom, z - 1e-6),
    new Vector3(x + 1e-6, top, z + 1e-6),
  );
  yield* prepare(trial, (preparation) => preparation.prepareArea(column));
  const floor = ground.geometry
    .surfaceDown(x, z, top, bottom, { minNormalY: SUPPORT_NORMAL_Y, maxHits: 16 })
    .find((hit) => hit.kind === "architecture" && allowedHit(ground, hit));
  return floor && { x, y: floor.y, z };
}

function* findRoundTrip(
  trial: PlaneTrial,
  sample: PlaneSample,
  yaw: number,
): DiscoverySteps<PetSurface | undefined> {
  const { ground, pet, size, plane } = trial;
  const { id, objectId, policy } = plane;
  for (const runUp of RUN_UPS) {
    yield;
    const approach = yield* findApproach(trial, pointAhead(sample, yaw, -runUp * size));
    if (!approach) continue;
    yield* preparePoint(trial, approach);
    if (!(yield* verifyArc(trial, candidateJump(ground, pet, approach, sample, id)))) continue;
    if (!(yield* verifyArc(trial, candidateJump(ground, pet, sample, approach)))) continue;
    if (!(yield* verifyDeparture(trial, approach, yaw + Math.PI))) continue;
    const { availableActivities: activities } = evaluate(trial, sample, yaw, {
      turnClear: "pass",
      jumpUp: "pass",
      jumpDown: "pass",
      walkPath: "pending",
    });
    if (activities.includes("jump"))
      return {
        id,
        objectId,
        kind: policy.role,
        point: copyPoint(sample),
        approach,
        yaw,
        activities,
      };
  }
}

function isWorthTrying({ ground, size, plane }: PlaneTrial): boolean {
  const { min, max } = plane.bounds;
  return (
    plane.policy.classification !== "excluded" &&
    plane.height - ground.geometry.verticalRange().min >= MIN_HEIGHT &&
    plane.areaEstimate >= MIN_AREA * size * size &&
    Math.min(max[0] - min[0], max[2] - min[2]) + plane.sampleSpacing >= MIN_WIDTH * size
  );
}

/** The first sample, heading and run-up that hold. A floor is only described. */
export function* discoverPlane(trial: PlaneTrial): DiscoverySteps<PetSurface | undefined> {
  if (trial.plane.policy.role === "floor") return yield* discoverFloor(trial);
  if (!isWorthTrying(trial)) return;
  for (const sample of trial.plane.samples) {
    yield;
    if (!(yield* verifySurfaceTurn(trial, sample))) continue;
    for (const yaw of LANDING_HEADINGS) {
      yield;
      if (!standsOnPlane(trial, sample, yaw)) continue;
      const surface = yield* findRoundTrip(trial, sample, yaw);
      if (surface) return surface;
    }
  }
}
