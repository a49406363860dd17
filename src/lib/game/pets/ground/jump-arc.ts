import { clamp } from "../../../numbers.ts";
import { copyPoint, finitePetPoint, groundDistance, type PetPoint } from "./ground-step.ts";

export interface PetJumpPlan {
  launch: PetPoint;
  landing: PetPoint;
  /** The world height of the arc's top. */
  apex: number;
  /** Seconds. */
  airDuration: number;
  validated: boolean;
  /** Whether the pet's body fits there. */
  canOccupy(point: PetPoint, yaw: number): boolean;
  /** The surface that the pet lands on. */
  supportId?: string;
}

/** Metres of the arc between two tests of the body. */
const SWEEP_SPACING = 0.045;

/** The point of the one parabola through launch, apex and landing, at constant horizontal speed. */
export function samplePetJump({ launch, landing, apex }: PetJumpPlan, progress: number): PetPoint {
  const t = clamp(progress, 0, 1);
  if (t === 0) return copyPoint(launch);
  if (t === 1) return copyPoint(landing);
  const rise = Math.sqrt(Math.max(0, apex - launch.y));
  const fall = Math.sqrt(Math.max(0, apex - landing.y));
  return {
    x: launch.x + (landing.x - launch.x) * t,
    y: apex - (rise - (rise + fall) * t) ** 2,
    z: launch.z + (landing.z - launch.z) * t,
  };
}

/** Where the body is tested between two values of progress, both included. None on a broken arc. */
export function arcSamples(plan: PetJumpPlan, from = 0, to = 1): PetPoint[] {
  const { launch, landing, apex } = plan;
  const length = groundDistance(launch, landing) + (apex - launch.y) + (apex - landing.y);
  const intervals = Math.max(1, Math.ceil(((to - from) * length) / SWEEP_SPACING));
  if (!Number.isFinite(intervals)) return [];
  return Array.from({ length: intervals + 1 }, (_, at) =>
    samplePetJump(plan, from + ((to - from) * at) / intervals),
  );
}

/** Whether the body fits all along the arc between two values of progress. */
export function sweepPetJump(plan: PetJumpPlan, from: number, to: number, yaw: number): boolean {
  const samples = arcSamples(plan, from, to);
  try {
    return samples.length > 0 && samples.every((point) => plan.canOccupy(point, yaw));
  } catch {
    return false;
  }
}

/** Whether a pet that stands at `from` can make this jump, and its whole arc is free. */
export function validPetJump(
  plan: PetJumpPlan | null | undefined,
  from: PetPoint,
  yaw: number,
): boolean {
  if (plan?.validated !== true || typeof plan.canOccupy !== "function") return false;
  const { launch, landing, apex, airDuration } = plan;
  if (!finitePetPoint(launch) || !finitePetPoint(landing)) return false;
  const top = Math.max(launch.y, landing.y);
  return (
    airDuration >= 0.25 &&
    airDuration <= 2 &&
    apex >= top + 0.08 &&
    apex <= top + 1.5 &&
    Math.hypot(groundDistance(from, launch), from.y - launch.y) <= 0.12 &&
    Math.abs(launch.y - landing.y) <= 1.2 &&
    groundDistance(launch, landing) <= 3.5 &&
    sweepPetJump(plan, 0, 1, yaw)
  );
}
