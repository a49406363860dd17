/** What carries a body on its way onto a seat: a turn in steps, then both shoes, then the seat. */
import { SIDES } from "../../../../../lib/game/character/character-rig.ts";
import type { PinnedActor } from "../../../../body/pose/rig-pins.ts";
import { type Diagnostic, newToken, type Token } from "../../../../body/pose/verdict.ts";
import type { ContactAnchor } from "../../anchors.ts";
import type {
  FeetPort,
  SeatSupport,
  StandingTurn,
  StandingTurnDiagnostic,
  TurnBeginning,
} from "../../components.ts";
import type { SupportFrame } from "../../motion-frame.ts";
import { standingStart } from "../../seat-transition.ts";
import { createPresenceStandingTurn } from "../../standing/presence-standing-turn.ts";
import {
  createDoubleSupport,
  type DoubleSupport,
  refusal,
  type SupportDiagnostic,
} from "./double-support.ts";
import { facingOf } from "./leg-swing.ts";
import { createPresenceSeatLoadTransfer } from "./seat-load-transfer.ts";

type TurnedDiagnostic = SupportDiagnostic & { turn?: StandingTurnDiagnostic };

interface TurnedState {
  owner: { anchor: ContactAnchor; enabled: boolean; complete: boolean } | null;
  /** The last frame ended the turn; that counts once the frame is accepted. */
  isTurnPending: boolean;
  diagnostic: TurnedDiagnostic | null;
}

const UNOWNED: Readonly<TurnedState> = { owner: null, isTurnPending: false, diagnostic: null };

export function createTurnedSeatSupport(
  character: PinnedActor,
  feet: FeetPort | null,
): SeatSupport {
  const turn: StandingTurn = createPresenceStandingTurn(character, feet);
  const plain = createDoubleSupport(character, feet);
  const load = createPresenceSeatLoadTransfer(character, feet);
  const parts = [load, plain, turn];
  const captured = new WeakMap<Token, { state: TurnedState; tokens: Token[] }>();
  let state = UNOWNED;

  const owns = (anchor: ContactAnchor) => state.owner?.anchor === anchor;

  function takeStance(anchor: ContactAnchor): Diagnostic {
    const stance = plain.begin(anchor, true);
    return stance.status === "ready" ? load.begin(anchor, true) : stance;
  }

  function enter(anchor: ContactAnchor): TurnBeginning {
    const facts = anchor.contactTrajectory;
    const enabled = facts?.version === 3 && facts.turnSupportVersion === 1;
    const begun: TurnBeginning = enabled
      ? turn.begin(anchor, facingOf(anchor))
      : plain.begin(anchor, true);
    if (begun.status !== "ready") return begun;
    const complete = !begun.recipe?.steps;
    const stance = enabled && complete ? takeStance(anchor) : begun;
    if (stance.status !== "ready") return stance;
    state = { ...UNOWNED, owner: { anchor, enabled, complete } };
    return { status: "ready", recipe: begun.recipe };
  }

  function pose(anchor: ContactAnchor, support?: SupportFrame | null): TurnedDiagnostic {
    const { owner } = state;
    if (owner?.anchor !== anchor) return refusal("arrival-unavailable");
    if (!owner.enabled || support?.requestedPhase !== "turn") {
      return owner.complete ? load.apply(anchor, support, plain) : refusal("turn-not-accepted");
    }
    if (owner.complete) return refusal("turn-already-accepted");
    const step = turn.apply(anchor, support.turnProgress ?? 0);
    if (step.status !== "contact") return step;
    state = { ...state, isTurnPending: support.turnProgress === 1 };
    const { status, visible, lengthError } = step;
    return {
      status,
      phase: "grounded-turn",
      turn: step,
      visible,
      lengthError,
      footOwner: "actual-arrival-original-sole-turn",
    };
  }

  function acceptPending(): boolean {
    const { owner, isTurnPending } = state;
    if (!load.acceptPending(plain)) return false;
    if (!owner || !isTurnPending) return true;
    const start = standingStart(character, owner.anchor, Number.NaN);
    const hasFloor = SIDES.every((side) => Number.isFinite(start.entryFeet[side].floor));
    if (!hasFloor || takeStance(owner.anchor).status !== "ready") return false;
    if (owner.anchor.seatConstraint) Object.assign(owner.anchor.seatConstraint, start);
    state = { ...state, owner: { ...owner, complete: true }, isTurnPending: false };
    return true;
  }

  return {
    begin(anchor, entering) {
      if (entering) return enter(anchor);
      return owns(anchor) ? load.begin(anchor, false) : refusal("arrival-unavailable");
    },
    apply(anchor, support) {
      const diagnostic = pose(anchor, support);
      state = { ...state, diagnostic };
      return diagnostic;
    },
    acceptPending,
    restore() {
      for (const part of [load, turn, plain]) part.restore();
    },
    reset() {
      for (const part of [load, turn, plain]) part.reset();
      state = UNOWNED;
    },
    owns,
    get seatAcquired() {
      return load.seatAcquired;
    },
    get floorAcquired() {
      return load.floorAcquired;
    },
    get turnComplete() {
      return state.owner?.complete ?? false;
    },
    get diagnostic() {
      return state.diagnostic;
    },
    captureState() {
      const token = newToken();
      captured.set(token, { state, tokens: parts.map((part) => part.captureState()) });
      return token;
    },
    restoreState(token) {
      const held = captured.get(token);
      if (!held) return false;
      state = held.state;
      return parts.every((part, at) => part.restoreState(held.tokens[at]));
    },
    releaseState(token) {
      const held = captured.get(token);
      captured.delete(token);
      return held !== undefined && parts.every((part, at) => part.releaseState(held.tokens[at]));
    },
  };
}

/** The actor must stand in its neutral pose. Without feet, every entry is refused. */
export function createPresenceSeatSupport(
  character: PinnedActor,
  feet: FeetPort | null,
  options: { turnBeforeSeat: true },
): SeatSupport;
export function createPresenceSeatSupport(
  character: PinnedActor,
  feet: FeetPort | null,
  options?: { turnBeforeSeat?: false },
): DoubleSupport;
export function createPresenceSeatSupport(
  character: PinnedActor,
  feet: FeetPort | null,
  { turnBeforeSeat = false } = {},
) {
  return (turnBeforeSeat ? createTurnedSeatSupport : createDoubleSupport)(character, feet);
}
