/**
 * Gives a lying pose whose core touches only its own bed one second chance, 30 mm higher, within the
 * same placement transaction. It permits nothing: the caller validates the lifted pose like any other.
 */
import { type Object3D, Vector3 } from "three";
import type { Character } from "../../../lib/game/character/character.ts";
import { updateWorld } from "../../../lib/game/character/rig-space.ts";
import { passes } from "../../../lib/passes.ts";
import { CATEGORY } from "../../body/furniture-categories.ts";
import { type ActionAnchor, type ActionRequest, keyOf } from "../../room-model/action-request.ts";
import type { ResidentRoom } from "../../room-model/resident-room.ts";
import { pinActor } from "../actor-pin.ts";
import { SOURCE_UNAVAILABLE } from "../director/director-state.ts";
import { NO_BED_SUPPORT, refusedPose } from "../motion/motion-placement.ts";
import type {
  BedPlacement,
  LegacyHumanMotion,
  PlacementPreparation,
  SettleRequest,
  SettleResult,
} from "../motion/motion-types.ts";
import type {
  BedContactRetryProposal,
  BodySegment,
  PointPlacementRoom,
} from "../placement/placement-types.ts";
import { BED_LIFT } from "../placement/validation/bed-contact.ts";
import type { PointRoom } from "../point-room-port.ts";
import { type BedHeadSupport, createLegacyBedHeadSupport } from "./legacy-bed-support.ts";

export interface BedContactRetryOptions {
  character: Character;
  room: ResidentRoom;
  motion: LegacyHumanMotion;
  current?(): boolean;
  /** The point room that owns a target; the driver's room by default. */
  resolveRoom?(anchor: ActionAnchor, id: string): PointRoom | null;
}

export interface BedContactRetryFact {
  key: string;
  status: "pending-final-contact" | "rolled-back" | "contact";
  /** World metres. */
  requestedOffsetY: number;
  appliedOffsetY: number;
  /** In the units of the root's parent. */
  localOffsetY: number;
  bodySegment: BodySegment | null;
}

export interface BedContactEligibility {
  key: string | null;
  firstStatus: SettleResult["status"];
  transaction: boolean;
  point: boolean;
  id: string | undefined;
  category: string | null | undefined;
  /** One of the room's own beds, not a variant. */
  registered: boolean;
  positionMatched: boolean;
}

export interface BedContactRetryDiagnostics {
  attempts: number;
  applied: number;
  last: BedContactRetryFact | null;
  eligibility?: BedContactEligibility;
}

export interface BedContactRetry {
  motion: LegacyHumanMotion;
  diagnostics: BedContactRetryDiagnostics;
  /** Commits the last lift if the director now holds it. */
  finish(state: { anchor: ActionAnchor | null; current: ActionRequest | null }): void;
}

/** The driver knows a point room by its narrow port; nothing is lifted unless the rest is there. */
type BedRoom = PointRoom & Partial<PointPlacementRoom>;

interface Target {
  room: BedRoom;
  anchor: ActionAnchor;
  id: string;
}

interface Attempt extends Target {
  position: Vector3;
  previousFit: PointPlacementRoom["diagnostics"]["lastBedPlacement"];
  fact: BedContactRetryFact;
}

interface Transaction {
  attempt?: Attempt;
}

interface Retry extends BedContactRetryOptions {
  readonly isActor: () => boolean;
  readonly diagnostics: BedContactRetryDiagnostics;
  headSupport?: BedHeadSupport;
  /** Opened by a checkpoint, taken by the next settle. */
  pending?: Transaction;
  latest?: Attempt;
}

function targetOf(
  retry: Retry,
  anchor: ActionAnchor | null | undefined,
  id = "sleep",
): Target | null {
  if (!anchor) return null;
  try {
    const room = retry.resolveRoom ? retry.resolveRoom(anchor, id) : retry.room;
    return room && { room: room as BedRoom, anchor, id };
  } catch {
    return null;
  }
}

const isOwnerCurrent = (retry: Retry, target?: Target | null) =>
  passes(
    () =>
      retry.current?.() !== false &&
      retry.isActor() &&
      retry.room.isCurrent?.() !== false &&
      (!target ||
        (target.room.isCurrent() &&
          targetOf(retry, target.anchor, target.id)?.room === target.room)),
  );

const isOwned = (retry: Retry, target: Target) =>
  isOwnerCurrent(retry, target) &&
  target.room.placementOnly === true &&
  target.room.movementPolicy === "placement";

/** The room's diagnostics, while they are ours to write. */
const notesOf = (retry: Retry, target: Target) =>
  isOwned(retry, target) ? target.room.diagnostics : undefined;

function report(retry: Retry, attempt: Attempt, status = attempt.fact.status): void {
  attempt.fact.status = status;
  const notes = notesOf(retry, attempt);
  if (notes) notes.lastBedContactRetry = { ...attempt.fact };
}

function fitHeadAndTorso(retry: Retry, anchor: ActionAnchor, id: string): PlacementPreparation {
  const target = id === "sleep" ? targetOf(retry, anchor, id) : null;
  const isOurs = () =>
    target && isOwned(retry, target) && target.room.ownsPlacementAnchor(anchor, id);
  if (!isOurs() || !anchor.position) return refusedPose(NO_BED_SUPPORT);
  retry.headSupport ??= createLegacyBedHeadSupport(retry.character);
  const bedPlacement = retry.headSupport.fit(anchor, anchor.position);
  if (!bedPlacement || !isOurs()) return refusedPose(NO_BED_SUPPORT);
  return { status: "supported", position: bedPlacement.position.clone(), bedPlacement };
}

function rollBack(retry: Retry, { attempt }: Transaction): void {
  if (attempt?.fact.status !== "pending-final-contact") return;
  attempt.fact.appliedOffsetY = 0;
  const notes = notesOf(retry, attempt);
  if (notes && attempt.previousFit) notes.lastBedPlacement = attempt.previousFit;
  else if (notes) delete notes.lastBedPlacement;
  report(retry, attempt, "rolled-back");
}

/** Null where the room has nothing against the pose, or nothing to offer. */
function askRoom(retry: Retry, target: Target): BedContactRetryProposal | null {
  const { room, anchor, id } = target;
  const question = { character: retry.character, id, anchor };
  try {
    const failure = room.validatePlacement({ ...question, phase: "contact" });
    if (!failure || failure.status === "supported" || !isOwnerCurrent(retry, target)) return null;
    const proposal = room.prepareBedContactRetry?.({ ...question, failure });
    const isLift = proposal?.status === "ready" && proposal.kind === "owned-bed-core-local-contact";
    return isLift && proposal.offsetY === BED_LIFT && proposal.key === keyOf(anchor)
      ? proposal
      : null;
  } catch {
    return null;
  }
}

/** The lift in the parent's units; null when the parent leans. */
function localLift(parent: Object3D | null): number | null {
  if (!parent) return BED_LIFT;
  const up = new Vector3(0, 1, 0).transformDirection(parent.matrixWorld);
  const scale = new Vector3().setFromMatrixScale(parent.matrixWorld).y;
  const isUpright = Math.abs(up.x) <= 1e-6 && Math.abs(up.z) <= 1e-6 && up.y >= 0.999999;
  return isUpright && Number.isFinite(scale) && scale > 0 ? BED_LIFT / scale : null;
}

/** The attempt that the room's proposal calls for, provided that nothing moved while it was asked. */
function planLift(retry: Retry, target: Target, placed: Vector3): Attempt | null {
  const { root } = retry.character;
  const { parent } = root;
  const [frame, base] = [parent?.matrixWorld.clone(), placed.clone()];
  const proposal = askRoom(retry, target);
  const isUnmoved =
    root.parent === parent &&
    (!frame || parent?.matrixWorld.equals(frame)) &&
    root.position.equals(base) &&
    placed.equals(base);
  const localOffsetY = localLift(parent);
  if (!proposal || !isOwned(retry, target) || !isUnmoved || localOffsetY === null) return null;
  const fact: BedContactRetryFact = {
    key: proposal.key,
    status: "pending-final-contact",
    requestedOffsetY: BED_LIFT,
    appliedOffsetY: BED_LIFT,
    localOffsetY,
    bodySegment: proposal.bodySegment ? [...proposal.bodySegment] : null,
  };
  const previousFit = target.room.diagnostics?.lastBedPlacement;
  return { ...target, position: base.setY(base.y + localOffsetY), previousFit, fact };
}

function settleLifted(
  retry: Retry,
  attempt: Attempt,
  frame: SettleRequest,
  fit: BedPlacement,
): SettleResult {
  const { character, motion, diagnostics } = retry;
  const { position } = attempt;
  const lift = {
    baseCorrectionY: fit.correctionY,
    correctionY: fit.correctionY + BED_LIFT,
    contactOffsetY: BED_LIFT,
  };
  const bedPlacement = { ...fit, ...lift, position: position.clone() };
  const placement = {
    ...frame.placement,
    status: "supported",
    position: position.clone(),
    bedPlacement,
  } as const;
  retry.latest = attempt;
  diagnostics.attempts += 1;
  diagnostics.last = attempt.fact;
  report(retry, attempt);

  character.root.position.copy(position);
  updateWorld(character.root);
  const result = motion.settle({ ...frame, placement });
  if (!isOwnerCurrent(retry, attempt)) return refusedPose(SOURCE_UNAVAILABLE);
  const notes = notesOf(retry, attempt);
  if (notes?.lastBedPlacement?.key === attempt.fact.key) {
    notes.lastBedPlacement = { ...notes.lastBedPlacement, ...lift, position: position.toArray() };
  }
  return result.status === "supported" ? { ...result, placement } : result;
}

function noteEligibility(
  retry: Retry,
  target: Target | null,
  eligibility: BedContactEligibility,
): boolean {
  retry.diagnostics.eligibility = eligibility;
  const notes = isOwnerCurrent(retry, target) ? target?.room.diagnostics : undefined;
  if (notes) {
    notes.lastBedContactEligibility = { ...eligibility };
    delete notes.lastBedContactProposal;
  }
  const { firstStatus, id, category, registered, positionMatched } = eligibility;
  const isOnOwnBed = id === "sleep" && category === CATEGORY.bed && registered && positionMatched;
  return firstStatus === "supported" && isOnOwnBed;
}

function settle(retry: Retry, frame: SettleRequest): SettleResult {
  const { id, anchor, placement } = frame;
  const transaction = retry.pending;
  retry.pending = retry.latest = undefined;
  retry.diagnostics.last = null;
  const target = targetOf(retry, anchor, id);
  const first = retry.motion.settle(frame);
  if (!isOwnerCurrent(retry)) return refusedPose(SOURCE_UNAVAILABLE);

  const isEligible = noteEligibility(retry, target, {
    key: keyOf(anchor),
    firstStatus: first.status,
    transaction: transaction !== undefined,
    point: target !== null,
    id,
    category: anchor?.category,
    registered: target?.room.anchors?.beds.some((bed) => bed === anchor) ?? false,
    positionMatched: placement?.position.equals(retry.character.root.position) ?? false,
  });
  if (!isEligible || !transaction || !target || !placement?.bedPlacement) return first;
  if (!isOwned(retry, target) || !target.room.prepareBedContactRetry) return first;

  const attempt = planLift(retry, target, placement.position);
  if (!isOwnerCurrent(retry, target)) return refusedPose(SOURCE_UNAVAILABLE);
  if (!attempt) return first;
  transaction.attempt = attempt;
  return settleLifted(retry, attempt, frame, placement.bedPlacement);
}

export function createLegacyBedContactRetry(options: BedContactRetryOptions): BedContactRetry {
  const { character, motion } = options;
  const diagnostics: BedContactRetryDiagnostics = { attempts: 0, applied: 0, last: null };
  const retry: Retry = { ...options, isActor: pinActor(character), diagnostics };
  const wrapped: Pick<LegacyHumanMotion, "preparePlacement" | "checkpoint" | "settle"> = {
    preparePlacement: (anchor, id) =>
      anchor.bedSupportProfile === "head-and-torso"
        ? fitHeadAndTorso(retry, anchor, id)
        : motion.preparePlacement(anchor, id),
    checkpoint() {
      const restore = motion.checkpoint();
      const transaction: Transaction = {};
      retry.pending = transaction;
      return () => {
        restore();
        rollBack(retry, transaction);
      };
    },
    settle: (frame) => settle(retry, frame),
  };
  return {
    // All else is looked up on the motion when it is used: it has live getters, and others wrap it too.
    motion: Object.setPrototypeOf(wrapped, motion),
    diagnostics,
    finish({ anchor, current }) {
      const attempt = retry.latest;
      if (attempt?.fact.status !== "pending-final-contact" || !isOwned(retry, attempt)) return;
      const isHeld = anchor === attempt.anchor && current?.anchor === anchor;
      if (!isHeld || !character.root.position.equals(attempt.position)) return;
      diagnostics.applied += 1;
      report(retry, attempt, "contact");
    },
  };
}
