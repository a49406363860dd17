/** One watering, from the walk to the plant until the can is level again. Times in seconds. */
import type { Mesh, Object3D } from "three";
import { attributeVersion } from "../../../lib/attribute-version.ts";
import type { Jet, StreamTrace } from "../../body/plant-care/watering/stream-trace.ts";
import { smooth } from "../../body/pose-curves.ts";
import { isShownUnder } from "../../geometry/room-meshes.ts";
import type { ActionAnchor, ActionRequest, RequestToken } from "../action-request.ts";

export type WateringStage = "prepare" | "pour" | "retract" | "unavailable";

export interface WateringOwner {
  readonly request: ActionRequest;
  readonly anchor: ActionAnchor;
  /** Whether the plant is still shown as it was at the start. */
  readonly isPlantUnchanged: (roomRoot: Object3D) => boolean;
  token: RequestToken | null;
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

const HOLD = 0.8;
const TIP = 0.65;
const ENOUGH_WATER = 1.6;
const GIVE_UP = 7;
const TIP_BACK = 0.8;
/** The longest step of a frame, and the longest gap between two. */
const FRAME = { step: 0.25, gap: 0.3 };
/** Under reduced motion only two frames come in a second. */
const SLOW_FRAME = { step: 0.6, gap: 0.6 };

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

export function beginWatering(request: ActionRequest, anchor: ActionAnchor): WateringOwner {
  const pins = anchor.nodes.map(pinMesh);
  return {
    request,
    anchor,
    isPlantUnchanged: (roomRoot) => pins.every((holds) => holds(roomRoot)),
    token: null,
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
export function giveUp(owner: WateringOwner, reason: string): void {
  if (owner.completed) return;
  owner.stage = "unavailable";
  owner.reason = reason;
}

export function followClock(owner: WateringOwner, dt: number, time: number, isSlow: boolean): void {
  const { step, gap } = isSlow ? SLOW_FRAME : FRAME;
  const passed = time - (owner.lastTime ?? time);
  owner.lastTime = time;
  const isContinuous = dt >= 0 && dt <= step && passed >= 0 && passed <= gap;
  if (!isContinuous) giveUp(owner, "watering-time-discontinuity");
}

/** One frame at the plant with the can in hand. */
export function advanceStage(owner: WateringOwner, dt: number): void {
  owner.elapsed += dt;
  if (owner.stage === "retract") owner.retract += dt;
  else if (owner.stage === "prepare" && owner.elapsed >= HOLD) owner.stage = "pour";
  else if (owner.stage === "pour" && owner.poured >= ENOUGH_WATER) owner.stage = "retract";
  else if (owner.stage === "pour" && owner.elapsed > GIVE_UP) {
    owner.stage = "retract";
    owner.reason = "water-contact-not-qualified";
  }
}

export const hasRetracted = ({ stage, retract }: WateringOwner) =>
  stage === "retract" && retract >= TIP_BACK;

/** How far the can is tipped, from 0 to 1. */
export function pourAmount({ stage, elapsed, retract, lastPour }: WateringOwner): number {
  if (stage === "pour") return smooth((elapsed - HOLD) / TIP);
  if (stage === "retract") return 1 - smooth(retract / TIP_BACK);
  return stage === "prepare" ? 0 : lastPour;
}
