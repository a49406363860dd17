/** Walks behind a loose chair and pulls it back; then, if asked, sits down on it and scoots in. */
import { Vector3 } from "three";
import { isSha256 } from "../../../lib/digest.ts";
import { clamp, type Triple } from "../../../lib/numbers.ts";
import { headingOf, isFinitePoint } from "../../body/standing.ts";
import type { InteractionDiagnostic } from "../contact-pose/components.ts";
import type { PresenceMotion } from "../contact-pose/motion-types.ts";
import {
  block,
  type ChairAction,
  type ChairPhase,
  cancel,
  canSweep,
  PHASES,
  walkTo,
} from "./chair-phases.ts";
import type { ChairAdapter } from "./chair-port.ts";

export interface ChairActionOptions {
  /** Metres; shorter and slanted pulls are tried if there is no room. */
  pullDistance?: number;
  /** Where the chair is to stand; nothing else is tried. */
  target?: Vector3 | null;
  pullOnly?: boolean;
  onPhase?(phase: ChairPhase): void;
}

export interface ChairTick extends Pick<ChairAction, "phase" | "done" | "blocked" | "cancelled"> {
  chair?: Triple;
  interaction?: InteractionDiagnostic | null;
}

export type ChairActionSession = NonNullable<ReturnType<typeof createChairActionSession>>;

/** Metres. */
const PULL = { usual: 0.24, shortest: 0.08, longest: 0.36, noticeable: 0.005, slant: 0.08 };

const isAdmitted = ({ proof, key, independent }: ChairAdapter) =>
  proof.status === "verified" &&
  isSha256(proof.backgroundSha256) &&
  `${proof.excludedInstance}` === key &&
  independent;

function candidates(original: Vector3, forward: Vector3, pullDistance: number): Vector3[] {
  const full = clamp(pullDistance, PULL.shortest, PULL.longest);
  const side = new Vector3(forward.z, 0, -forward.x);
  return [full, 0.65 * full, PULL.shortest].flatMap((distance) =>
    [0, PULL.slant, -PULL.slant].map((lateral) =>
      original.clone().addScaledVector(forward, -distance).addScaledVector(side, lateral),
    ),
  );
}

function choosePull(adapter: ChairAdapter, options: ChairActionOptions) {
  const { pullDistance = PULL.usual, target, pullOnly } = options;
  const original = adapter.position();
  const forward = adapter.forward().setY(0).normalize();
  if (!(forward.lengthSq() >= 0.5)) return null;
  const final = adapter.nearDesk?.(original) ?? original.clone();
  const standing = adapter.gripStanding(original);
  // The longest pull must not fail by the rounding of its own sum.
  const isInRange = (distance: number) =>
    distance >= PULL.noticeable && distance <= PULL.longest + 1e-9;
  const pulled = (target ? [target.clone()] : candidates(original, forward, pullDistance)).find(
    (to) =>
      isFinitePoint(to) &&
      isInRange(to.distanceTo(original)) &&
      canSweep(adapter, original, to) &&
      (pullOnly || canSweep(adapter, to, final)) &&
      adapter.canMoveTogether(original, to, standing, adapter.gripStanding(to)),
  );
  const gripRotation = headingOf(adapter.gripForward?.() ?? forward);
  return pulled ? { original, pulled, final, gripRotation } : null;
}

const outcomeOf = ({ phase, done, blocked, cancelled }: ChairAction): ChairTick => ({
  phase,
  done,
  blocked,
  cancelled,
});

function tick(action: ChairAction, dt: number, time: number): ChairTick {
  const { adapter, motion } = action;
  if (!action.done && !adapter.owns(action.owner)) block(action, "ownership-changed");
  if (action.done) return outcomeOf(action);
  action.elapsed += dt;
  PHASES[action.phase]?.(action, { dt, time });
  const chair = adapter.position().toArray();
  return { ...outcomeOf(action), chair, interaction: motion.interactionDiagnostic };
}

/** Null when the chair isn't loose, is held, or has no room. Without a route it is blocked at once. */
export function createChairActionSession(
  character: ChairAction["character"],
  motion: PresenceMotion,
  adapter: ChairAdapter,
  options: ChairActionOptions = {},
) {
  const owner = isAdmitted(adapter) && adapter.acquire();
  if (!owner) return null;
  const places = choosePull(adapter, options);
  if (!places) {
    adapter.release(owner);
    return null;
  }
  const { original, pulled, final } = places;
  const action: ChairAction = {
    character,
    motion,
    adapter,
    owner,
    ...places,
    pullOnly: options.pullOnly ?? false,
    onPhase: options.onPhase,
    phase: "",
    elapsed: 0,
    route: [],
    anchor: null,
    crossing: null,
    done: false,
    cancelled: false,
    blocked: null,
  };
  walkTo(action, adapter.gripStanding(original), "approach-grip");
  return {
    original,
    pulled,
    final,
    tick: (dt: number, time: number) => tick(action, dt, time),
    cancel: () => cancel(action),
    get phase() {
      return action.phase;
    },
    get diagnostic() {
      return { ...outcomeOf(action), proof: adapter.proof.backgroundSha256 };
    },
  };
}
