/**
 * Which refusals are worth another target on the same furniture. None is for somebody who stands in
 * the way or for a lost owner: no variant would mend those.
 */
import type { Character } from "../../../lib/game/character/character.ts";
import type { ActionAnchor } from "../../room-model/action-request.ts";
import { NO_BED_SUPPORT } from "../motion/motion-placement.ts";
import type {
  PlacementTarget,
  PointTargetSource,
  Signal,
  VariantFamily,
} from "../placement/placement-types.ts";
import { BODY_INTERSECTS } from "../placement/validation/bed-contact.ts";
import type { Admission } from "./request-types.ts";

export interface VariantRetryOptions {
  point: PointTargetSource;
  /** The target that was refused. */
  anchor: ActionAnchor;
  id: string;
  admission: Admission;
  character: Character;
  signal?: Signal;
  current(): boolean;
}

export type VariantRetry = (options: VariantRetryOptions) => Promise<PlacementTarget | null>;
type SeatContact = Pick<VariantRetryOptions, "point" | "anchor" | "id" | "character">;

const OFF_THE_BED = "legacy-point-bed-body-unsupported";
const LYING = ["furniture-contact-outside-structure", BODY_INTERSECTS, OFF_THE_BED, NO_BED_SUPPORT];
const SITTING = [BODY_INTERSECTS, "legacy-point-seat-body-unsupported"];
const ROUTE = ["no-safe-route", "furniture-near-approach-unavailable", "legacy-point-exit-invalid"];

const isAmong = (reasons: readonly string[], { reason }: Admission) =>
  reasons.includes(reason ?? "");

/** The pose would do, but the way from the floor into it doesn't. */
export const isTransferRefusal = (id: string, admission: Admission) =>
  id === "sleep" &&
  isAmong([BODY_INTERSECTS, OFF_THE_BED], admission) &&
  admission.stage === "contact" &&
  admission.phase === "transfer";

export const isFitRefusal = ({ reason, stage, phase }: Admission) =>
  reason === NO_BED_SUPPORT && stage === "preparation" && phase === "prepare";

const retry =
  (family: VariantFamily, action: string, answers: (refusal: Admission) => boolean): VariantRetry =>
  async ({ point, anchor, id, admission, signal, current }) =>
    id === action && answers(admission) ? point[family](anchor, { signal, current }) : null;

const isLyingRefusal = (refusal: Admission) => isAmong(LYING, refusal);

export const prepareFailedLegacyBedContactVariant = retry(
  "prepareBedContactVariant",
  "sleep",
  isLyingRefusal,
);

/** The bed taken across. */
export const prepareFailedLegacyBedVariant = retry("prepareBedVariant", "sleep", isLyingRefusal);

export const prepareFailedLegacyBedApproachVariant = retry(
  "prepareBedApproachVariant",
  "sleep",
  (refusal) => isAmong(ROUTE, refusal) || isTransferRefusal("sleep", refusal),
);

export const prepareFailedLegacyPlantVariant = retry(
  "preparePlantVariant",
  "plant",
  (refusal) => isAmong(ROUTE, refusal) || /^(legacy-point-)?plant-/.test(refusal.reason ?? ""),
);

interface SeatShift extends Omit<SeatContact, "anchor"> {
  /** From the seat's own target, backwards. */
  offset: number;
  current(): boolean;
}

const seatShifts = new WeakMap<ActionAnchor, SeatShift>();
/** The shifts at which each body came to sit, by action and furniture. */
const seatHints = new WeakMap<Character, WeakMap<PointTargetSource, Map<string, SeatShift>>>();
const hintKey = ({ id, anchor }: SeatContact) => `${id}:${anchor.key}`;

/** To the millimetre, as the room lists its offsets. */
function backwardShift(from: ActionAnchor, { position, yaw }: PlacementTarget): number {
  const { x, z } = from.position ?? position;
  const metres = (x - position.x) * Math.sin(yaw) + (z - position.z) * Math.cos(yaw);
  return Math.round((metres + (seatShifts.get(from)?.offset ?? 0)) * 1000) / 1000;
}

export const prepareFailedLegacySeatVariant: VariantRetry = async (options) => {
  const { point, anchor, id, admission, character, signal, current } = options;
  if ((id !== "relax" && id !== "read") || !isAmong(SITTING, admission)) return null;
  const preferredOffset = seatHints.get(character)?.get(point)?.get(hintKey(options))?.offset;
  const variant = await point.prepareSeatVariant(anchor, { signal, current, preferredOffset });
  if (!variant) return null;
  const offset = backwardShift(anchor, variant);
  seatShifts.set(variant, { point, id, character, offset, current });
  return variant;
};

/** Notes that a seat variant worked, so that this body tries its shift first next time. */
export function rememberLegacySeatVariantContact(contact: SeatContact): boolean {
  const { point, anchor, id, character } = contact;
  const shift = seatShifts.get(anchor);
  if (shift?.point !== point || shift.character !== character || shift.id !== id) return false;
  if (!shift.current()) return false;
  const sources = seatHints.get(character) ?? new WeakMap();
  const hints = sources.get(point) ?? new Map<string, SeatShift>();
  seatHints.set(character, sources.set(point, hints.set(hintKey(contact), shift)));
  return true;
}
