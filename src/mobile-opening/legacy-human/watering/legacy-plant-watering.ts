/** Tells the care pose where to hold the can, then shows can and water at the hand that was posed. */
import type { Object3D } from "three";
import type { Character } from "../../../lib/game/character/character.ts";
import type {
  PlantCareDiagnostic,
  PlantCarePlan,
  WateringToolTarget,
} from "../../body/plant-care/legacy-plant-care-pose.ts";
import { type GripFrame, gripFrame } from "../../body/plant-care/watering/grip-frame.ts";
import { measurePalm, type Palm, palmPoint } from "../../body/plant-care/watering/palm.ts";
import {
  advanceStage,
  beginPour,
  CAN_APPEARS,
  DRY,
  followClock,
  giveUp,
  hasRetracted,
  type PouringFrame,
  type PourProgress,
  pourAmount,
  pourWater,
} from "../../body/plant-care/watering/pour-progress.ts";
import {
  createWateringCan,
  type WateringCan,
  type WateringCanOptions,
} from "../../body/plant-care/watering/watering-can.ts";
import { smooth } from "../../body/pose-curves.ts";
import {
  type ActionAnchor,
  type ActionRequest,
  keyOf,
  type PlantWateringFact,
  type RequestToken,
} from "../../room-model/action-request.ts";
import { createWateringPlanner, type WateringPlan } from "./watering-plan.ts";

/**
 * The can's own options, passed on unchanged to createWateringCan, plus the two objects that
 * equipment needs. Without a roomRoot there is no preview and no pouring.
 */
export interface PlantWateringOptions extends WateringCanOptions {
  roomRoot?: Object3D | null;
  /** Where can and water hang; the actor's parent by default. */
  scene?: Object3D | null;
}

/**
 * One frame of the care pose. Omitted fields count as a settled contact frame: `hold` takes the
 * phase as "contact" and the weight as 1, with dt and time as 0. `exitProgress` matters only while
 * the phase is "exit".
 */
export interface WateringFrame {
  request?: ActionRequest | null;
  anchor?: ActionAnchor | null;
  phase?: "approach" | "enter" | "exit" | "contact";
  weight?: number;
  dt?: number;
  time?: number;
  reducedMotion?: boolean;
  plan?: PlantCarePlan;
  exitProgress?: number;
}

export type WateringPreview =
  { status: "ready"; toolTarget: WateringToolTarget } | { status: "unavailable"; reason: string };

/**
 * A frame runs as `before`, then the pose, then `after`: the first tells the pose where the hand
 * goes, the second draws the can at the hand that resulted. `inactive` ends a watering, and `stow`
 * may fade the can out first.
 */
export interface LegacyPlantWatering {
  /** Starts the can's one load, and answers it while it runs. */
  prepare(): Promise<void> | null;
  /** The hold of the settled pose, before any pouring. */
  preview(anchor: ActionAnchor | null, plan: PlantCarePlan): WateringPreview;
  before(frame: WateringFrame): WateringToolTarget | null;
  after(diagnostic: PlantCareDiagnostic | null): void;
  /** While a transfer takes the body away from the plant: lets the can dwindle in the hand. */
  stow(time: number): void;
  inactive(reason: string): void;
  bindRequest(request: ActionRequest, token: RequestToken): void;
  dispose(): void;
  readonly diagnostic: PlantWateringFact | null;
}

/** What `before` leaves for `after`. */
interface HeldFrame extends PouringFrame {
  weight: number;
}

/**
 * A watering belongs to one request and one anchor. Both are compared by identity in ownerFor, so
 * an equal copy of either starts a new watering.
 */
interface WateringOwner extends PourProgress {
  readonly request: ActionRequest;
  readonly anchor: ActionAnchor;
  token: RequestToken | null;
}

interface Watering {
  readonly character: Character;
  readonly options: PlantWateringOptions;
  readonly palm: Palm | null;
  readonly can: WateringCan;
  readonly selectPlan: ReturnType<typeof createWateringPlanner>;
  /**
   * Weak keys let a token go together with its request. A token may be bound before or after its
   * owner begins, as ownerFor looks it up at each frame.
   */
  readonly tokens: WeakMap<ActionRequest, RequestToken>;
  owner: WateringOwner | null;
  /** The owner was ended; it is kept for its way out of the pose. */
  hasEnded: boolean;
  held: HeldFrame | null;
  /** The last frame that showed the can in full. */
  lastInHand: HeldFrame | null;
  /**
   * Set by `stow` while some of the can is still showing; it lets the next `inactive` leave the
   * can visible once.
   */
  isStowing: boolean;
  fact: PlantWateringFact | null;
}

const RETIRED = "watering-owner-retired";
/** The share of the bow that is kept while the can is level. */
const LEVEL_STOOP = 0.08;

const baseFact = (reason: string | null): PlantWateringFact => ({
  phase: "unavailable",
  reason,
  completed: false,
  contactSeconds: 0,
  ...DRY,
});

/**
 * Looked up at each call, so an actor that is attached to a parent later has a host from then on.
 */
const hostOf = ({ options, character }: Watering) => options.scene ?? character.root.parent;

/** All that a watering can't do without, or the reason why it is missing. */
function equipment(watering: Watering) {
  // Callers tell the two results apart by type: a string is the reason for a refusal, an object is
  // the complete kit. The palm is measured once at creation, so a missing one refuses for good.
  const { palm, options } = watering;
  const host = hostOf(watering);
  if (!palm) return "original-palm-unmeasured";
  if (!options.roomRoot || !host) return "watering-host-unavailable";
  return { palm, host, roomRoot: options.roomRoot };
}

function factOf(
  { can, palm }: Watering,
  owner: WateringOwner,
  phase: PlantWateringFact["phase"],
): PlantWateringFact {
  // The can's error outranks the owner's reason, and "loading" is reported only when neither
  // exists and there is no stream yet. The phase is the caller's choice, since the owner's stage
  // knows nothing of approach or exit.
  return {
    ...baseFact(can.error ?? owner.reason ?? (can.stream ? null : "watering-prop-loading")),
    phase,
    requestToken: owner.token,
    targetKey: keyOf(owner.anchor),
    contactSeconds: owner.poured,
    completed: owner.completed,
    traceQueries: owner.traceQueries,
    cachedTraceFrames: owner.cachedFrames,
    palmSource: palm?.source,
    palmSamples: palm?.samples,
  };
}

/**
 * The stoop grows with the pour from 0.08 to 1: a half-tipped can gives 0.08 + 0.92 × 0.5 = 0.54.
 */
const toolTarget = (
  frame: GripFrame,
  palm: Palm,
  pour: number,
  weight = 1,
): WateringToolTarget => ({
  target: frame.grip,
  palmOffset: palm.offset,
  quaternion: frame.rotation,
  weight,
  stoop: LEVEL_STOOP + (1 - LEVEL_STOOP) * pour,
  tool: true,
});

/**
 * Touches neither the owner nor the fact, so it can be asked at any time. The planner keeps its
 * choice for each anchor, so `before` aims at the same spot as long as that plan still holds.
 */
function preview(
  watering: Watering,
  anchor: ActionAnchor | null,
  plan: PlantCarePlan,
): WateringPreview {
  const kit = watering.can.isCurrent() ? equipment(watering) : RETIRED;
  if (typeof kit === "string") return { status: "unavailable", reason: kit };
  if (!anchor || plan.status !== "ready") {
    return { status: "unavailable", reason: plan.reason ?? "plant-care-plan-unavailable" };
  }
  const { aim } = watering.selectPlan(kit.roomRoot, anchor, plan);
  return { status: "ready", toolTarget: toolTarget(gripFrame(aim, 0), kit.palm, 0) };
}

/** An ended watering starts anew, unless it was complete or is only being left. */
function ownerFor(
  watering: Watering,
  request: ActionRequest,
  anchor: ActionAnchor,
  isExit: boolean,
) {
  // A completed owner goes on even after its end, so the same request doesn't water the same plant
  // twice. An owner that ended incomplete goes on only for an exit; otherwise its progress is
  // dropped.
  const { owner: last, hasEnded } = watering;
  const goesOn =
    last?.request === request && last.anchor === anchor && (!hasEnded || isExit || last.completed);
  const owner = goesOn ? last : { ...beginPour(anchor.nodes), request, anchor, token: null };
  // No frames came while the watering was ended, so the clock restarts here. Otherwise that pause
  // would count as a gap between two frames.
  if (hasEnded) owner.lastTime = null;
  owner.token = watering.tokens.get(request) ?? owner.token;
  watering.hasEnded = false;
  watering.owner = owner;
  return owner;
}

/** Moves the owner on by one frame of the pose. */
function hold(
  { can }: Watering,
  owner: WateringOwner,
  plan: WateringPlan,
  frame: WateringFrame,
): HeldFrame {
  const { phase = "contact", weight = 1, dt = 0, time = 0, exitProgress = 0 } = frame;
  // Progress counts only with the pose practically at full weight and the stream there. While the
  // can still loads, the stage stands still.
  const isContact = phase === "contact" && weight >= 0.999 && can.stream !== null;
  if (isContact) advanceStage(owner, dt);
  if (phase === "exit") {
    // The tilt at the first exit frame is kept, because lastPour is overwritten below at each
    // frame. Scaling lastPour itself would shrink it again and again. From a tilt of 0.6, a
    // smoothed progress of 0.5 gives 0.3.
    owner.exitPour ??= owner.lastPour;
    owner.lastPour = owner.exitPour * (1 - smooth(exitProgress));
  } else owner.lastPour = pourAmount(owner);
  const pour = owner.lastPour;
  return { ...gripFrame(plan.aim, pour), plan, pour, weight, isContact, dt, time };
}

/**
 * Leaves lastInHand alone, since `stow` still needs that frame after the can was hidden.
 */
function putAway(watering: Watering): void {
  watering.can.hide();
  watering.isStowing = false;
  watering.held = null;
}

function before(watering: Watering, frame: WateringFrame): WateringToolTarget | null {
  const { request, anchor, plan, phase, dt = 0, time = 0, reducedMotion = false } = frame;
  const refuse = (fact: PlantWateringFact) => {
    watering.fact = fact;
    return null;
  };
  // Every frame starts with the can hidden and nothing held, so each refusal below leaves it that
  // way; only `after` brings it back.
  putAway(watering);
  if (!watering.can.isCurrent()) return refuse(baseFact(RETIRED));
  if (!request || !anchor) return refuse(baseFact("awaiting-plant"));
  // The owner is settled before the equipment is checked, so that even a refusal for missing
  // equipment can name its token.
  const owner = ownerFor(watering, request, anchor, phase === "exit");
  const kit = equipment(watering);
  if (typeof kit === "string") {
    return refuse({ ...baseFact(kit), requestToken: owner.token, targetKey: keyOf(anchor) });
  }
  watering.can.prepare(kit.host);
  if (watering.can.error) giveUp(owner, watering.can.error);
  // The clock and the plant are followed in each phase, the approach included, so a change on the
  // way there already ends the watering.
  followClock(owner, dt, time, reducedMotion);
  if (!owner.isPlantUnchanged(kit.roomRoot)) giveUp(owner, "watering-target-changed");

  // A function, because the stage may still move in `hold`; the fact must be taken after that.
  const fact = () =>
    factOf(watering, owner, phase === "exit" || phase === "approach" ? phase : owner.stage);
  if (!plan?.surface || phase === "approach" || owner.stage === "unavailable")
    return refuse(fact());
  // A plan that has a surface but isn't ready ends the watering, whereas a missing surface above
  // only refuses this one frame.
  if (plan.status !== "ready") {
    giveUp(owner, plan.reason);
    return refuse({ ...factOf(watering, owner, "unavailable"), traceReason: plan.traceReason });
  }
  const held = hold(watering, owner, watering.selectPlan(kit.roomRoot, anchor, plan), frame);
  watering.held = held;
  watering.fact = fact();
  return toolTarget(held, kit.palm, held.pour, held.weight);
}

function after(watering: Watering, diagnostic: PlantCareDiagnostic | null): void {
  const { held, owner, fact, palm, can } = watering;
  const hand = watering.character.bones.RightHand;
  // A held frame is used once. A second `after` without a new `before` shows nothing.
  watering.held = null;
  if (!held || !owner || !fact || !palm || !hand || !can.stream) return;
  // The planned grip gives way to where the posed palm really is, so can and water stay with the
  // hand even if the pose fell short of its target.
  const inHand = { ...held, grip: palmPoint(hand, palm) };
  owner.inHand += held.dt;
  // The smaller of pose weight and time in hand sets the size, so the can neither pops up at full
  // weight nor outruns a pose that is still blending in.
  const size = smooth(Math.min(held.weight, owner.inHand) / CAN_APPEARS);
  can.show(inHand, size);
  // Only a can at full size is remembered. One that was still growing has nothing for `stow` to
  // fade.
  watering.lastInHand = size === 1 ? inHand : null;
  const water = pourWater(can.stream, owner, inHand, diagnostic?.status === "posed");
  const isOver = held.isContact && hasRetracted(owner);
  // Tipping back ends both kinds of watering; a reason noted on the way makes it failed instead of
  // completed.
  if (isOver) owner.completed = owner.reason === null;
  const ending = owner.completed ? "completed" : "failed";
  watering.fact = { ...factOf(watering, owner, isOver ? ending : fact.phase), ...water };
}

function stow(watering: Watering, time: number): void {
  const { lastInHand, palm, can } = watering;
  const hand = watering.character.bones.RightHand;
  if (!lastInHand || !palm || !hand) return;
  // The time must come from the same clock as the frames. Halfway through CAN_APPEARS the value to
  // be smoothed is 0.5.
  const size = smooth(1 - (time - lastInHand.time) / CAN_APPEARS);
  // This resets isStowing, so it has to come before the flag is set below.
  putAway(watering);
  can.show({ ...lastInHand, grip: palmPoint(hand, palm) }, size);
  watering.isStowing = size > 0;
  if (!watering.isStowing) watering.lastInHand = null;
}

function inactive(watering: Watering, reason: string): void {
  const { owner } = watering;
  // The end that a transfer's frame reports leaves that frame's can; any further one takes it.
  if (watering.isStowing) watering.isStowing = false;
  else putAway(watering);
  // Only the first end is recorded; later calls keep its reason.
  if (!owner || watering.hasEnded) return;
  watering.hasEnded = true;
  // Chosen before the reason is filled in below, or every cancelled watering would look failed.
  const ending = owner.reason ? "failed" : "cancelled";
  if (!owner.completed) owner.reason ??= reason;
  const fact = factOf(watering, owner, owner.completed ? "completed" : ending);
  watering.fact = { ...fact, reason: owner.reason };
}

export function createLegacyPlantWatering(
  character: Character,
  options: PlantWateringOptions,
): LegacyPlantWatering {
  // Created before the planner, which gets the can's mount and the actor as objects to leave out.
  const can = createWateringCan("legacy-watering-can", options);
  const watering: Watering = {
    character,
    options,
    can,
    palm: measurePalm(character),
    selectPlan: createWateringPlanner(character.height, [character.root, can.mount]),
    tokens: new WeakMap(),
    owner: null,
    hasEnded: false,
    held: null,
    lastInHand: null,
    isStowing: false,
    fact: null,
  };
  return {
    prepare() {
      const host = hostOf(watering);
      return host && can.prepare(host);
    },
    preview: (anchor, plan) => preview(watering, anchor, plan),
    before: (frame) => before(watering, frame),
    after: (diagnostic) => after(watering, diagnostic),
    stow: (time) => stow(watering, time),
    inactive: (reason) => inactive(watering, reason),
    bindRequest(request, token) {
      watering.tokens.set(request, token);
    },
    dispose() {
      // Ends the watering first, so the last fact still tells why.
      inactive(watering, RETIRED);
      can.dispose();
    },
    get diagnostic() {
      return watering.fact;
    },
  };
}
