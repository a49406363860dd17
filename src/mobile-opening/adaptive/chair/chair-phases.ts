/** The phases of the pull-a-chair action, as routines over one record. Seconds and world metres. */
import { type Quaternion, Vector3 } from "three";
import type { Character } from "../../../lib/game/character/character.ts";
import { SIDES } from "../../../lib/game/character/character-rig.ts";
import type { Token } from "../../body/pose/verdict.ts";
import { smooth } from "../../body/pose-curves.ts";
import { DEFAULT_HEIGHT, headingOf } from "../../body/standing.ts";
import type { ContactAnchor } from "../contact-pose/anchors.ts";
import type {
  InteractionFrame,
  MotionFrame,
  TransitionPath,
  TransitionPlan,
} from "../contact-pose/motion-frame.ts";
import type { PresenceMotion } from "../contact-pose/motion-types.ts";
import type { ChairAdapter } from "./chair-port.ts";
import { pointsAlong } from "./chair-space.ts";

type RunningPhase =
  | "approach-grip"
  | "grip"
  | "pull"
  | "release"
  | "plan-seat"
  | "approach-seat"
  | "enter-seat"
  | "scoot"
  | "settled"
  | "exit";
type FinalPhase = "complete" | "blocked" | "cancelled";
export type ChairPhase = "" | RunningPhase | FinalPhase;

/**
 * The record that all routines below work on. They reset `elapsed` but don't advance it, so their
 * caller has to.
 */
export interface ChairAction {
  readonly character: Pick<Character, "root" | "height">;
  readonly motion: PresenceMotion;
  readonly adapter: ChairAdapter;
  readonly owner: Token;
  /** The chair before the pull, after it, and tucked in again. */
  readonly original: Vector3;
  readonly pulled: Vector3;
  readonly final: Vector3;
  readonly gripRotation: Quaternion;
  readonly pullOnly: boolean;
  readonly onPhase?: (phase: ChairPhase) => void;
  phase: ChairPhase;
  /** Since the phase began. */
  elapsed: number;
  route: Vector3[];
  anchor: ContactAnchor | null;
  /** The way onto the seat, or off it. */
  crossing: { plan: TransitionPlan; path: TransitionPath } | null;
  done: boolean;
  cancelled: boolean;
  blocked: string | null;
}

type Clock = Pick<MotionFrame, "dt" | "time">;

/**
 * `reach` is part of `grip`: the hands get 0.5 s to arrive and another 0.2 s before their hold is
 * judged.
 */
const SECONDS = { reach: 0.5, grip: 0.7, pull: 1.25, release: 0.45, scoot: 1.4 };
const WALK_SPEED = 0.85;
const TURN_RATE = 10;
const SWEEP_STEP = 0.02;
/** Of the spine; radians. */
const LEAN = { seated: 0.04, standing: 0.4 };
const MAX_HAND_ERROR = 0.05;
/** A share of the resident's height. */
const MAX_FOOT_ERROR = 0.015;
/** Each foot makes one step back, in this share of the pull, and is lifted by a share of its way. */
const STEP = { share: 0.5, lift: 0.15 };

export const canSweep = (adapter: ChairAdapter, from: Vector3, to: Vector3) =>
  pointsAlong(from, to, SWEEP_STEP).every((point) => adapter.canPlace(point));

/** Whether hands and feet were where the last frame wanted them. */
export function holdsChair({ motion, character }: Pick<ChairAction, "motion" | "character">) {
  // Without a diagnostic the hand error is infinite and the answer false, while a missing foot
  // error counts as none. For a height of 1.7 m the feet may be 0.0255 m off; the hands may be
  // 0.05 m off at any height.
  const { maxError = Infinity, footError = 0 } = motion.interactionDiagnostic ?? {};
  const height = character.height || DEFAULT_HEIGHT;
  return maxError <= MAX_HAND_ERROR && footError <= MAX_FOOT_ERROR * height;
}

function enter(action: ChairAction, phase: ChairPhase): void {
  action.phase = phase;
  action.elapsed = 0;
  action.onPhase?.(phase);
}

/**
 * `done` is set and the chair let go before `onPhase` hears of the end.
 */
function end(action: ChairAction, phase: FinalPhase): void {
  action.done = true;
  action.adapter.release(action.owner);
  enter(action, phase);
}

/** Chair and resident stay where the last frame left them. */
export function block(action: ChairAction, reason: string): false {
  action.blocked = reason;
  end(action, "blocked");
  return false;
}

export function walkTo(action: ChairAction, goal: Vector3, phase: RunningPhase): void {
  const route = action.adapter.walkRoute(action.character.root.position, goal);
  // A copy, because `walk` shifts points off it. Null and an empty route both end as "no-route".
  action.route = [...(route ?? [])];
  if (action.route.length) enter(action, phase);
  else block(action, "no-route");
}

function turnTowards({ character }: ChairAction, rotation: Quaternion, dt: number): void {
  // The exponential makes the turn independent of the frame rate: one frame of 0.1 s covers 63% of
  // the angle that is left, and so do two of 0.05 s.
  character.root.quaternion.slerp(rotation, 1 - Math.exp(-TURN_RATE * dt));
}

/**
 * The lower bound keeps a frame of zero length from dividing by zero.
 */
const speedOf = (distance: number, dt: number) => distance / Math.max(dt, 0.001);

/** True once the route is used up. */
function walk(action: ChairAction, clock: Clock): boolean {
  const { route, adapter, motion } = action;
  const { position } = action.character.root;
  if (!route.length) return true;
  const facing = new Vector3();
  // What this frame may cover, shared by all the points it reaches. A frame of 0.1 s has 0.085 m:
  // with points 0.05 m apart, it reaches the first and goes 0.035 m towards the second.
  const budget = WALK_SPEED * Math.max(0, clock.dt);
  let moved = 0;
  while (route.length) {
    // Each leg is tested again from where the resident stands, as the way may have closed since
    // the route was made. The false that `block` returns keeps the caller from entering the next
    // phase.
    if (!adapter.walkClear(position, route[0])) return block(action, "path-changed");
    const step = route[0].clone().sub(position);
    const distance = step.length();
    // Has to come before `setLength` shortens `step`. A leg of a millimetre or less gives no
    // direction.
    if (distance > 0.001) facing.copy(step);
    // A duplicate point has distance 0: it moves nothing and is shifted off below.
    const move = Math.min(distance, budget - moved);
    position.add(step.setLength(move));
    moved += move;
    if (distance > move + 1e-9) break;
    route.shift();
    if (budget - moved <= 1e-9) break;
  }
  if (facing.setY(0).length() > 0.001) turnTowards(action, headingOf(facing), clock.dt);
  motion.animate({ ...clock, id: "idle", walking: true, speed: speedOf(moved, clock.dt) });
  return !route.length;
}

/**
 * `weight` fades the hold: `grip` raises it towards 1, and `release` lowers it again.
 */
function gripOn({ adapter }: ChairAction, at: Vector3, weight = 1, seated = false) {
  const { floorY: floor, poseGeometry } = adapter;
  const lean = seated ? LEAN.seated : LEAN.standing;
  return { hands: adapter.grips(at, seated), weight, seated, floor, poseGeometry, lean };
}

/**
 * Both `pull` and `scoot` move the chair through here. Ownership, the swept way and the adapter's
 * own answer are checked in turn; each failure blocks the action and gives false, so the caller
 * only has to stop.
 */
function moveChair(action: ChairAction, target: Vector3): boolean {
  const { adapter, owner } = action;
  if (!adapter.owns(owner)) return block(action, "ownership-changed");
  if (!canSweep(adapter, adapter.position(), target)) return block(action, "obstacle-changed");
  return adapter.setPosition(target, owner) || block(action, "placement-rejected");
}

function grip(action: ChairAction, clock: Clock): void {
  turnTowards(action, action.gripRotation, clock.dt);
  const interaction = gripOn(action, action.original, smooth(action.elapsed / SECONDS.reach));
  action.motion.animate({ ...clock, id: "chairMove", interaction });
  if (action.elapsed < SECONDS.grip) return;
  // Reads the diagnostic after `animate` has posed this frame. The chair hasn't been moved yet, so
  // a poor hold ends the action with it in place.
  if (holdsChair(action)) enter(action, "pull");
  else block(action, "grip-unreachable");
}

/** One foot after the other steps back, while the root glides all the way. */
function stepsBack(way: Vector3, share: number): InteractionFrame["footOffsets"] {
  // Offsets count from the gliding root, and subtracting its progress keeps a planted foot still
  // on the floor. At a share of 0.5 the first foot's curve gets (0.5 - 0) / 0.5 = 1, its step
  // done, and the second's (0.5 - 0.5) / 0.5 = 0, its step about to begin.
  return SIDES.map((_, order) => {
    const stepped = smooth((share - order * (1 - STEP.share)) / STEP.share);
    // The sine is 0 at both ends of a step and 1 halfway: a way of 0.4 m lifts the foot by 0.06 m.
    const lift = STEP.lift * way.length() * Math.sin(Math.PI * stepped);
    return way
      .clone()
      .multiplyScalar(stepped - smooth(share))
      .setY(lift);
  });
}

function pull(action: ChairAction, clock: Clock): void {
  const { adapter, motion, original, pulled } = action;
  const { position } = action.character.root;
  const share = action.elapsed / SECONDS.pull;
  const [from, to] = [adapter.gripStanding(original), adapter.gripStanding(pulled)];
  const chair = original.clone().lerp(pulled, smooth(share));
  const standing = from.clone().lerp(to, smooth(share));
  // Tests both moves, from where chair and resident are now to where this frame takes them, before
  // either is made.
  if (!adapter.canMoveTogether(adapter.position(), chair, position, standing)) {
    block(action, "pull-body-blocked");
    return;
  }
  if (!moveChair(action, chair)) return;
  // Has to be worked out before the root is moved, or the distance would be 0.
  const speed = speedOf(position.distanceTo(standing), clock.dt);
  position.copy(standing);
  // `sub` turns `to` itself into the way back, so it is no longer a position after this line.
  const interaction = { ...gripOn(action, chair), footOffsets: stepsBack(to.sub(from), share) };
  motion.animate({ ...clock, id: "chairMove", walking: true, speed, interaction });
  // Whether the hands kept up shows only after the chair has moved. Blocking doesn't take that
  // move back; the caller needs a checkpoint for it.
  if ((motion.interactionDiagnostic?.maxError ?? 0) > MAX_HAND_ERROR) block(action, "grip-lost");
  else if (share >= 1) enter(action, "release");
}

function planSeat(action: ChairAction): void {
  const { adapter, owner, pulled } = action;
  // A plan can fail after a cancel, and must not turn an action that has ended into a blocked one.
  const refuse = () => action.done || block(action, "no-safe-seat");
  const accept = (anchor: ContactAnchor | null) => {
    // A late answer is dropped if the action has ended or the chair has another owner.
    if (action.done || !adapter.owns(owner)) return;
    action.anchor = anchor;
    if (anchor) walkTo(action, anchor.approach, "approach-seat");
    else refuse();
  };
  // Entered before asking: an answer that is there at once moves on to "approach-seat", which this
  // would otherwise overwrite.
  enter(action, "plan-seat");
  try {
    const answer = adapter.anchorAt(pulled, { plan: true });
    if (answer instanceof Promise) answer.then(accept).catch(refuse);
    else accept(answer);
  } catch {
    refuse();
  }
}

function release(action: ChairAction, clock: Clock): void {
  const interaction = gripOn(action, action.pulled, 1 - smooth(action.elapsed / SECONDS.release));
  action.motion.animate({ ...clock, id: "chairMove", interaction });
  if (action.elapsed < SECONDS.release) return;
  if (action.pullOnly) end(action, "complete");
  else planSeat(action);
}

function beginCrossing(action: ChairAction, entering: boolean): void {
  const { motion, gripRotation, anchor } = action;
  const { position, quaternion } = action.character.root;
  const plan = anchor && motion.transitionPlan(anchor, "relax", entering);
  if (!plan || plan.status) {
    block(action, "missing-seat-plan");
    return;
  }
  // On the way in the resident turns from its present heading to the seat's. On the way out it
  // keeps the grip's rotation and ends at the anchor's approach point.
  const ends = entering
    ? {
        fromQ: quaternion.clone(),
        to: motion.targetPosition(anchor, "relax"),
        q: anchor.quaternion ?? gripRotation,
      }
    : { fromQ: gripRotation, to: anchor.approach, q: gripRotation };
  action.crossing = { plan, path: { from: position.clone(), ...ends } };
  enter(action, entering ? "enter-seat" : "exit");
}

/** True at its end. */
function cross(action: ChairAction, clock: Clock, entering: boolean): boolean {
  const { motion, anchor } = action;
  const { plan, path } = action.crossing!;
  // The cap makes the last frame give exactly 1, which the return value is tested for.
  const progress = Math.min(1, action.elapsed / plan.duration);
  const seatWeight = plan.sample(path, progress);
  const transition = { progress, entering, seatWeight, contactAnchor: anchor };
  motion.animate({ ...clock, id: "relax", anchor: entering ? anchor : null, transition });
  return progress === 1;
}

/** False once the action is blocked. */
function seatedAnchor(action: ChairAction, at: Vector3): ContactAnchor | null | false {
  try {
    const anchor = action.adapter.anchorAt(at, { seated: true });
    // A promise counts as no anchor, since the frame can't wait for it.
    return anchor instanceof Promise ? null : anchor;
  } catch {
    return block(action, "seat-support-changed");
  }
}

function scoot(action: ChairAction, clock: Clock): void {
  const { motion, pulled, final } = action;
  const { root } = action.character;
  const progress = smooth(action.elapsed / SECONDS.scoot);
  const chair = pulled.clone().lerp(final, progress);
  // The chair goes first and the seat is asked for at its new place, so the resident is carried
  // along with it.
  const anchor = moveChair(action, chair) && seatedAnchor(action, chair);
  // False means that the action is blocked already and has its reason; only null still needs one.
  if (anchor === null) block(action, "missing-contact-anchor");
  if (!anchor) return;
  action.anchor = anchor;
  root.position.copy(motion.targetPosition(anchor, "relax"));
  root.quaternion.copy(anchor.quaternion ?? action.gripRotation);
  motion.animate({ ...clock, id: "relax", anchor, interaction: gripOn(action, chair, 1, true) });
  if (progress === 1) enter(action, "settled");
}

/**
 * The empty phase and the final ones have no routine. `walk` and `cross` give true only at their
 * end, so `&&` goes on to the next phase only then.
 */
export const PHASES: Partial<Record<ChairPhase, (action: ChairAction, clock: Clock) => unknown>> = {
  "approach-grip": (action, clock) => walk(action, clock) && enter(action, "grip"),
  grip,
  pull,
  release,
  "plan-seat": ({ motion }, clock) => motion.animate({ ...clock, id: "idle" }),
  "approach-seat": (action, clock) => walk(action, clock) && beginCrossing(action, true),
  "enter-seat": (action, clock) => cross(action, clock, true) && enter(action, "scoot"),
  scoot,
  // Has no end of its own; `cancel` leads out of it.
  settled: ({ motion, anchor }, clock) => motion.animate({ ...clock, id: "relax", anchor }),
  exit: (action, clock) => cross(action, clock, false) && end(action, "complete"),
};

/** A resident who sits gets up first. */
export function cancel(action: ChairAction): void {
  if (action.done) return;
  // Getting up ends in the phase "complete", so this flag is what tells a cancelled action from
  // one that ran its course.
  action.cancelled = true;
  if (action.phase !== "settled" && action.phase !== "scoot") {
    end(action, "cancelled");
    return;
  }
  // Asked for where the chair is now, which during a scoot lies between `pulled` and `final`. With
  // false the action is blocked already; with null the last frame's anchor serves.
  const anchor = seatedAnchor(action, action.adapter.position());
  if (anchor === false) return;
  action.anchor = anchor ?? action.anchor;
  beginCrossing(action, false);
}
