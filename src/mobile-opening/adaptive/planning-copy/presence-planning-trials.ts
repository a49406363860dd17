/** Lets a planner try poses on the planning actor and keep nothing but its verdicts. */
import {
  type AnimationCheckpoints,
  capturePlanningCursor,
  type MotionCheckpoints,
} from "./planning-cursor.ts";
import { capturePlanningValueState } from "./presence-planning-values.ts";

/** Never a geometric verdict: the sandbox that raised it must be thrown away. */
export class PlanningTrialStateError extends Error {
  override readonly name = "PlanningTrialStateError";
  readonly reason: string;

  constructor(reason: string) {
    super(reason);
    this.reason = reason;
  }
}

export interface TrialOptions {
  /** Records that the trial may write on; they are as before at every pause and at its end. */
  ownedValues?: readonly unknown[];
}

type Steps<Progress, Result> = Generator<Progress, Result, undefined>;

export interface PlanningTrialScope {
  /**
   * At every pause and at the end, the actor's pose, clocks and solvers are as they were at the first
   * step; the sequence gets its own state back when it resumes. One sequence runs at a time.
   */
  wrap<Progress, Result>(
    factory: () => Iterator<Progress, Result>,
    options?: TrialOptions,
  ): Steps<Progress, Result>;
}

interface TrialSandbox extends AnimationCheckpoints {
  actor: { syncAppearance(): void };
}

interface TrialOwner {
  sandbox: TrialSandbox;
  motion: MotionCheckpoints;
  current?: () => boolean;
}

interface TrialState {
  restore(): void;
  release(): void;
}

function fail(reason: string): never {
  throw new PlanningTrialStateError(`planning-trial-${reason}`);
}

function captureTrialState({ sandbox, motion }: TrialOwner, owned: readonly unknown[]): TrialState {
  const cursor = capturePlanningCursor(sandbox, motion);
  if (cursor === "motion") fail("native-state-unavailable");
  if (cursor === "animation") fail("animation-state-unavailable");
  const restoreValues = capturePlanningValueState(...owned);
  return {
    restore() {
      restoreValues();
      const restored = cursor.restore();
      sandbox.actor.syncAppearance();
      if (!restored) fail("state-restore-failed");
    },
    release: cursor.release,
  };
}

function* runTrial<Progress, Result>(
  owner: TrialOwner,
  factory: () => Iterator<Progress, Result>,
  owned: readonly unknown[],
): Steps<Progress, Result> {
  const assertOwner = () => owner.current?.() === false && fail("owner-changed");
  assertOwner();
  const caller = captureTrialState(owner, owned);
  let parked: TrialState | undefined;
  let inner: Iterator<Progress, Result> | undefined;
  let isFinished = false;

  const step = () => {
    parked?.restore();
    parked?.release();
    parked = undefined;
    inner ??= factory();
    if (typeof inner?.next !== "function") fail("iterator-unavailable");
    const next = inner.next();
    if (next instanceof Promise) fail("step-must-be-synchronous");
    if (next.done) isFinished = true;
    else parked = captureTrialState(owner, owned);
    return next;
  };
  const cancel = () => {
    parked?.restore();
    if (inner?.return?.() instanceof Promise) fail("return-must-be-synchronous");
  };
  const asCaller = <Value>(work: () => Value) => {
    try {
      return work();
    } finally {
      caller.restore();
    }
  };

  try {
    for (;;) {
      const next = asCaller(step);
      assertOwner();
      if (next.done) return next.value;
      yield { ...next.value, actualPoseRestored: true, planningStateRestored: true };
      assertOwner();
    }
  } finally {
    try {
      if (inner && !isFinished) asCaller(cancel);
    } finally {
      parked?.release();
      caller.release();
    }
  }
}

export function createPlanningTrialScope(owner: TrialOwner): PlanningTrialScope {
  let isActive = false;
  return Object.freeze<PlanningTrialScope>({
    *wrap(factory, { ownedValues = [] } = {}) {
      if (isActive) fail("scope-busy");
      isActive = true;
      try {
        return yield* runTrial(owner, factory, ownedValues);
      } finally {
        isActive = false;
      }
    },
  });
}

/** Runs a sequence in the actor's trial scope; an actor without one runs it as it is. */
export function runPlanningTrials<Progress, Result>(
  character: { root: object; planningTrialScope?: PlanningTrialScope },
  factory: () => Steps<Progress, Result>,
  options?: TrialOptions,
): Steps<Progress, Result> {
  return character.planningTrialScope?.wrap(factory, options) ?? factory();
}
