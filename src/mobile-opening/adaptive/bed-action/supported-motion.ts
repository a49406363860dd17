/*
 * Moves an actor's feet through a room in small parts, using only the queries that the room
 * offers. Each call cuts the time and the way asked for, looks whether the room changed, notes
 * where the actor is, and then either follows a way back already begun or walks and falls part by
 * part. The position and the motion state are the only memory between calls, and both are changed
 * in place. The trail of visited points links the halves: walking writes it, and getting stuck
 * reads it backwards. If no point of it will do, the state asks the owner for rescue.
 */
import { clamp, finiteOr } from "../../../lib/numbers.ts";
import {
  createBodyQueries,
  distance,
  type FeetPoint,
  type MotionSupport,
  RADIUS,
  STANDING,
  type SupportWorld,
} from "./support-world.ts";

/** Belongs to the caller, who keeps it from step to step. */
export interface SupportedMotionState {
  /** Upwards, in metres a second. */
  velocity: number;
  /**
   * False also during a way back, which may lead through the air.
   */
  grounded: boolean;
  /** Set by the owner for an actor in the air; a landing then counts at any height. */
  jumping?: boolean;
  /** What the actor walks on. */
  walkSupport?: MotionSupport;
  /**
   * The last clear point with a support under it; dropped when the room changes or a way back is
   * blocked.
   */
  lastSafe?: FeetPoint;
  /** Where the actor came by, the latest last. */
  trail?: (FeetPoint & { supported: boolean })[];
  /** The way back that the actor is on, the next point first. */
  recovery?: FeetPoint[];
  /**
   * Set when a way back is looked for, even if none is found.
   */
  recoveryReason?: "contact-deadlock" | "enclosed-contact";
  /**
   * Counts ways back that were completed, not those begun.
   */
  recoveries?: number;
  /** There is no way back: the owner must place the actor. */
  needsRescue?: boolean;
  /** Seconds. */
  recoveryRetryIn?: number;
  /**
   * Time left until the room's revision is looked at again.
   */
  supportCheckIn?: number;
  /**
   * Undefined until the first look, which therefore never counts as a change.
   */
  supportRevision?: unknown;
  /**
   * How long a rise or fall has been blocked within 5 mm of `blockedAt`.
   */
  blockedSeconds?: number;
  blockedAt?: FeetPoint;
  /**
   * How long a grounded actor has been asked to move and hardly did.
   */
  stalledSeconds?: number;
  /**
   * A search for a way out, spread over steps: `next` runs from 0 to 7 and picks the direction,
   * counted from `angle`.
   */
  exitProbe?: { origin: FeetPoint; angle: number; next: number };
}

export interface MotionResult {
  landed: boolean;
  /** Above what lies below; 0 on the ground. */
  height: number;
  airborne: boolean;
}

/**
 * Seconds. The rest of a longer frame is dropped, not caught up with.
 */
const LONGEST_STEP = 0.045;
const MAX_SPEED = 6;
const GRAVITY = 10;
/** How much higher a walker may step onto furniture, and how far a drop is followed. */
const WALK_BAND = 0.06;
/**
 * How far above or below the feet a blocked fall may still find its support.
 */
const CONTACT_SKIN = 0.06;
/**
 * A hair more than the 0.3 m searched for supports, so that rounding doesn't refuse a rise of
 * exactly 0.3.
 */
const MAX_RISE = 0.300001;
/**
 * Roughly the last five metres of way: 128 points about 0.04 apart.
 */
const TRAIL = { points: 128, spacing: 0.04 };
const RECOVERY = { candidates: 8, distance: 0.18, speed: 2.5, retrySeconds: 0.5 };
const EXIT_DIRECTIONS = 8;

export const createSupportedMotion = (): SupportedMotionState => ({ velocity: 0, grounded: true });

const pointOf = ({ x, y, z }: FeetPoint): FeetPoint => ({ x, y, z });

/** One step of an actor through its room; see `advanceSupportedMotion`. */
function createStep(position: FeetPoint, motion: SupportedMotionState, world: SupportWorld) {
  const { findSupport, isClear, standingSupport, isWayClear } = createBodyQueries(world);

  // Refuses only furniture more than 0.06 above the building part last walked on. From a floor at
  // 0, a top at 0.05 passes and one at 0.1 doesn't.
  function isInWalkBand(support: MotionSupport): boolean {
    const { walkSupport } = motion;
    return (
      !walkSupport ||
      walkSupport.kind === "furniture" ||
      support.kind !== "furniture" ||
      support.y <= walkSupport.y + WALK_BAND
    );
  }

  function recordContact(): void {
    motion.trail ??= [];
    const newest = motion.trail.at(-1);
    const isNear = newest !== undefined && distance(newest, position) < TRAIL.spacing;
    // A near point is kept unless it lacked support and the actor is grounded now. So a point
    // noted just above the floor gives way to the landing.
    if (isNear && (newest.supported || !motion.grounded)) return;
    if (!isClear(position.x, position.z, position.y)) return;
    const support = standingSupport(position);
    if (isNear) motion.trail.pop();
    // Points in the air are kept too, since a way back has to retrace them.
    motion.trail.push({ ...pointOf(position), supported: support !== null });
    if (motion.trail.length > TRAIL.points) motion.trail.shift();
    if (!support) return;
    motion.lastSafe = pointOf(position);
    motion.walkSupport ??= support;
  }

  /** Turns back along the trail to where the actor last stood, if it still could stand there. */
  function startRecovery(reason: SupportedMotionState["recoveryReason"]): boolean {
    // A failed search isn't repeated for half a second; `checkRevision` lifts the wait.
    if ((motion.recoveryRetryIn ?? 0) > 0) return false;
    motion.recoveryRetryIn = RECOVERY.retrySeconds;
    motion.recoveryReason = reason;
    const trail = motion.trail ?? [];
    let candidates = 0;
    for (let at = trail.length - 1; at >= 0 && candidates < RECOVERY.candidates; at -= 1) {
      const point = trail[at];
      // Points that are too near don't use up one of the eight candidates.
      if (!point.supported || distance(point, position) < RECOVERY.distance) continue;
      candidates += 1;
      // The room may have changed since the point was noted, so it must pass again.
      if (!standingSupport(point) || !isClear(point.x, point.z, point.y)) continue;
      // The way starts at the newest point and ends at the chosen one, so the actor goes back as
      // it came instead of cutting through obstacles.
      motion.recovery = trail.slice(at).reverse();
      motion.needsRescue = false;
      motion.velocity = 0;
      motion.grounded = false;
      motion.blockedSeconds = 0;
      motion.stalledSeconds = 0;
      return true;
    }
    motion.needsRescue = true;
    return false;
  }

  // `way` is `motion.recovery` itself, so points removed here stay removed in the next step. A
  // step of 0.02 s has 0.05 m to spend and may pass several points.
  function travelBack(way: FeetPoint[], seconds: number): void {
    let left = RECOVERY.speed * seconds;
    while (way.length) {
      const [target] = way;
      const length = distance(position, target);
      const share = length > left ? left / length : 1;
      const next = {
        x: position.x + (target.x - position.x) * share,
        y: position.y + (target.y - position.y) * share,
        z: position.z + (target.z - position.z) * share,
      };
      // Something now stands in the way. The trail behind it is useless, so it is dropped and the
      // owner is asked for help.
      if (!isWayClear(position, next)) {
        motion.recovery = undefined;
        motion.trail = undefined;
        motion.lastSafe = undefined;
        motion.needsRescue = true;
        motion.recoveryRetryIn = RECOVERY.retrySeconds;
        return;
      }
      Object.assign(position, next);
      if (share < 1) return;
      left -= length;
      way.shift();
    }
    motion.recovery = undefined;
    // The trail and `walkSupport` must be gone before `recordContact`, which then starts both
    // afresh from this point.
    motion.trail = undefined;
    motion.velocity = 0;
    motion.grounded = true;
    motion.walkSupport = undefined;
    motion.jumping = undefined;
    motion.needsRescue = false;
    motion.recoveries = (motion.recoveries ?? 0) + 1;
    recordContact();
  }

  /** Where a move leads and what then bears the actor, or null if it can't be made. */
  function planMove(x: number, z: number, standing: MotionSupport | null) {
    const { grounded, walkSupport } = motion;
    const { y } = position;
    const isOnBuilding = walkSupport?.kind === "architecture";
    // Measured from the building part, not the feet: on a 0.05 m high rug over a floor at 0 the
    // limit stays 0.06, so low furniture can't serve as stairs to higher furniture.
    const ceiling = isOnBuilding ? Math.min(y, walkSupport.y) + WALK_BAND : y + WALK_BAND;
    const isWalking =
      grounded && world.findWalkSupport && (isOnBuilding || standing?.kind !== "furniture");
    const support = isWalking
      ? world.findWalkSupport!(x, z, y, 0.3, RADIUS, ceiling)
      : findSupport(x, z, y, grounded ? 0.3 : 0);
    if (grounded && support) {
      // Higher furniture can be climbed only by an actor that already stands on furniture.
      const isClimb = support.kind === "furniture" && support.y > y + WALK_BAND;
      if ((isClimb && standing?.kind !== "furniture") || !isInWalkBand(support)) return null;
    }
    // A support up to 0.06 below is followed at once. From 0.25 to a floor at 0 the height stays
    // 0.25, and `advancePart` then starts a fall.
    const isFollowed = grounded && support !== null && support.y >= y - WALK_BAND;
    const height = isFollowed ? support.y : y;
    if (height - y > MAX_RISE || !isClear(x, z, height)) return null;
    return { point: { x, y: height, z }, support };
  }

  function move(dx: number, dz: number, standing: MotionSupport | null): boolean {
    const plan = planMove(position.x + dx, position.z + dz, standing);
    if (!plan) return false;
    Object.assign(position, plan.point);
    const { support } = plan;
    // Furniture never becomes `walkSupport` by walking, so the limit in `planMove` stays tied to
    // the building.
    const isWalked =
      motion.grounded &&
      support?.kind === "architecture" &&
      Math.abs(support.y - position.y) <= STANDING;
    if (isWalked) motion.walkSupport = support;
    return true;
  }

  function land(support: MotionSupport): void {
    const { walkSupport } = motion;
    position.y = support.y;
    motion.velocity = 0;
    motion.grounded = true;
    // After a fall without a jump, a support at the same height or higher doesn't replace the old
    // one, so that falling can't raise the walking limit.
    if (motion.jumping || !walkSupport || support.y < walkSupport.y) motion.walkSupport = support;
    motion.jumping = undefined;
  }

  function forgetBlock(): void {
    motion.blockedSeconds = 0;
    motion.blockedAt = undefined;
  }

  /** Falls or rises for a moment; tells whether the actor landed, or "stuck" if it turned back. */
  function fly(seconds: number): boolean | "stuck" {
    const { x, y, z } = position;
    // Speed changes before height: from rest, 0.01 s gives -0.1 m/s and a drop of 1 mm.
    motion.velocity -= GRAVITY * seconds;
    const next = y + motion.velocity * seconds;
    if (next <= y) {
      const support = findSupport(x, z, y, 0);
      // A support between the old and the new height was crossed in this part; without this test a
      // fast fall would go through it.
      const isPassed = support && support.y >= next - 1e-5 && support.y <= y + 1e-5;
      if (isPassed && isClear(x, z, support.y)) {
        land(support);
        return true;
      }
    }
    if (isClear(x, z, next)) {
      position.y = next;
      forgetBlock();
      return false;
    }
    const isFalling = motion.velocity < 0;
    // The body doesn't fit lower down, but a support close to the feet may still take it, for
    // instance one slightly above them.
    const contact = isFalling ? findSupport(x, z, y, CONTACT_SKIN) : null;
    const isContact =
      contact &&
      (motion.jumping || isInWalkBand(contact)) &&
      Math.abs(contact.y - y) <= CONTACT_SKIN &&
      isClear(x, z, contact.y);
    if (isContact) {
      land(contact);
      forgetBlock();
      return true;
    }
    // The clock starts at 0 with the first block and again wherever the feet have moved more than
    // 5 mm.
    const isSamePlace = motion.blockedAt && distance(motion.blockedAt, position) <= 0.005;
    motion.blockedSeconds = isSamePlace ? (motion.blockedSeconds ?? 0) + seconds : 0;
    motion.blockedAt = pointOf(position);
    const isDeadlock = isFalling && motion.blockedSeconds >= 0.18;
    if (isDeadlock && startRecovery("contact-deadlock")) return "stuck";
    // Halves the gap between the free and the blocked height eight times, which leaves 1/256 of
    // it. If nothing between is clear, the height stays as it was.
    let [clear, blocked] = [y, next];
    for (let halving = 0; halving < 8; halving += 1) {
      const middle = (clear + blocked) / 2;
      if (isClear(x, z, middle)) clear = middle;
      else blocked = middle;
    }
    position.y = clear;
    motion.velocity = 0;
    return false;
  }

  /** Moves and falls for a part of the step. */
  function advancePart(dx: number, dz: number, seconds: number): boolean | "stuck" {
    const standing = motion.grounded ? standingSupport(position) : null;
    if (standing && isClear(position.x, position.z, position.y)) {
      motion.lastSafe = pointOf(position);
    }
    // A move of zero is made as well, since it lets the feet follow a support that shifted a
    // little.
    if (!move(dx, dz, standing) && (dx || dz)) {
      // Slides along whatever blocks one of the two ways.
      if (dx) move(dx, 0, standing);
      // Starts from where the x part led, if that succeeded.
      if (dz) move(0, dz, standing);
    }
    // Whoever has just walked off an edge falls within the same part.
    if (motion.grounded && !standingSupport(position)) motion.grounded = false;
    return motion.grounded ? false : fly(seconds);
  }

  /** Reacts to a room that changed: old supports prove nothing any more. */
  function checkRevision(): void {
    if (!world.getSupportRevision || (motion.supportCheckIn ?? 0) > 0) return;
    motion.supportCheckIn = 0.25;
    const revision = world.getSupportRevision();
    const hasChanged = motion.supportRevision !== undefined && motion.supportRevision !== revision;
    motion.supportRevision = revision;
    if (!hasChanged) return;
    motion.recoveryRetryIn = 0;
    motion.needsRescue = false;
    motion.lastSafe = undefined;
    const newest = motion.trail?.at(-1);
    // Keeps an idle actor from resting on old proof; `recordContact`, which runs next, renews the
    // point if it still holds.
    if (newest) newest.supported = false;
    const isHeld = standingSupport(position) && isClear(position.x, position.z, position.y);
    if (!motion.grounded || isHeld) return;
    motion.grounded = false;
    motion.walkSupport = undefined;
  }

  /** Looks for a way out in one more direction, backwards first, and then turns back. */
  function probeExit(): void {
    const probe = motion.exitProbe;
    if (!probe) return;
    const angle = probe.angle + (probe.next * Math.PI) / 4;
    const [dx, dz] = [Math.cos(angle) * 0.08, Math.sin(angle) * 0.08];
    const plan = planMove(position.x + dx, position.z + dz, standingSupport(position));
    const isOpen = plan !== null && isWayClear(position, plan.point);
    // An open direction ends the search without moving the actor; it only shows that the actor
    // isn't shut in, and the stall clock starts again.
    if (isOpen || distance(probe.origin, position) > 0.02) {
      motion.exitProbe = undefined;
      motion.stalledSeconds = 0;
      return;
    }
    // One direction is tried in each step, so a full round takes eight steps.
    probe.next += 1;
    if (probe.next < EXIT_DIRECTIONS) return;
    motion.exitProbe = undefined;
    motion.stalledSeconds = 0;
    startRecovery("enclosed-contact");
  }

  function watchStall(dx: number, dz: number, moved: number, seconds: number): void {
    // Less than 2 mm in a whole step counts as standing still.
    if ((dx || dz) && motion.grounded && moved < 0.002) {
      motion.stalledSeconds = (motion.stalledSeconds ?? 0) + seconds;
    } else {
      motion.stalledSeconds = 0;
      motion.exitProbe = undefined;
    }
    if (motion.stalledSeconds > 0.6 && !motion.exitProbe) {
      // Points against the wish: a push along +x begins the search towards -x.
      const angle = Math.atan2(-dz, -dx);
      motion.exitProbe = { origin: pointOf(position), angle, next: 0 };
    }
    probeExit();
  }

  function heightAboveGround(): number {
    if (motion.grounded) return 0;
    // With nothing below, the height is 0 as on the ground; `airborne` tells the two apart.
    const below = findSupport(position.x, position.z, position.y, 0);
    return below ? position.y - below.y : 0;
  }

  return { advancePart, checkRevision, heightAboveGround, recordContact, travelBack, watchStall };
}

/**
 * Moves an actor by (dx, dz) for `elapsed` seconds: it slides along obstacles, steps up and down a
 * little, falls where nothing bears it, and turns back to where it stood when it gets stuck.
 */
export function advanceSupportedMotion(
  position: FeetPoint,
  motion: SupportedMotionState,
  dx: number,
  dz: number,
  elapsed: number,
  world: SupportWorld,
): MotionResult {
  const seconds = clamp(finiteOr(elapsed, 0), 0, LONGEST_STEP);
  // A function, because `travelBack` may change `grounded` before the answer is given.
  const rest = () => ({ landed: false, height: 0, airborne: !motion.grounded });
  if (!seconds) return rest();
  const isAsked = Number.isFinite(dx) && Number.isFinite(dz);
  const wanted = isAsked ? Math.hypot(dx, dz) : 0;
  // Shortens the way without turning it: 1 m asked for in 0.045 s gets a share of 0.27.
  const share = wanted ? Math.min(1, (MAX_SPEED * seconds) / wanted) : 0;
  const [moveX, moveZ] = wanted ? [dx * share, dz * share] : [0, 0];
  if (!wanted) {
    motion.stalledSeconds = 0;
    motion.exitProbe = undefined;
  }
  // Both clocks must run before the early returns below, or a resting actor would never look at
  // its room again.
  motion.recoveryRetryIn = Math.max(0, (motion.recoveryRetryIn ?? 0) - seconds);
  motion.supportCheckIn = (motion.supportCheckIn ?? 0) - seconds;

  const step = createStep(position, motion, world);
  step.checkRevision();
  step.recordContact();
  // On the way back the caller's wishes are ignored.
  if (motion.recovery) {
    step.travelBack(motion.recovery, seconds);
    return rest();
  }
  const isAtRest = motion.grounded && !motion.velocity && motion.trail?.at(-1)?.supported;
  const isWaiting = motion.needsRescue && motion.recoveryRetryIn > 0;
  // Spares the queries of an idle actor that stands well or waits for its next search.
  if (!wanted && (isAtRest || isWaiting)) return rest();

  // A part lasts at most 1/120 s and covers at most 0.04 m, so thin obstacles aren't skipped. The
  // longest step at full speed has 0.27 / 0.04 = 6.75, hence 7 parts.
  const parts = Math.max(1, Math.ceil(Math.max(seconds * 120, (wanted * share) / 0.04)));
  const start = pointOf(position);
  let landed = false;
  for (let part = 0; part < parts; part += 1) {
    const result = step.advancePart(moveX / parts, moveZ / parts, seconds / parts);
    // The way back has been chosen and starts with the next call; more parts would only fall
    // again.
    if (result === "stuck") break;
    landed ||= result;
  }
  step.recordContact();
  const moved = distance(start, position);
  // An actor that gets away by itself no longer needs its owner.
  if (moved > 0.005) motion.needsRescue = false;
  step.watchStall(moveX, moveZ, moved, seconds);
  return { landed, height: step.heightAboveGround(), airborne: !motion.grounded };
}

/** The same inside one batch of the world's queries. */
export function stepSupportedMotion(
  ...step: Parameters<typeof advanceSupportedMotion>
): MotionResult {
  // The place of `world` among the parameters of `advanceSupportedMotion`; the two must change
  // together.
  const world = step[5];
  const advance = () => advanceSupportedMotion(...step);
  return world.batchQueries ? world.batchQueries(advance) : advance();
}
