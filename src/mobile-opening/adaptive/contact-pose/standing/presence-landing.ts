import { clamp } from "../../../../lib/numbers.ts";
import { SOLE_CONTACT } from "../../../body/pose/sole-floor-report.ts";
import type { Diagnostic } from "../../../body/pose/verdict.ts";
import type { FloorAnchor } from "../anchors.ts";
import type { Landing, WalkTerrain } from "../components.ts";
import { supportOwner, type Walker } from "../walking/walk-state.ts";
import { CLOSING_STEP_SECONDS, planClosingSteps } from "./closing-steps.ts";
import {
  createStepper,
  type OwnedPlan,
  type StanceDiagnostic,
  type StandingFeet,
} from "./stepper.ts";

type LandingResult = StanceDiagnostic & { progress: number };

/** Arms and trunk take this long to come out of the walk; seconds. */
const LEAST_SECONDS = 0.45;

const secondsOf = ({ steps }: OwnedPlan) =>
  Math.max(LEAST_SECONDS, steps.length * CLOSING_STEP_SECONDS);

/** Ends a walk to furniture: the last stride is closed into a stand, from which the body turns and sits. */
export function createPresenceLanding(
  walker: Walker,
  feet: StandingFeet,
  { inspectContinuation }: { inspectContinuation?: WalkTerrain["inspect"] } = {},
) {
  const idle = { plan: null as OwnedPlan | null, diagnostic: null as LandingResult | null };
  const { state, refuse, restore, reset, onGround, pose, channel } = createStepper(
    "landing",
    walker,
    feet,
    idle,
  );

  /** A landing goes on from a walk: one sole must be carrying the body. */
  function continuesWalk(floor: FloorAnchor): boolean {
    const soles = inspectContinuation?.(floor);
    return (
      !soles ||
      Object.values(soles).some(({ missing, minGap }) => !missing && minGap <= SOLE_CONTACT.most)
    );
  }

  return {
    begin(floor: FloorAnchor): Diagnostic {
      Object.assign(state, idle);
      return onGround(floor, (ground, legs) => {
        if (!continuesWalk(floor)) return refuse("no-supporting-foot");
        const plan = planClosingSteps(ground, legs);
        if ("fault" in plan) return refuse(`foot-${plan.fault}`);
        state.plan = { ...plan, floor, owner: supportOwner(walker, floor) };
        return { status: "ready" };
      });
    },
    apply(progress: number): LandingResult {
      const { plan } = state;
      const seconds = plan ? clamp(progress, 0, 1) * secondsOf(plan) : 0;
      const result = plan ? pose(plan, seconds / CLOSING_STEP_SECONDS) : refuse("not-begun");
      state.diagnostic = { ...result, progress };
      return state.diagnostic;
    },
    restore,
    clear: reset,
    get duration() {
      return state.plan ? secondsOf(state.plan) : undefined;
    },
    get diagnostic() {
      return state.diagnostic;
    },
    ...channel,
  } satisfies Landing;
}
