import type { Character, MovementHints } from "../../../lib/game/character/character.ts";
import type { OverlayBody } from "../../body/home-overlays.ts";
import type {
  LegacyPlantCarePose,
  WateringToolTarget,
} from "../../body/plant-care/legacy-plant-care-pose.ts";
import type { ActionAnchor } from "../../room-model/action-request.ts";
import type { LegacyBedSupport } from "../beds/legacy-bed-support.ts";
import type { LegacyPlantWatering } from "../watering/legacy-plant-watering.ts";
import type { BodyMeasures } from "./body-measures.ts";
import type { BedPlacement, SeatPlacement } from "./motion-types.ts";
import type { PoseLayers } from "./pose-layers.ts";
import type { createSeatFitting } from "./seat-fitting.ts";
import type { Seat } from "./seated-legs.ts";
import type { createStepOver } from "./stepping.ts";

/** All that one motion knows. */
export interface MotionState {
  readonly character: Character;
  readonly body: BodyMeasures & OverlayBody;
  /** The walk clip's own speed over the ground in m/s, or 0. */
  readonly walkSpeed: number;
  readonly restoreScales: () => void;
  readonly shutEyes: () => void;
  readonly layers: PoseLayers;
  readonly stepping: ReturnType<typeof createStepOver>;
  readonly seats: ReturnType<typeof createSeatFitting>;
  readonly plantCare: LegacyPlantCarePose;
  readonly watering: LegacyPlantWatering | null;
  /** The furniture last posed on or aimed for. Checkpoints cover it. */
  readonly contact: {
    lastSeat: Seat | null;
    /** How far the body has sat down on it, as a share of the way. */
    seated: number;
    seatPlacement: SeatPlacement | null;
    bedPlacement: BedPlacement | null;
  };
  bedSupport: LegacyBedSupport | null;
  /** The furniture whose presentation is open. */
  presented: ActionAnchor | null;
  /** Set while a pose is shown at once instead of played. */
  settling: { tool?: WateringToolTarget } | null;
}

const PLAYED: MovementHints = { deferAppearanceSync: true };
const SETTLED: MovementHints = { ...PLAYED, settledPose: true };

/** Poses the actor by its own animation. The caller owes it an `updateWorld` and a `syncAppearance`. */
export function sampleAuthored(
  { character, settling, restoreScales }: MotionState,
  { dt, time }: { dt: number; time: number },
  action: string,
  speed = 0,
  hints?: MovementHints,
): void {
  const usual = settling ? SETTLED : PLAYED;
  character.animate(dt, time, action, speed, false, hints ? { ...hints, ...usual } : usual);
  restoreScales();
}
