import type { PoseSnapshot } from "../../../lib/game/character/character-pose.ts";
import { updateWorld } from "../../../lib/game/character/rig-space.ts";
import { anchorRotation } from "../../room-model/action-request.ts";
import { isFinitePoint } from "../../room-model/floor-graph-port.ts";
import { pinActor } from "../actor-pin.ts";
import { NO_BED_SUPPORT } from "../motion/motion-placement.ts";
import type { PreparedPlacement } from "../motion/motion-types.ts";
import {
  capturePose,
  createTransfer,
  type FurnitureTransfer,
  type RefusedTransfer,
  refusedTransfer,
  rootPositionIn,
  showBetween,
  stillFits,
} from "./furniture-transfer.ts";
import { moveRoot, type PoseTrial, withoutTrace } from "./pose-trial.ts";

export interface BedTransferOptions extends Omit<PoseTrial, "id"> {
  current?(): boolean;
}

interface Way {
  status: "supported";
  start: PoseSnapshot;
  end: PoseSnapshot;
  prepared: PreparedPlacement;
  arc: number;
}

const id = "sleep";
const OWNER_CHANGED = "legacy-bed-transfer-owner-changed";
const MAX_APPROACH_DISTANCE = 0.035;
/** Heights of the root's arc, in the order in which they are tried; metres. */
const ARCS = [0.12, 0.16, 0.2, 0.24];
const MIN_STEPS = 512;
const STEP_LENGTH = 0.003;

/** The room's objection to the actor as it is posed now. Standing needs a place. */
function objection(
  { character, pointRoom, anchor }: BedTransferOptions,
  phase: RefusedTransfer["phase"],
  destination = character.root.position,
): RefusedTransfer | null {
  const subject =
    phase === "standing" ? { id: "idle", destination: destination.clone() } : { id, anchor };
  const verdict = pointRoom.validatePlacement({ character, phase, ...subject });
  if (verdict?.status === "supported") return null;
  const reason = verdict?.reason ?? "legacy-placement-unavailable";
  return { ...refusedTransfer(reason, phase), body: verdict?.bodySegment };
}

function show({ character }: BedTransferOptions, way: Way, progress: number): void {
  const { root } = character;
  showBetween(way.start, way.end, progress);
  if (progress < 1) root.position.y += way.arc * Math.sin(Math.PI * progress);
  updateWorld(root);
  character.syncAppearance();
}

/** Leaves the actor lying on the bed. */
function lieDown(options: BedTransferOptions): PreparedPlacement | RefusedTransfer {
  const { character, motion, anchor } = options;
  motion.prepareTransferRest();
  const placement = motion.preparePlacement(anchor, id);
  if (placement.status !== "supported") return refusedTransfer(placement.reason, "prepare");
  if (!isFinitePoint(placement.position) || !placement.bedPlacement) {
    return refusedTransfer(NO_BED_SUPPORT, "prepare");
  }
  moveRoot(character, placement.position, anchorRotation(anchor));
  const settled = motion.settle({ id, anchor, placement, time: 0 });
  if (settled.status !== "supported") return refusedTransfer(settled.reason, "contact");
  return objection(options, "contact") ?? settled.placement ?? placement;
}

function firstObjection(options: BedTransferOptions, way: Way, isPinned: () => boolean) {
  const { root } = options.character;
  const distance = rootPositionIn(way.start, root).distanceTo(rootPositionIn(way.end, root));
  const steps = Math.max(MIN_STEPS, Math.ceil(distance / STEP_LENGTH));
  for (let step = 0; step <= steps; step += 1) {
    show(options, way, step / steps);
    if (!isPinned()) return refusedTransfer(OWNER_CHANGED, "transfer");
    const refusal = objection(options, step === steps ? "contact" : "transfer");
    if (refusal) return { ...refusal, progress: step / steps };
  }
  return null;
}

function findWay(
  options: BedTransferOptions,
  start: PoseSnapshot,
  isPinned: () => boolean,
): Way | RefusedTransfer {
  const { root, height } = options.character;
  const prepared = lieDown(options);
  if (prepared.status !== "supported") return prepared;
  const end = capturePose(root);
  const arcs = ARCS.filter((arc) => arc <= 0.15 * height);
  let last = refusedTransfer("legacy-bed-transfer-preparation-failed", "prepare");
  for (const arc of arcs) {
    const way: Way = { status: "supported", start, end, prepared, arc };
    const refusal = firstObjection(options, way, isPinned);
    if (!refusal) return way;
    if (refusal.reason === OWNER_CHANGED) return refusal;
    last = refusal;
  }
  return { ...last, attempts: arcs.length };
}

function createPlan(
  options: BedTransferOptions,
  way: Way,
  isPinned: () => boolean,
): FurnitureTransfer {
  const { character, motion, anchor } = options;
  const start = rootPositionIn(way.start, character.root);
  return createTransfer({
    duration: 1.05,
    anchor,
    prepared: way.prepared,
    arc: way.arc,
    start,
    end: rootPositionIn(way.end, character.root),
    isCurrent: isPinned,
    show: (at) => show(options, way, at),
    inspect(at) {
      const phase = at === 1 ? "contact" : at === 0 ? "standing" : "transfer";
      return objection(options, phase, start);
    },
    settle() {
      const settled = motion.settle({ id, anchor, placement: way.prepared, time: 0 });
      const refusal =
        settled.status === "supported"
          ? objection(options, "contact")
          : refusedTransfer(settled.reason, "contact");
      if (refusal) show(options, way, 1);
      return refusal ?? { status: "supported" };
    },
    refusals: {
      ownerChanged: refusedTransfer(OWNER_CHANGED, "transfer"),
      noProgress: refusedTransfer("legacy-bed-transfer-progress-invalid", "transfer"),
      notAtContact: refusedTransfer("legacy-bed-transfer-not-at-contact", "contact"),
    },
  });
}

/** The way from the floor into a bed, with every pose on it validated by the room. Moves nobody. */
export function prepareLegacyBedWalkTransfer(
  options: BedTransferOptions,
): FurnitureTransfer | RefusedTransfer {
  const { character, motion, pointRoom, anchor, current = () => true } = options;
  const { root } = character;
  const isActor = pinActor(character);
  const isLive = () =>
    current() &&
    isActor() &&
    pointRoom.isGeometryCurrent() &&
    pointRoom.ownsPlacementAnchor(anchor, id);
  const refused = (reason: string) => refusedTransfer(reason, "prepare");
  if (!isLive() || !isFinitePoint(anchor.approach)) {
    return refused("legacy-bed-transfer-source-unavailable");
  }
  if (root.position.distanceTo(anchor.approach) > MAX_APPROACH_DISTANCE) {
    return refused("legacy-bed-transfer-approach-not-reached");
  }
  try {
    const refusal = objection(options, "standing") ?? objection(options, "prepare");
    if (refusal) return refused(refusal.reason);
    updateWorld(root);
    const start = capturePose(root);
    const { parent } = root;
    const frame = parent?.matrixWorld.clone();
    const isPinned = () =>
      isLive() &&
      stillFits(start, root) &&
      root.parent === parent &&
      (!parent || parent.matrixWorld.equals(frame!));
    const way = withoutTrace(motion, () => findWay(options, start, isPinned));
    if (way.status !== "supported") return way;
    return isPinned() ? createPlan(options, way, isPinned) : refused(OWNER_CHANGED);
  } catch {
    return refused("legacy-bed-transfer-preparation-failed");
  }
}
