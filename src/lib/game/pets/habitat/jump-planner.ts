import { clamp } from "../../../numbers.ts";
import type { PetChoice } from "../catalog/pet-catalog.ts";
import { copyPoint, groundDistance, type PetPoint, yawToward } from "../ground/ground-step.ts";
import { type PetJumpPlan, samplePetJump, sweepPetJump } from "../ground/jump-arc.ts";
import { sizeOfHeight } from "../ground/pet-size.ts";
import { clear, supportedHeight } from "./body-model.ts";
import { findPlane, type Ground } from "./ground.ts";
import { footprint } from "./paw-support.ts";

const MIN_GAP = 0.22;
const MAX_GAP_PER_SIZE = 1.65;
const MAX_RISE = { cat: 1.15, dog: 0.9 };
const LANDING_TOLERANCE = 0.055;
const ARC_TOLERANCE = 0.001;
const MAX_REMEMBERED = 384;

/** The basic dogs have no clips for it. */
export const canJump = ({ motionLibrary }: PetChoice) => motionLibrary !== "dog-basic";

/** The body's test along one arc. After a change of the room it asks first whether the landing holds. */
function createArcTest(ground: Ground, size: number, landingHolds: (yaw: number) => boolean) {
  const { geometry } = ground;
  const answers = new Map<string, boolean>();
  let revision = geometry.getRevision();
  let canLand = true;
  return (point: PetPoint, yaw: number) =>
    geometry.batch(() => {
      if (geometry.getRevision() !== revision) {
        revision = geometry.getRevision();
        answers.clear();
        canLand = landingHolds(yaw);
      }
      if (!canLand) return false;
      const key = [point.x, point.y, point.z, yaw].map((value) => value.toFixed(5)).join();
      if (!answers.has(key)) {
        if (answers.size > MAX_REMEMBERED) answers.clear();
        answers.set(key, clear(ground, { point, yaw, size }));
      }
      return answers.get(key) === true;
    });
}

/** A jump whose two ends hold; its arc is not tested yet. `supportId` names the plane to land on. */
export function candidateJump(
  ground: Ground,
  pet: PetChoice,
  from: PetPoint,
  to: PetPoint,
  supportId?: string,
): PetJumpPlan | null {
  const size = sizeOfHeight(pet.height);
  const [gap, rise] = [groundDistance(from, to), Math.abs(to.y - from.y)];
  const isInReach =
    gap >= MIN_GAP && gap <= MAX_GAP_PER_SIZE * size && rise <= MAX_RISE[pet.species];
  if (!canJump(pet) || !isInReach) return null;
  const yaw = yawToward(from, to);
  if (supportedHeight(ground, { point: from, yaw, size }) === null) return null;

  const point = copyPoint(to);
  const support = { supportId, plane: findPlane(ground, supportId) };
  const landingHeight = (heading: number) => {
    const hit = footprint(ground, { point, yaw: heading, size }, support);
    return hit && Math.abs(hit.y - point.y) <= LANDING_TOLERANCE ? hit.y : null;
  };
  const y = landingHeight(yaw);
  if (y === null || !clear(ground, { point, yaw, size })) return null;
  return {
    validated: true,
    launch: copyPoint(from),
    landing: { ...point, y },
    apex: Math.max(from.y, y) + 0.22 + 0.08 * size,
    airDuration: clamp(0.5 + 0.18 * gap + 0.16 * rise, 0.55, 0.95),
    supportId,
    canOccupy: createArcTest(ground, size, (heading) => landingHeight(heading) !== null),
  };
}

/**
 * The plan if its whole arc is free. The frames of the flight fall between the samples of this proof,
 * where the body may graze an edge, and a pet that is refused in the air hangs there. So the proof
 * holds for all of the arc until the room changes.
 */
export function provedJump({ geometry }: Ground, plan: PetJumpPlan): PetJumpPlan | null {
  const { launch, landing } = plan;
  if (!sweepPetJump(plan, 0, 1, yawToward(launch, landing))) return null;
  const revision = geometry.getRevision();
  function isProved(point: PetPoint): boolean {
    const onArc = samplePetJump(
      plan,
      groundDistance(launch, point) / groundDistance(launch, landing),
    );
    const offset = Math.hypot(groundDistance(onArc, point), onArc.y - point.y);
    return offset <= ARC_TOLERANCE && geometry.getRevision() === revision;
  }
  return { ...plan, canOccupy: (point, yaw) => isProved(point) || plan.canOccupy(point, yaw) };
}
