/** One watering, from the walk to the plant until the can is level again. Times in seconds. */
import type { Mesh, Object3D } from "three";
import { attributeVersion } from "../../../../lib/attribute-version.ts";
import { isShownUnder } from "../../../geometry/room-meshes.ts";
import { smooth } from "../../pose-curves.ts";
import type { PlantCareSurface } from "../care-surface.ts";
import { flowOf, type GripFrame, jetOf } from "./grip-frame.ts";
import { impactOf, type Jet, type StreamTrace, type TraceScope } from "./stream-trace.ts";
import { LEAST_FLOW, type WaterStream } from "./water-stream.ts";

export type WateringStage = "prepare" | "pour" | "retract" | "unavailable";

export interface PourProgress {
  /** Whether the plant is still shown as it was at the start. */
  readonly isPlantUnchanged: (roomRoot: Object3D) => boolean;
  stage: WateringStage;
  /** Of full contact, of water on the plant, of tipping back, and of the running stream. */
  elapsed: number;
  poured: number;
  retract: number;
  streamAge: number;
  /** Since the can was first shown. */
  inHand: number;
  completed: boolean;
  reason: string | null;
  lastTime: number | null;
  lastPour: number;
  exitPour: number | null;
  lastTrace: { jet: Jet; revision: number; trace: StreamTrace } | null;
  traceQueries: number;
  cachedFrames: number;
}

export interface PourTarget {
  surface: PlantCareSurface;
  scope: TraceScope;
  revision: number;
}

/** The can as it is held in one frame. */
export interface PouringFrame extends GripFrame {
  plan: PourTarget;
  pour: number;
  isContact: boolean;
  dt: number;
  time: number;
}

export const DRY = { qualified: false, streamVisible: false, impact: null };
/** The can has its full size after these seconds, and from this weight of the pose. */
export const CAN_APPEARS = 0.3;

const HOLD = 0.8;
const TIP = 0.65;
const ENOUGH_WATER = 1.6;
const GIVE_UP = 7;
const TIP_BACK = 0.8;
/** The longest step of a frame, and the longest gap between two. */
const FRAME = { step: 0.25, gap: 0.3 };
/** Under reduced motion two frames come in a second. A late one counts 0.6 s, and on the clock a trace more. */
const SLOW_FRAME = { step: 0.6, gap: 0.65 };

function pinMesh(node: Mesh): (roomRoot: Object3D) => boolean {
  node.updateWorldMatrix(true, false);
  const { geometry } = node;
  const { position } = geometry.attributes;
  const version = attributeVersion(position);
  const world = node.matrixWorld.clone();
  return (roomRoot) => {
    node.updateWorldMatrix(true, false);
    return (
      isShownUnder(node, roomRoot) &&
      node.geometry === geometry &&
      geometry.attributes.position === position &&
      attributeVersion(position) === version &&
      node.matrixWorld.equals(world)
    );
  };
}

export function beginPour(nodes: readonly Mesh[]): PourProgress {
  const pins = nodes.map(pinMesh);
  return {
    isPlantUnchanged: (roomRoot) => pins.every((holds) => holds(roomRoot)),
    stage: "prepare",
    elapsed: 0,
    poured: 0,
    retract: 0,
    streamAge: 0,
    inHand: 0,
    completed: false,
    reason: null,
    lastTime: null,
    lastPour: 0,
    exitPour: null,
    lastTrace: null,
    traceQueries: 0,
    cachedFrames: 0,
  };
}

/** What was completed stays so. */
export function giveUp(progress: PourProgress, reason: string): void {
  if (progress.completed) return;
  progress.stage = "unavailable";
  progress.reason = reason;
}

export function followClock(
  progress: PourProgress,
  dt: number,
  time: number,
  isSlow: boolean,
): void {
  const { step, gap } = isSlow ? SLOW_FRAME : FRAME;
  const passed = time - (progress.lastTime ?? time);
  progress.lastTime = time;
  const isContinuous = dt >= 0 && dt <= step && passed >= 0 && passed <= gap;
  if (!isContinuous) giveUp(progress, "watering-time-discontinuity");
}

/** One frame at the plant with the can in hand. */
export function advanceStage(progress: PourProgress, dt: number): void {
  progress.elapsed += dt;
  if (progress.stage === "retract") progress.retract += dt;
  else if (progress.stage === "prepare" && progress.elapsed >= HOLD) progress.stage = "pour";
  else if (progress.stage === "pour" && progress.poured >= ENOUGH_WATER) progress.stage = "retract";
  else if (progress.stage === "pour" && progress.elapsed > GIVE_UP) {
    progress.stage = "retract";
    progress.reason = "water-contact-not-qualified";
  }
}

export const hasRetracted = ({ stage, retract }: PourProgress) =>
  stage === "retract" && retract >= TIP_BACK;

/** How far the can is tipped, from 0 to 1. */
export function pourAmount({ stage, elapsed, retract, lastPour }: PourProgress): number {
  if (stage === "pour") return smooth((elapsed - HOLD) / TIP);
  if (stage === "retract") return 1 - smooth(retract / TIP_BACK);
  return stage === "prepare" ? 0 : lastPour;
}

/** A still can is traced once. */
function traceFor(progress: PourProgress, { scope, revision }: PourTarget, jet: Jet) {
  const last = progress.lastTrace;
  const isSame =
    last?.revision === revision &&
    last.jet.origin.distanceTo(jet.origin) < 1e-4 &&
    last.jet.velocity.distanceTo(jet.velocity) < 1e-4;
  if (isSame) {
    progress.cachedFrames += 1;
    return last.trace;
  }
  progress.traceQueries += 1;
  progress.lastTrace = { jet, revision, trace: scope.trace(jet) };
  return progress.lastTrace.trace;
}

/** Draws the water, and counts the time for which it reaches the plant. */
export function pourWater(
  stream: WaterStream,
  progress: PourProgress,
  held: PouringFrame,
  isPosed: boolean,
) {
  const flow = flowOf(held.pour);
  const isFlowing = held.isContact && flow > LEAST_FLOW;
  progress.streamAge = isFlowing ? progress.streamAge + held.dt : 0;
  if (!isFlowing) return DRY;
  const trace = traceFor(progress, held.plan, jetOf(held));
  const length = progress.streamAge >= trace.time ? 1 : progress.streamAge / trace.time;
  stream.update(trace.points, flow, held.time, length);
  const impact = impactOf(trace, held.plan.surface);
  const qualified = isPosed && length === 1 && impact !== null;
  if (qualified && progress.stage === "pour") progress.poured += held.dt;
  return { qualified, streamVisible: true, impact };
}
