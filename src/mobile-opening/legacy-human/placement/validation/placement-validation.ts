/** The one test for putting the resident somewhere. A refusal changes nothing but the diagnostics. */
import type { Character } from "../../../../lib/game/character/character.ts";
import { finiteOr } from "../../../../lib/numbers.ts";
import { passes } from "../../../../lib/passes.ts";
import type { PlacementQuestion } from "../../point-room-port.ts";
import { blocked, GEOMETRY_EVIDENCE, PLAN_EVIDENCE } from "../legacy-placement-standing.ts";
import { OCCUPIED, occupancyClear, standingBox, targetBox } from "../occupancy.ts";
import type { PlacementTarget, PlacementVerdict, RefusedPlacement } from "../placement-types.ts";
import { inspectPresentationExit, presentationExit } from "../presentation.ts";
import { inspectFloor, OWNER_CHANGED } from "../room-floor.ts";
import type { PointRoomState } from "../room-state.ts";
import { anchorCurrent, isOfGroup } from "../target-ownership.ts";
import { proved, validateBody } from "./body-validation.ts";
import { readPosedBody } from "./posed-body.ts";

const PHASES = ["prepare", "contact", "transfer", "exit", "standing"];
const PHASE_INVALID = "legacy-point-phase-invalid";

const endpoint = (scope: string, evidence: string): PlacementVerdict => ({
  status: "supported",
  scope,
  evidence,
  overlapAllowed: true,
  bodyClear: false,
});

function validateStanding(room: PointRoomState, question: PlacementQuestion): PlacementVerdict {
  const { character, id, destination, phase } = question;
  const point = destination ?? character.root.position;
  const exit = inspectPresentationExit(room, point, character);
  if (exit) return exit;
  const shown = room.presentationOwner;
  const isWayBack = shown && (point.equals(room.home) || point.equals(shown.anchor.approach));
  if (isWayBack && shown.character === character) return presentationExit(point);
  const floor = inspectFloor(room, point);
  if (floor.status !== "supported") return floor;
  const box = standingBox(point, floor.y, finiteOr(character.height, 1.8));
  const refusal = occupancyClear(room, box, character);
  const staysPut = phase === "standing" && id === "idle" && character.root.position.equals(point);
  if (refusal?.reason === OCCUPIED && staysPut) return { ...floor, existingOverlap: true };
  return refusal ?? floor;
}

/** Whether the target and the way back from it are free, before any body is posed. */
function staticRefusal(
  room: PointRoomState,
  target: PlacementTarget,
  character: Character,
): RefusedPlacement | null {
  const floor = inspectFloor(room, target.approach);
  if (floor.status !== "supported") return blocked("legacy-point-exit-invalid");
  const exitBox = standingBox(target.approach, floor.y, finiteOr(character.height, 1.8));
  return (
    occupancyClear(room, exitBox, character) ??
    occupancyClear(room, targetBox(target, isOfGroup(room, target, "beds")), character)
  );
}

function validateTarget(
  room: PointRoomState,
  target: PlacementTarget,
  character: Character,
  phase: "prepare" | "transfer" | "contact",
): PlacementVerdict {
  const shown = room.presentationOwner;
  const isPlanned = room.verifiedPlanAnchors.has(target);
  const isPresented = isPlanned || (shown?.anchor === target && shown.character === character);
  const refusal = !isPresented && staticRefusal(room, target, character);
  if (refusal) return refusal;
  if (phase === "prepare") return proved("static-target-and-exit-not-posed-body");
  if (phase === "transfer" && !isOfGroup(room, target, "beds")) return blocked(PHASE_INVALID);
  const body = readPosedBody(character);
  if (typeof body === "string") return blocked(`legacy-point-character-body-${body}`);
  if (phase === "contact" && isPresented) {
    return isPlanned
      ? endpoint("verified-presentation-endpoint", PLAN_EVIDENCE)
      : endpoint("owned-furniture-presentation-endpoint", GEOMETRY_EVIDENCE);
  }
  const trial = { character, target, body, phase, isPresented };
  return room.geometry.batch(() => validateBody(room, trial));
}

export function validatePlacement(
  room: PointRoomState,
  question: PlacementQuestion,
): PlacementVerdict {
  const { character, id, anchor, phase = "prepare" } = question;
  const { diagnostics } = room;
  delete diagnostics.lastOccupancy;
  delete diagnostics.lastBodyContact;
  delete diagnostics.lastSeatFrontContact;
  if (!passes(room.check)) return blocked(OWNER_CHANGED);
  if (character.disposed) return blocked("legacy-point-character-retired");
  if (!PHASES.includes(phase)) return blocked(PHASE_INVALID);
  if (!anchor || phase === "exit" || phase === "standing") return validateStanding(room, question);
  if (!anchorCurrent(room, anchor, id)) return blocked("legacy-point-anchor-unowned-or-mutated");
  return validateTarget(room, anchor, character, phase);
}
