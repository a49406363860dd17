import { Quaternion } from "three";
import { clamp, finiteOr } from "../../../lib/numbers.ts";
import { type BedTrackPose, POSE_BLOCK } from "./track.ts";

/** From where the actor can be caught if a track ends early; further fields pass through. */
export interface BedTrackRecovery {
  /** What bears the actor's weight. */
  supportKind: "feet" | "knees";
  root: readonly number[];
  feet: readonly number[];
  /** Metres a second. */
  velocity: readonly number[];
  grounded: boolean;
  supportPatches?: readonly { points: readonly (readonly number[])[] }[];
  lastSafe?: readonly number[];
}

/** An actor's way into bed and out of it, frame by frame. */
export interface BedTrack {
  schema: "bed-validated-track-v1";
  status: "planned";
  /** Frames, and how many of them make a second. */
  count: number;
  hz: 60;
  names: readonly string[];
  /** Numbers a frame, laid out as in `BedTrackPose`. */
  stride: number;
  values: Float64Array;
  diagnostics: readonly object[];
  recoveries: readonly BedTrackRecovery[];
  /** Where playback holds for a while. */
  holdIndex: number;
  /** From here on the action can't be undone by playing it backwards. */
  firstFlight: number;
  initialPose?: BedTrackPose;
  metrics?: unknown;
}

export interface BedDiagnostic {
  status?: string;
  phase?: string;
  reason?: string;
  requiresRecovery?: boolean;
  recovery?: BedTrackRecovery | null;
  [detail: string]: unknown;
}

export interface BedTrajectoryOptions {
  track: BedTrack;
  /** How long the actor stays in bed: 0 to 60 s, 3 by default. */
  holdSeconds?: number;
  /** Poses the actor; see `applyBedTrackPose`. The values are reused from frame to frame. */
  onPose: (pose: BedTrackPose) => void;
  onDiagnostic?: (diagnostic: BedDiagnostic) => void;
  /** The room geometry's revision, and whether it still holds. */
  revision: unknown;
  isCurrent: (revision: unknown) => boolean;
  /** How long posing may take before it counts as an overrun. */
  applyBudgetMs?: number;
}

export const BED_TRACK_LIMITS = Object.freeze({ frames: 1800, bones: 128, bytes: 8 * 1024 * 1024 });

/** A frame that took longer than this, in seconds, wasn't seen as movement. */
const LONGEST_TICK = 0.25;

function isValidTrack(track: BedTrack): boolean {
  const { schema, status, count, hz, names, stride, values, diagnostics, recoveries } = track;
  const isFrame = (index: number) => Number.isInteger(index) && index >= 0 && index < count;
  return (
    schema === "bed-validated-track-v1" &&
    status === "planned" &&
    Number.isInteger(count) &&
    count >= 2 &&
    count <= BED_TRACK_LIMITS.frames &&
    hz === 60 &&
    [names, diagnostics, recoveries].every(Array.isArray) &&
    names.length <= BED_TRACK_LIMITS.bones &&
    stride === (names.length + 1) * POSE_BLOCK &&
    values instanceof Float64Array &&
    values.length === count * stride &&
    values.byteLength <= BED_TRACK_LIMITS.bytes &&
    values.every(Number.isFinite) &&
    diagnostics.length === count &&
    recoveries.length === count &&
    isFrame(track.holdIndex) &&
    isFrame(track.firstFlight)
  );
}

const mix = (from: ArrayLike<number>, to: ArrayLike<number>, share: number) =>
  Array.from(from, (value, at) => value + (to[at] - value) * share);

export type BedTrajectoryPlayer = ReturnType<typeof createBedTrajectoryPlayer>;

/**
 * Plays a track. An early end plays it backwards as long as that is possible, else on to its end; when
 * the room changes, it stops and leaves the actor to `createBedSupportedRecovery`.
 */
export function createBedTrajectoryPlayer(options: BedTrajectoryOptions) {
  const { track, onPose, onDiagnostic, revision, isCurrent, applyBudgetMs = 3 } = options;
  if (!track || !isValidTrack(track)) throw new Error("Invalid bed trajectory protocol");
  const { count, hz, names, stride, values, recoveries } = track;
  const duration = (count - 1) / hz;
  const holdTime = track.holdIndex / hz;
  const flightTime = track.firstFlight / hz;
  const frame = new Float64Array(stride);
  const [turn, next] = [new Quaternion(), new Quaternion()];
  const metrics = {
    maxApplyMs: 0,
    budgetOverruns: 0,
    appliedFrames: 0,
    simulationSeconds: 0,
    pausedGaps: 0,
    maximumSampleSpanSeconds: 1 / hz,
    track: track.metrics,
  };
  let hold = clamp(finiteOr(options.holdSeconds, 3), 0, 60);
  let time = 0;
  let isBackwards = false;
  let isActive = true;
  let cancelled = false;
  let recoveryReason: string | null = null;
  let recovery: BedTrackRecovery | null = null;
  let diagnostic: BedDiagnostic = { status: "active", phase: "ready" };

  function report(next: BedDiagnostic): BedDiagnostic {
    diagnostic = next;
    onDiagnostic?.(next);
    return next;
  }

  function fillFrame(lower: number, upper: number, share: number) {
    frame.set(mix(values.subarray(lower, lower + stride), values.subarray(upper), share));
    for (let block = 3; block < stride; block += POSE_BLOCK) {
      turn.fromArray(values, lower + block).slerp(next.fromArray(values, upper + block), share);
      turn.toArray(frame, block);
    }
  }

  /** Poses the actor as it is at the current time; the answer is that frame's own diagnostic. */
  function sample(): object {
    const place = clamp(time * hz, 0, count - 1);
    const lower = Math.floor(place);
    const upper = Math.min(lower + 1, count - 1);
    const share = place - lower;
    fillFrame(lower * stride, upper * stride, share);
    recovery = {
      ...recoveries[lower],
      root: Array.from(frame.subarray(0, 3)),
      feet: mix(recoveries[lower].feet, recoveries[upper].feet, share),
      velocity: mix(recoveries[lower].velocity, recoveries[upper].velocity, share),
    };
    const start = performance.now();
    onPose({ names, values: frame });
    const applyMs = performance.now() - start;
    metrics.maxApplyMs = Math.max(metrics.maxApplyMs, applyMs);
    metrics.appliedFrames += 1;
    if (applyMs > applyBudgetMs) metrics.budgetOverruns += 1;
    return track.diagnostics[lower];
  }

  function cancel() {
    cancelled = true;
    hold = 0;
    isBackwards = time < flightTime;
  }

  function block(reason: string): BedDiagnostic {
    isActive = false;
    return report({ status: "blocked", reason, requiresRecovery: true, recovery });
  }

  function advance(seconds: number) {
    if (isBackwards) {
      time = Math.max(0, time - seconds);
      return;
    }
    let left = seconds;
    if (time <= holdTime) {
      if (time + left < holdTime) {
        time += left;
        return;
      }
      left -= holdTime - time;
      time = holdTime;
      const held = Math.min(left, hold);
      hold -= held;
      left -= held;
    }
    time = Math.min(duration, time + left);
  }

  if (track.initialPose) onPose(track.initialPose);
  sample();

  return {
    get ownsCharacter() {
      return isActive || diagnostic.requiresRecovery === true;
    },
    get diagnostic() {
      return diagnostic;
    },
    get metrics() {
      return { ...metrics };
    },
    get recovery() {
      return recovery;
    },
    cancel,
    tick(dt: number): BedDiagnostic {
      if (!isActive) return diagnostic;
      if (!isCurrent(revision)) return block("geometry-revision-changed");
      if (!(dt >= 0 && dt <= LONGEST_TICK)) {
        metrics.pausedGaps += 1;
        cancel();
        recoveryReason = "long-frame-validated-exit";
        const gap = { reason: recoveryReason, pausedGapSeconds: dt };
        return report({ ...diagnostic, status: "recovering", ...gap });
      }
      advance(dt);
      metrics.simulationSeconds += dt;
      const details = sample();
      // Whoever poses the actor may have ended the action over that very pose.
      if (!isActive) return diagnostic;
      isActive = isBackwards ? time > 0 : time < duration;
      if (isActive) return report({ ...details, cancelled });
      return report({ ...details, status: "done", phase: "done", cancelled, recoveryReason });
    },
    fail: block,
    /** Call it when somebody else has taken the actor over. */
    releaseRecovery() {
      if (!diagnostic.requiresRecovery) return;
      report({ ...diagnostic, requiresRecovery: false, recoveryHandedOff: true });
    },
    dispose() {
      isActive = false;
      report({ status: "disposed" });
    },
  };
}
