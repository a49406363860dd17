import { pinRootPose } from "../../../room-model/foot-shape-records.ts";
import type { FloorAnchor } from "../anchors.ts";
import type { StandingFloor } from "../components.ts";
import type { Ground } from "../walking/ground.ts";
import type { Legs } from "../walking/legs.ts";
import { isSameOwner, supportOwner, type Walker } from "../walking/walk-state.ts";
import { CLOSING_STEP_SECONDS, planClosingSteps, presentFootprints } from "./closing-steps.ts";
import type { StepPlan } from "./footsteps.ts";
import {
  createStepper,
  type OwnedPlan,
  type StanceDiagnostic,
  type StandingFeet,
} from "./stepper.ts";

export interface StandingFloorDiagnostic extends StanceDiagnostic {
  /** The body is still coming out of its stride: more frames with `closeStance` should follow. */
  settling?: boolean;
}

interface Standing extends OwnedPlan {
  isSameRoot: ReturnType<typeof pinRootPose>;
  /** Begun by a frame with `closeStance`. */
  closes: boolean;
}

/** Arms and trunk take this long to come out of the walk; seconds. */
const SETTLE_SECONDS = 0.42;

function planStanding(ground: Ground, legs: Legs, closes: boolean): StepPlan | null {
  const closing = closes ? planClosingSteps(ground, legs) : null;
  if (closing && !("fault" in closing)) return closing;
  const start = presentFootprints(ground, legs);
  return start && { start, steps: [] };
}

/**
 * Keeps the feet of a free-standing body where its first standing frame found them, flat on the real
 * floor, whatever the clips do above. They move only in steps, and only while the floor says `closeStance`.
 */
export function createPresenceStandingFloor(walker: Walker, feet: StandingFeet) {
  const idle = {
    standing: null as Standing | null,
    seconds: 0,
    /** The last frame was a standing one. */
    isApplied: false,
    diagnostic: null as StandingFloorDiagnostic | null,
  };
  const stepper = createStepper("standing-floor", walker, feet, idle);
  const { state, refuse, onGround, pose } = stepper;

  const isStepping = ({ steps }: Standing) => state.seconds < steps.length * CLOSING_STEP_SECONDS;

  function holds(standing: Standing, floor: FloorAnchor): boolean {
    const isSamePlan = floor.closeStance ? standing.closes : !isStepping(standing);
    return (
      isSamePlan && standing.isSameRoot(walker.root) && isSameOwner(standing.owner, walker, floor)
    );
  }

  const stand = (floor: FloorAnchor, dt: number): StandingFloorDiagnostic =>
    onGround(floor, (ground, legs) => {
      let { standing } = state;
      if (!standing || !holds(standing, floor)) {
        const closes = Boolean(floor.closeStance);
        const plan = planStanding(ground, legs, closes);
        if (!plan) return refuse("floor-missing");
        const [owner, isSameRoot] = [supportOwner(walker, floor), pinRootPose(legs.root)];
        standing = { ...plan, floor, owner, isSameRoot, closes, upright: true };
        Object.assign(state, { standing, seconds: 0 });
      }
      state.seconds += Math.max(0, dt);
      const settling = standing.closes && (isStepping(standing) || state.seconds < SETTLE_SECONDS);
      return { ...pose(standing, state.seconds / CLOSING_STEP_SECONDS), settling };
    });

  return {
    apply(floor: FloorAnchor, dt = 0): StandingFloorDiagnostic {
      state.isApplied = true;
      state.diagnostic = stand(floor, dt);
      if (state.diagnostic.status !== "contact") state.standing = null;
      return state.diagnostic;
    },
    /** Every frame begins with this, so two in a row tell that the body has stopped standing. */
    restore(): void {
      if (!state.isApplied) stepper.reset();
      stepper.restore();
      state.isApplied = false;
    },
    reset: stepper.reset,
    get diagnostic() {
      return state.diagnostic;
    },
    ...stepper.channel,
  } satisfies StandingFloor;
}
