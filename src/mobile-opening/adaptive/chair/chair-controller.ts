/** Runs the chair action between checkpoints: a frame that loses the chair is undone. */
import type { Character } from "../../../lib/game/character/character.ts";
import { updateWorld } from "../../../lib/game/character/rig-space.ts";
import type { Triple } from "../../../lib/numbers.ts";
import { pinRig } from "../../body/pose/rig-pins.ts";
import type { AdaptiveRoom } from "../../room-model/presence-room.ts";
import type { PresenceMotion } from "../contact-pose/motion-types.ts";
import type { RoutineFrameState } from "../routine/director-types.ts";
import {
  type ChairActionOptions,
  type ChairActionSession,
  type ChairTick,
  createChairActionSession,
} from "./chair-action.ts";
import type { PreparedChair } from "./chair-adapter.ts";
import { holdsChair } from "./chair-phases.ts";
import { prepareSittingRun, type SittingRun } from "./chair-sitting.ts";

export interface ChairSnapshot {
  /** The action's phase, "recover", "sit-" and a director's phase, "complete" or "cancelled". */
  phase: string;
  done: boolean;
  reason: string | null;
  /**
   * Set once a pull's move passes the contact check. A new run doesn't clear it.
   */
  moved: boolean;
  chair: Triple;
  /**
   * Null until a pull has been through the contact check; sitting runs leave it as it was.
   */
  geometryRevision: number | null;
  last: ChairTick | RoutineFrameState | null;
}

export interface ChairControllerOptions {
  character: Character;
  motion: PresenceMotion;
  adapter: PreparedChair;
  onChange?(snapshot: ChairSnapshot): void;
  /** A run has ended, and the resident is the host's again. */
  onRoom?(room: AdaptiveRoom): void;
}

export type ChairController = ReturnType<typeof createChairEnvironmentController>;

interface Controller extends ChairControllerOptions, Omit<ChairSnapshot, "chair"> {
  readonly hasRig: () => boolean;
  /** How many have begun. */
  runs: number;
  /** Seconds since the run or its recovery began. */
  elapsed: number;
  /**
   * At most one of `session` and `sitting` is set: a run begins only when `done` is true, and by
   * then the last one has been dropped.
   */
  session: ChairActionSession | null;
  sitting: SittingRun | null;
  /** Ends when the seat of the moved chair is planned, and with it the adapter's room. */
  planning: Promise<unknown>;
  /** Puts the resident back where the run found it. */
  restoreMeasured(): void;
}

/** Seconds. */
const [MAX_FRAME, RECOVERY] = [0.1, 0.55];
/**
 * A session that goes on towards its own seat passes from "release" into one of these. `act` stops
 * it there, and sitting down is left to `sit`.
 */
const AFTER_RELEASE = ["plan-seat", "approach-seat", "enter-seat"];

function snapshotOf(controller: Controller): ChairSnapshot {
  const { phase, done, reason, moved, geometryRevision, last, adapter } = controller;
  const chair = adapter.position().toArray();
  return { phase, done, reason, moved, chair, geometryRevision, last };
}

/**
 * The changes are written before the snapshot is taken, so `onChange` gets the new state.
 */
function report(controller: Controller, changes?: Partial<Controller>): void {
  Object.assign(controller, changes);
  controller.onChange?.(snapshotOf(controller));
}

function dropRuns(controller: Controller): void {
  controller.session?.cancel();
  controller.sitting?.dispose();
  controller.session = controller.sitting = null;
}

/** One that runs already goes on: begun anew by every frame, it would never end. */
function recover(controller: Controller, reason: string | null): void {
  // Read first, because `dropRuns` clears it. Only a sitting run goes back to its starting pose
  // here; after a pull the resident recovers from where it stands.
  const wasSitting = controller.sitting !== null;
  dropRuns(controller);
  if (wasSitting) controller.restoreMeasured();
  // The first reason stands: a later one is taken only while it is still null, and `elapsed` runs
  // on.
  if (controller.phase === "recover") controller.reason ??= reason;
  else report(controller, { phase: "recover", reason, elapsed: 0 });
}

function finish(controller: Controller, phase: "complete" | "cancelled"): void {
  dropRuns(controller);
  report(controller, { phase, done: true });
}

/**
 * Ends a recovery as well as a sitting run. A pull that went well recovers with a null reason and
 * ends as "complete"; one undone with "pull-contact-lost" ends as "cancelled".
 */
function handBack(controller: Controller): void {
  finish(controller, controller.reason ? "cancelled" : "complete");
  controller.onRoom?.(controller.adapter.room);
}

/** Returns a function that puts the resident back, once. */
function keepPose({ character: { root }, motion }: ChairControllerOptions): () => void {
  const pose = motion.captureVisiblePose();
  // Clones, because the root's own vector and quaternion are changed in place.
  const [position, quaternion] = [root.position.clone(), root.quaternion.clone()];
  return () => {
    // The root's place alone is the fallback when no pose was captured or the motion can't restore
    // it.
    if (pose && motion.restoreVisiblePose(pose)) return;
    root.position.copy(position);
    root.quaternion.copy(quaternion);
    updateWorld(root);
  };
}

/** A seat that can't be planned spoils no pull; it is refused when the resident is to sit down. */
function planSeat(controller: Controller): void {
  const { adapter } = controller;
  const seat = adapter.anchorAt(adapter.position(), { plan: true });
  // A rejected plan becomes null, so that awaiting `planning` in `sit` doesn't throw.
  controller.planning = Promise.resolve(seat).catch(() => null);
}

/**
 * Treats one frame of the pull as a transaction: it keeps pose and chair, ticks the session, then
 * judges by how far the chair really went. A move without a firm hold gives back both; a blocked
 * frame that left the chair alone gives back the pose only.
 */
function act(controller: Controller, session: ChairActionSession, dt: number, time: number): void {
  const { adapter } = controller;
  const [restorePose, checkpoint, before] = [
    keepPose(controller),
    adapter.checkpoint(),
    session.phase,
  ];
  function undo(reason: string): void {
    adapter.restoreCheckpoint(checkpoint);
    restorePose();
    recover(controller, reason);
  }
  try {
    const last = session.tick(dt, time);
    Object.assign(controller, { last, phase: last.phase });
    const hasMoved = adapter.position().distanceTo(checkpoint.p) > 1e-8;
    if (hasMoved && (last.blocked || !holdsChair(controller))) {
      undo("pull-contact-lost");
      return;
    }
    // Comes after the contact check, so a move undone there doesn't count.
    controller.moved ||= hasMoved;
    controller.geometryRevision = adapter.poseGeometry.getRevision();
    if (last.blocked) {
      restorePose();
      recover(controller, last.blocked);
    } else if (last.done || (before === "release" && AFTER_RELEASE.includes(last.phase))) {
      if (!last.cancelled) planSeat(controller);
      recover(controller, last.cancelled ? "cancelled" : null);
    } else report(controller);
  } catch (error) {
    // This also catches a throwing `onChange`, which is called inside the try. An empty message,
    // or a thrown value that is no Error, becomes "chair-action-error".
    undo((error instanceof Error && error.message) || "chair-action-error");
  }
}

function sitOn(controller: Controller, run: SittingRun, dt: number, time: number): void {
  const last = run.tick(dt, time);
  report(controller, { last, phase: `sit-${last.phase}` });
  // After `cancel` has asked the resident to get up, the run goes on frame by frame until it
  // answers idle and free.
  if (last.id === "idle" && last.phase === "free") handBack(controller);
}

/**
 * Skips the recovery: the pose from the start of the run comes back at once, and `onRoom` isn't
 * called, as the adapter is disposed. The reason has to be set before `finish` reports it.
 */
function abandon(controller: Controller): void {
  dropRuns(controller);
  controller.restoreMeasured();
  controller.reason = "room-lighting-or-geometry-changed";
  controller.adapter.dispose();
  finish(controller, "cancelled");
}

function tick(controller: Controller, dt: number, time: number): void {
  const { adapter, motion } = controller;
  // NaN fails both comparisons, so it is refused like a negative step.
  const isValidFrame = dt >= 0 && dt <= MAX_FRAME;
  if (!adapter.available || !isValidFrame) {
    const wasRecovering = controller.phase === "recover";
    recover(controller, "invalid-frame");
    // The frame that starts a recovery does no more than that. Later ones go on even if they are
    // too long or the adapter is unavailable, or the recovery couldn't end; only a negative or NaN
    // `dt` is dropped.
    if (!wasRecovering || !(dt >= 0)) return;
  }
  // Only a recovery gets here with a longer frame. One of 0.3 s counts as 0.1 s, so a recovery
  // takes at least six frames: five make 0.5 s, short of 0.55 s.
  const step = Math.min(dt, MAX_FRAME);
  controller.elapsed += step;
  if (!controller.hasRig()) {
    controller.reason = "actor-rig-changed";
    finish(controller, "cancelled");
    return;
  }
  // Asked again, because a recovery gets this far without an available adapter.
  if (adapter.available && !adapter.isCurrent()) {
    abandon(controller);
    return;
  }
  adapter.beforeDraw();
  if (controller.sitting) sitOn(controller, controller.sitting, dt, time);
  else if (controller.phase === "recover") {
    const { floorY, actionGeometry: poseGeometry } = adapter.room;
    motion.animate({ dt: step, time, id: "idle", floorAnchor: { floorY, poseGeometry } });
    if (controller.elapsed >= RECOVERY) handBack(controller);
  } else if (controller.session) act(controller, controller.session, dt, time);
}

function begin(controller: Controller, run: Partial<Controller>): void {
  const restoreMeasured = keepPose(controller);
  controller.runs += 1;
  report(controller, { ...run, restoreMeasured, elapsed: 0, done: false, reason: null });
}

/**
 * Waits for the seat planned after the pull, then prepares the run. Until then the phase is
 * "sit-waiting", in which `tick` animates nothing.
 */
async function sit(controller: Controller): Promise<boolean> {
  const { character, motion, adapter } = controller;
  if (!controller.done) return false;
  begin(controller, { phase: "sit-waiting" });
  // The count tells this wait from a later one: after a cancel, a second `sit` may be waiting in
  // the same phase when the first resumes.
  const { runs } = controller;
  const isWanted = () =>
    controller.runs === runs && controller.phase === "sit-waiting" && adapter.isCurrent();
  let sitting: SittingRun | null = null;
  try {
    await controller.planning;
    if (isWanted()) sitting = await prepareSittingRun(character, motion, adapter);
  } finally {
    // Without a catch, a failed preparation starts the recovery and still reaches the caller as a
    // rejection. A run that comes too late is disposed here, as the controller never took it over.
    if (!isWanted()) sitting?.dispose();
    else if (sitting) controller.sitting = sitting;
    else recover(controller, "no-safe-seat");
  }
  return controller.sitting !== null;
}

/** It is done until `start` or `sit` begins a run. */
export function createChairEnvironmentController(options: ChairControllerOptions) {
  const { character, motion, adapter } = options;
  const controller: Controller = {
    ...options,
    hasRig: pinRig(character),
    phase: "complete",
    done: true,
    reason: null,
    moved: false,
    geometryRevision: null,
    last: null,
    runs: 0,
    elapsed: 0,
    session: null,
    sitting: null,
    planning: Promise.resolve(),
    restoreMeasured() {},
  };
  return {
    /** The run ends when the chair is let go. False when it can't begin. */
    start(pull?: ChairActionOptions): boolean {
      // `done` is tested first, so no session is created while a run is on.
      const session = controller.done && createChairActionSession(character, motion, adapter, pull);
      if (!session || session.diagnostic.done) return false;
      begin(controller, { session, phase: session.phase });
      return true;
    },
    /** The run lasts until `cancel` lets the resident get up. */
    sit: () => sit(controller),
    cancel(reason = "user-cancelled"): void {
      // A seated resident gets up within the same run, so `reason` isn't recorded.
      if (controller.sitting) controller.sitting.getUp();
      else if (!controller.done) recover(controller, reason);
    },
    tick(dt: number, time: number): ChairSnapshot {
      if (!controller.done) tick(controller, dt, time);
      return snapshotOf(controller);
    },
    snapshot: () => snapshotOf(controller),
    dispose(): void {
      dropRuns(controller);
      if (!controller.done) controller.restoreMeasured();
      // The changed phase also turns away a `sit` that is still waiting.
      Object.assign(controller, { phase: "cancelled", done: true });
    },
  };
}
