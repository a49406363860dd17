import { createPresenceStateChannel } from "../../../body/pose/presence-pose-state.ts";
import { unsupported } from "../../../body/pose/verdict.ts";
import type { FloorAnchor } from "../anchors.ts";
import type { FeetDiagnostic, FeetPort } from "../components.ts";
import { type Ground, isRealFloor, openGround } from "../walking/ground.ts";
import { type LegOverlay, NO_OVERLAY, takeOff } from "../walking/leg-overlay.ts";
import { type LegSolver, type Legs, legsOf } from "../walking/legs.ts";
import { isSameOwner, type SupportOwner, type Walker } from "../walking/walk-state.ts";
import { poseSteps, type Stance, type StepPlan } from "./footsteps.ts";

/** A body that stands doesn't climb: so far above its root a foot still finds floor; metres. */
const RISE = 0.06;

export type StandingFeet = (LegSolver & Pick<FeetPort, "inspect">) | null | undefined;

/** Steps that hold in one state of one room. */
export interface OwnedPlan extends StepPlan {
  floor: FloorAnchor;
  owner: SupportOwner;
}

export type StanceDiagnostic = FeetDiagnostic &
  Partial<Pick<Stance, "supportSide" | "swingSide" | "soleGaps" | "drop">>;

/**
 * What the solvers of standing share: the legs, a state whose members are replaced and never edited,
 * and refusals that begin with their `name`.
 */
export function createStepper<State extends object>(
  name: string,
  walker: Walker,
  feet: StandingFeet,
  idle: State,
) {
  const legs = legsOf(walker, feet);
  const state: State & LegOverlay = { ...idle, ...NO_OVERLAY };
  const refuse = (fault: string) => unsupported(`${name}-${fault}`);

  function restore(): void {
    if (legs) takeOff(legs, state);
  }

  /** Runs on one state of the room. */
  function onGround<Result>(floor: FloorAnchor, run: (ground: Ground, legs: Legs) => Result) {
    if (!legs?.feet.isCurrent() || !isRealFloor(floor)) return refuse("measurements-unavailable");
    return floor.poseGeometry.batch(() =>
      run(openGround(floor, legs.root.position.y + RISE), legs),
    );
  }

  return {
    state,
    refuse,
    restore,
    onGround,
    reset(): void {
      restore();
      Object.assign(state, idle);
    },
    /** The legs after `done` steps. A refusal leaves the bones as they were. */
    pose: (plan: OwnedPlan, done: number): StanceDiagnostic =>
      onGround(plan.floor, (ground, legs) => {
        if (!isSameOwner(plan.owner, walker, plan.floor)) return refuse("source-changed");
        const stance = poseSteps(legs, state, ground, plan, done);
        if ("fault" in stance) {
          restore();
          return { ...refuse(stance.fault), soleGaps: stance.soleGaps };
        }
        const { goals: _, ...measured } = stance;
        return { status: "contact", ...measured, visible: feet?.inspect(plan.floor) };
      }),
    channel: createPresenceStateChannel(
      () => ({ ...state }),
      (kept) => Object.assign(state, kept),
    ),
  };
}
