/** What the solvers have to say of the frame that was last posed. */
import { seatLike } from "../anchors.ts";
import { activeAnchor, isSeatTurn, type SupportFrame } from "../motion-frame.ts";
import type { MotionDiagnostics } from "../motion-types.ts";
import { settledSeatFootRejection } from "../presence-furniture-role.ts";
import type { NativeProof, SupportRole } from "../proof/pose-proof.ts";
import { STANDING } from "../proof/presence-pose-evaluator.ts";
import type { MotionState } from "./motion-state.ts";

/**
 * A seat turn that has contact is reported as settling, because the body isn't on the seat yet.
 * Any other outcome, including no diagnostic at all, is unsupported.
 */
function seatTurnDiagnostic({ live, parts }: MotionState) {
  const turn = parts.seatSupport.diagnostic;
  const place = { phase: "enter", targetKey: activeAnchor(live.contactFrame)?.key ?? null };
  if (turn?.status === "contact") return { ...turn, status: "settling", ...place };
  const reason = turn?.reason ?? "seat-turn-support-unavailable";
  return { ...turn, status: "unsupported", reason, ...place, actionUnsupported: true };
}

/**
 * Picks the one verdict that speaks for the frame. Seat turn and plant contact have their own;
 * otherwise the seat goes before the bed, and the bare adaptive contact comes last. It reads what
 * the finish pass stored, so it is valid only after that pass.
 */
export function contactVerdict(state: MotionState): MotionDiagnostics["adaptiveContactDiagnostic"] {
  const { live, parts } = state;
  const frame = live.contactFrame;
  if (isSeatTurn(frame?.transition)) return seatTurnDiagnostic(state);
  if (frame?.id === "plant" && frame.anchor?.plantContact) return live.plantDiagnostic;
  const verdict =
    live.seatFrameDiagnostic ?? live.combinedContactDiagnostic ?? parts.adaptive.diagnostic;
  // Foot trouble in a settled seat is laid over the chosen verdict, so a body that fits still
  // fails if its feet don't.
  const rejection = frame && settledSeatFootRejection(frame, live.seatFootDiagnostic);
  return rejection ? { ...verdict, ...rejection } : (verdict ?? null);
}

/**
 * Wraps one solver's result as a proof with a single role.
 */
const only = (role: SupportRole, solver: NativeProof["solvers"][SupportRole]): NativeProof => ({
  roles: [role],
  solvers: { [role]: solver },
});

/**
 * The role follows the stage: turning stands on the floor, the edge bears weight, and the stages
 * between count as a transfer. No support or final lying means ordinary bed support.
 */
function bedSupport(state: MotionState, support?: SupportFrame | null): NativeProof {
  const verdict = contactVerdict(state);
  if (!support || support.finalLying) return only("bed-support", verdict);
  if (support.requestedPhase === "edge") return only("bed-edge-bearing", verdict);
  if (support.requestedPhase !== "turn") return only("bed-support-transfer", verdict);
  // For a turn, settling is the best result possible, so it is passed on as contact; otherwise a
  // good turn would count as unproven.
  const isTurning = verdict?.status === "settling";
  return only("standing-turn-support", isTurning ? { status: "contact" } : verdict);
}

/**
 * The first matching case wins, so the order carries meaning. Turning and walking come before
 * furniture, because a frame can still name an anchor while the feet do something else. With
 * nothing special to prove the answer is plain standing.
 */
export function frameSupport(state: MotionState): NativeProof {
  const { live, parts } = state;
  const frame = live.contactFrame;
  if (!frame) return STANDING;
  const { id, transition } = frame;
  const anchor = activeAnchor(frame);
  if (frame.standingTurn) return only("standing-turn-support", parts.standingTurn.diagnostic);
  if (frame.walking) return only("walk-support", live.walkingFloorDiagnostic);
  if (isSeatTurn(transition)) return only("standing-turn-support", parts.seatSupport.diagnostic);
  if (seatLike(id, anchor)) return only("seat-support", contactVerdict(state));
  if (id === "sleep" && anchor) return bedSupport(state, transition?.support);
  // Touching a plant needs the feet on the floor too. Both roles are claimed, though only the
  // plant contact brings its own solver.
  if (id === "plant" && anchor?.plantContact && live.plantDiagnostic) {
    return {
      ...only("plant-contact", live.plantDiagnostic),
      roles: ["floor-feet", "plant-contact"],
    };
  }
  const stance = frame.floorAnchor?.closeStance ? parts.standingFloor.diagnostic : null;
  // A close stance counts as a turn only while a foot is swinging; with both feet down it falls
  // through.
  if (stance?.swingSide) return only("standing-turn-support", stance);
  if (live.landingProgress === null) return STANDING;
  // A landing that failed to begin is reported ahead of the solver, whose diagnostic wouldn't
  // mention it.
  const landing = only("landing-contact", live.landingBeginFailure ?? parts.landing.diagnostic);
  // Floor feet are claimed only from progress 1 on. Before that the landing is the only support.
  return live.landingProgress < 1
    ? landing
    : { ...landing, roles: ["floor-feet", "landing-contact"] };
}
