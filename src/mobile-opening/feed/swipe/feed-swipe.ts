import { clamp } from "../../../lib/numbers.ts";
import { type MotionSample, measureRelease, recordMotion } from "./swipe-motion.ts";

/** 1 is the next room, which comes from below; -1 the previous one. */
export type FeedDirection = 1 | -1;
export type ContactId = string | number;

export type PointerSample = {
  id: ContactId;
  x: number;
  y: number;
  time?: number;
  pointerType?: string;
  /** Where the contact began; only "feed" may become a swipe. */
  surface?: string;
  /** "pan" asks for the scene. */
  mode?: string;
};

export type FeedSwipeState = {
  /** Who owns the contacts that are down. */
  mode: "idle" | "pending" | "swipe" | "scene";
  phase: "idle" | "dragging" | "exiting" | "returning";
  /** Page offset in pixels, positive downwards. */
  offset: number;
  direction: FeedDirection | 0;
  neighborDirection: FeedDirection | 0;
  neighborOffset: number;
  neighborVisible: boolean;
  /** Share of the page's height that it has travelled. */
  progress: number;
};

export type FeedSwipeConfig = {
  /** Height of the page that moves; an exit travels exactly this far. */
  height: number;
  /** Height that thresholds are measured against, whatever the page's own layout. */
  gestureHeight: number;
  /** Lowest visible point of the page in client coordinates. */
  gestureBottom?: number;
  enabled: boolean;
  reducedMotion: boolean;
};

/** Takes the contacts that the feed does not own. */
export type SceneGestures = {
  pointerDown(sample: PointerSample): void;
  pointerMove(sample: PointerSample): boolean | undefined;
  pointerUp(id: ContactId, end: { cancelled: boolean; time: number }): void;
  cancel(): void;
};

export type FeedSwipeOptions = {
  onChange?: (state: FeedSwipeState) => void;
  /** Called when an exit has ended; the swipe is idle again by then. */
  onCommit?: (direction: FeedDirection) => void;
  onTransitionStart?: (direction: FeedDirection) => void;
  /** An exit was interrupted by `cancel`. */
  onTransitionCancel?: () => void;
  /** Whether a room lies in that direction; asked afresh at every use. */
  canStep?: (direction: FeedDirection) => boolean;
  sceneGestures?: SceneGestures;
};

const SLOP_PX = 10;
/** A pull counts as vertical when it is this much steeper than wide. */
const VERTICAL_RATIO = 1.35;
const COMMIT_SHARE = 1 / 6;
const MIN_TRAVEL_PX = 28;
const MAX_BOTTOM_TRAVEL_PX = 64;
const FLICK_SHARE = 0.06;
const FLICK_SPEED = 0.6;
const MAX_REVERSAL_PX = 8;
const MAX_RESISTED_PX = 48;
const EXIT_S = 0.18;
const RETURN_S = 0.28;
const REDUCED_S = 0.06;

type Contact = PointerSample & MotionSample;
type Animation = { from: number; to: number; elapsed: number; duration: number };

function readSample(value: PointerSample | ContactId | null | undefined): Contact | null {
  if (typeof value !== "object" || value === null) return null;
  const { id, x, y, time } = value;
  const identified = typeof id === "string" || Number.isFinite(id);
  if (!identified || !Number.isFinite(x) || !Number.isFinite(y)) return null;
  return {
    ...value,
    x: clamp(x, -1e6, 1e6),
    y: clamp(y, -1e6, 1e6),
    time: Number.isFinite(time) ? time! : 0,
  };
}

const belongsToFeed = (contact: Contact) =>
  contact.surface === "feed" && contact.pointerType === "touch" && contact.mode !== "pan";

/**
 * The state machine of the vertical room feed. It touches no element and starts no timer: its owner
 * feeds it pointer samples, paints the states that it publishes and drives `tick` every frame.
 */
export function createFeedSwipe({
  onChange,
  onCommit,
  onTransitionStart,
  onTransitionCancel,
  canStep = () => true,
  sceneGestures: scene,
}: FeedSwipeOptions = {}) {
  const config: FeedSwipeConfig = {
    height: 844,
    gestureHeight: 844,
    enabled: true,
    reducedMotion: false,
  };
  const contacts = new Map<ContactId, Contact>();
  let mode: FeedSwipeState["mode"] = "idle";
  let phase: FeedSwipeState["phase"] = "idle";
  let offset = 0;
  let direction: FeedDirection | 0 = 0;
  let origin: Contact | null = null;
  let motion: MotionSample[] = [];
  let animation: Animation | null = null;

  const snapshot = (): FeedSwipeState => ({
    mode,
    phase,
    offset,
    direction,
    neighborDirection: direction,
    neighborOffset: offset + direction * config.height,
    neighborVisible: direction !== 0 && phase !== "idle" && canStep(direction),
    progress: clamp(Math.abs(offset) / config.height, 0, 1),
  });
  const notify = () => onChange?.(snapshot());
  const busy = () => phase === "exiting" || phase === "returning";

  function resize(height: number): void {
    const scale = height / config.height;
    config.height = height;
    offset *= scale;
    if (animation)
      animation = { ...animation, from: animation.from * scale, to: animation.to * scale };
  }

  function configure(next: Partial<FeedSwipeConfig>): FeedSwipeState {
    const { height = 0, gestureHeight = 0, gestureBottom, enabled, reducedMotion } = next;
    if (Number.isFinite(height) && height > 0) resize(clamp(height, 1, 1e5));
    if (Number.isFinite(gestureHeight) && gestureHeight > 0)
      config.gestureHeight = clamp(gestureHeight, 1, 1e5);
    if (Number.isFinite(gestureBottom)) config.gestureBottom = gestureBottom;
    if (typeof enabled === "boolean") config.enabled = enabled;
    if (typeof reducedMotion === "boolean") config.reducedMotion = reducedMotion;
    return snapshot();
  }

  function animate(to: number, next: "exiting" | "returning"): void {
    phase = next;
    if (next === "exiting" && direction !== 0) onTransitionStart?.(direction);
    const duration = next === "exiting" ? EXIT_S : RETURN_S;
    animation = {
      from: offset,
      to,
      elapsed: 0,
      duration: config.reducedMotion ? REDUCED_S : duration,
    };
    notify();
  }

  const animateBack = () => animate(0, "returning");
  const animateOut = () => animate(-direction * config.height, "exiting");

  /** Gives all contacts to the scene where they stand now: earlier travel is no part of a pinch. */
  function handOver(): void {
    mode = "scene";
    scene?.cancel();
    for (const contact of contacts.values()) scene?.pointerDown(contact);
  }

  function pointerDown(sample: PointerSample): boolean {
    const contact = readSample(sample);
    if (!contact || contacts.has(contact.id)) return false;
    if (contacts.size === 0 && animation) return false;
    contacts.set(contact.id, contact);
    if (contacts.size > 1) {
      if (phase === "dragging") animateBack();
      if (mode === "scene") scene?.pointerDown(contact);
      else handOver();
    } else if (config.enabled && belongsToFeed(contact)) {
      mode = "pending";
      origin = contact;
      motion = [contact];
    } else {
      mode = "scene";
      scene?.pointerDown(contact);
    }
    return true;
  }

  function pointerMove(sample: PointerSample): boolean {
    const contact = readSample(sample);
    if (!contact || !contacts.has(contact.id)) return false;
    contacts.set(contact.id, contact);
    if (mode === "scene") return scene?.pointerMove(contact) ?? true;
    if (!origin) return false;
    if (mode === "pending") {
      const dx = contact.x - origin.x;
      const dy = contact.y - origin.y;
      if (Math.hypot(dx, dy) < SLOP_PX) return true;
      if (Math.abs(dy) <= VERTICAL_RATIO * Math.abs(dx)) {
        mode = "scene";
        scene?.pointerDown(origin);
        return scene?.pointerMove(contact) ?? true;
      }
      mode = "swipe";
      phase = "dragging";
    }
    drag(contact, contact.y - origin.y);
    return true;
  }

  function drag(contact: Contact, dy: number): void {
    recordMotion(motion, contact);
    const follow = 0.88 + 0.08 * Math.min(1, Math.abs(dy) / (0.3 * config.gestureHeight));
    offset = clamp(dy * follow, -config.height, config.height);
    direction = offset < 0 ? 1 : offset > 0 ? -1 : 0;
    if (direction !== 0 && !canStep(direction))
      offset = Math.sign(offset) * Math.min(MAX_RESISTED_PX, 0.25 * Math.abs(offset));
    notify();
  }

  /** A downward pull may start near the bottom edge, where a sixth of the frame has no room. */
  function commitDistance(start: Contact): number {
    const distance = config.gestureHeight * COMMIT_SHARE;
    if (direction !== -1 || config.gestureBottom === undefined) return distance;
    const reach = Math.max(0, config.gestureBottom - start.y);
    return Math.min(distance, clamp(reach * 0.5, MIN_TRAVEL_PX, MAX_BOTTOM_TRAVEL_PX));
  }

  function commits(start: Contact, last: Contact, time: number): boolean {
    const travel = Math.abs(last.y - start.y);
    if (travel >= commitDistance(start)) return true;
    const { recent, velocity, reversal } = measureRelease(motion, last, time, offset < 0);
    return (
      recent &&
      travel >= Math.max(MIN_TRAVEL_PX, FLICK_SHARE * config.gestureHeight) &&
      reversal <= MAX_REVERSAL_PX &&
      Math.abs(velocity) >= FLICK_SPEED &&
      Math.sign(velocity) === Math.sign(offset)
    );
  }

  function pointerUp(end: PointerSample | ContactId, cancelled = false): boolean {
    const id = typeof end === "object" ? end?.id : end;
    const held = contacts.get(id);
    if (!held) return false;
    const sample = readSample(end);
    if (sample && !cancelled && (sample.x !== held.x || sample.y !== held.y)) pointerMove(sample);
    const last = contacts.get(id) ?? held;
    const sent = typeof end === "object" ? end.time : undefined;
    const time = Number.isFinite(sent) ? sent! : last.time;
    contacts.delete(id);
    if (mode === "scene") scene?.pointerUp(id, { cancelled, time });
    else if (mode === "swipe" && origin) {
      const leaves =
        !cancelled && direction !== 0 && canStep(direction) && commits(origin, last, time);
      if (leaves) animateOut();
      else animateBack();
    }
    if (contacts.size === 0) {
      mode = "idle";
      origin = null;
    }
    return true;
  }

  function step(next: FeedDirection): boolean {
    const free = config.enabled && !animation && contacts.size === 0;
    if (!free || (next !== 1 && next !== -1) || !canStep(next)) return false;
    direction = next;
    animateOut();
    return true;
  }

  function finishAnimation(): void {
    const committed = phase === "exiting" ? direction : 0;
    animation = null;
    phase = "idle";
    offset = 0;
    direction = 0;
    if (committed !== 0) onCommit?.(committed);
    notify();
  }

  /** Advances the animation by `seconds`; true while one is running afterwards. */
  function tick(seconds: number): boolean {
    if (!animation) return false;
    if (phase === "exiting" && direction !== 0 && !canStep(direction)) animateBack();
    if (!Number.isFinite(seconds) || seconds <= 0) return true;
    const { from, to, duration } = animation;
    animation.elapsed += seconds;
    const fraction = clamp(animation.elapsed / duration, 0, 1);
    const eased = phase === "exiting" ? fraction ** 2 : 1 - (1 - fraction) ** 3;
    offset = from + (to - from) * eased;
    if (fraction < 1) notify();
    else finishAnimation();
    return animation !== null;
  }

  function cancel(): FeedSwipeState {
    if (phase === "exiting") onTransitionCancel?.();
    contacts.clear();
    scene?.cancel();
    mode = "idle";
    phase = "idle";
    offset = 0;
    direction = 0;
    origin = null;
    animation = null;
    motion = [];
    notify();
    return snapshot();
  }

  return {
    configure,
    pointerDown,
    pointerMove,
    pointerUp,
    step,
    /** A model that arrives late never moves a page. */
    ready: () => false,
    tick,
    cancel,
    snapshot,
    busy,
  };
}
