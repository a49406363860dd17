/**
 * Tells the planner and the pose where a plant is watered from, and puts can and water at the hand
 * that was posed. Where no can gets to the soil, the resident tends a leaf with its bare hand.
 */
import { flowOf } from "../../../../body/plant-care/watering/grip-frame.ts";
import { measurePalm, type Palm, palmPoint } from "../../../../body/plant-care/watering/palm.ts";
import {
  advanceStage,
  beginPour,
  CAN_APPEARS,
  DRY,
  followClock,
  giveUp,
  hasRetracted,
  type PourProgress,
  pourAmount,
  pourWater,
  type WateringStage,
} from "../../../../body/plant-care/watering/pour-progress.ts";
import {
  createWateringCan,
  type WateringCan,
} from "../../../../body/plant-care/watering/watering-can.ts";
import { smooth } from "../../../../body/pose-curves.ts";
import type { ContactAnchor } from "../../anchors.ts";
import { type PlantSway, respond, swayAbovePot, whileDrawn } from "./foliage.ts";
import { canTowards, createStationFinder, pouringTilt } from "./watering-station.ts";
import {
  disposeOnAbort,
  isAtPlant,
  MAX_HAND_ERROR,
  type WateringOptions,
  type WateringUpdate,
  whyNotAtPlant,
} from "./watering-types.ts";

/** How the last watering stands. It outlasts the contact, for whoever asked for it. */
export interface WateringFact<Token> {
  /**
   * A stage while the visit runs, then completed or failed once it has retracted; clear sets
   * cancelled where nothing had failed.
   */
  phase: WateringStage | "completed" | "cancelled" | "failed";
  reason: string | null;
  targetKey: string;
  requestToken: Token | null;
  completed: boolean;
  /** Of water on the plant. */
  contactSeconds: number;
  /** Whether it lands there in this frame. */
  qualified: boolean;
  streamVisible: boolean;
  impact: "soil" | "leaves" | null;
}

interface Visit<Token> extends PourProgress {
  /**
   * Compared by identity: another anchor object or another token starts a new visit.
   */
  readonly plant: ContactAnchor;
  readonly token: Token | null;
  readonly sway: PlantSway;
  /** Of the leaves, from 0 to 1. */
  response: number;
}

interface Watering<Token> {
  readonly options: WateringOptions;
  readonly can: WateringCan;
  readonly palm: Palm | null;
  readonly stationOf: ReturnType<typeof createStationFinder>;
  visit: Visit<Token> | null;
  fact: WateringFact<Token> | null;
  /**
   * The values disabled and disposed are final for update and clear, which return without changing
   * them.
   */
  status: "disabled" | "disposed" | "idle" | "holding" | "flowing" | "watering" | "touching";
  reason: string | null;
  /** Metres by which a leaf was moved when the scene was last drawn. */
  displacement: number;
}

/** The share of the full sway that a hand on a leaf causes. */
const TOUCH_SWAY = 0.4;

/**
 * Writes the fact anew from the visit. Without the last argument the water fields are reset to
 * DRY, so a frame that pours nothing can't keep claiming water.
 */
function report<Token>(
  watering: Watering<Token>,
  visit: Visit<Token>,
  water: Pick<WateringFact<Token>, keyof typeof DRY> = DRY,
): void {
  const { completed, reason, poured: contactSeconds, token: requestToken } = visit;
  const ending = completed ? "completed" : "failed";
  const phase = hasRetracted(visit) ? ending : visit.stage;
  const targetKey = String(visit.plant.key);
  watering.fact = { phase, reason, targetKey, requestToken, completed, contactSeconds, ...water };
}

function clear<Token>(watering: Watering<Token>, reason: string): void {
  const { visit, fact, status } = watering;
  watering.can.hide();
  if (status === "disabled" || status === "disposed") return;
  visit?.sway.dispose();
  // Two seconds into a pour, clear with paused gives cancelled and paused. A fact that already had
  // a reason becomes failed and keeps it, and a completed one isn't touched. After the visit is
  // gone, a further clear changes no fact.
  if (visit && fact && !fact.completed) {
    const phase = fact.reason ? "failed" : "cancelled";
    watering.fact = { ...fact, ...DRY, phase, reason: fact.reason ?? reason };
  }
  Object.assign(watering, { visit: null, status: "idle", reason, displacement: 0 });
}

/** An interrupted watering starts anew; one that was complete stays so. */
function visitOf<Token>(watering: Watering<Token>, plant: ContactAnchor, token: Token | null) {
  const { visit, fact, options } = watering;
  if (visit?.plant === plant && visit.token === token) return visit;
  clear(watering, "target-changed");
  const sway = swayAbovePot(options.roomRoot, plant);
  // The fact was read before clear, which doesn't alter a completed one. Token and key must both
  // match, so a new request for the same plant waters it again.
  const isDone = fact?.completed && fact.requestToken === token && fact.targetKey === plant.key;
  // Infinity puts the retraction past its end at once, so no second pour begins and the phase
  // reads completed.
  const done = { stage: "retract", retract: Infinity, completed: true } as const;
  const progress = {
    ...beginPour(plant.nodes),
    ...(isDone && { ...done, poured: fact.contactSeconds }),
  };
  return (watering.visit = { ...progress, plant, token, sway, response: 0 });
}

/** Answers how much the water moves the leaves, or why the can isn't in the hand. */
function holdCan<Token>(watering: Watering<Token>, visit: Visit<Token>, dt: number, time: number) {
  const { can, palm, options } = watering;
  const station = watering.stationOf(visit.plant);
  const hand = options.character.bones.RightHand;
  // These checks come before advanceStage, so no pouring time passes while the can loads or the
  // hand is elsewhere.
  if (!station || !palm || !hand) return "watering-station-unavailable";
  if (!can.stream) return can.error ? "prop-load-failed" : "prop-loading";
  // The pose may have changed since the last draw, so the hand's world matrix is renewed together
  // with its parents.
  hand.updateWorldMatrix(true, false);
  const grip = palmPoint(hand, palm);
  if (grip.distanceTo(station.grip) > MAX_HAND_ERROR) return "body-contact-error";

  advanceStage(visit, dt);
  visit.inHand += dt;
  const pour = (visit.lastPour = pourAmount(visit));
  // The tilt grows with the pour: at 0.5 the can is tipped by half of what the spot needs.
  const held = canTowards(grip, station.aim.spot, pour * pouringTilt(grip, station.aim));
  can.show(held, smooth(visit.inHand / CAN_APPEARS));
  const frame = { ...held, plan: station, pour, isContact: true, dt, time };
  const water = pourWater(can.stream, visit, frame, true);
  // Set before report, so the frame in which the can is back already tells of completion. A visit
  // given up for a reason stays incomplete even when it has retracted.
  if (hasRetracted(visit)) visit.completed = visit.reason === null;
  report(watering, visit, water);
  const running = water.qualified ? "watering" : "flowing";
  watering.status = water.streamVisible ? running : "holding";
  return water.qualified ? flowOf(pour) : 0;
}

function update<Token>(watering: Watering<Token>, frame: WateringUpdate<Token>): void {
  const { dt = 0, time, anchor, state, active = true, reducedMotion = false } = frame;
  if (watering.status === "disabled" || watering.status === "disposed") return;
  if (!active || !anchor || !isAtPlant(frame)) {
    clear(watering, whyNotAtPlant(frame));
    return;
  }
  // Can and leaves go back to rest first; a frame that ends in a reason thus shows no can, and the
  // checks below meet the plant's own geometry.
  watering.can.hide();
  watering.visit?.sway.clear();
  const visit = visitOf(watering, anchor.environmentSource ?? anchor, state?.requestToken ?? null);
  followClock(visit, dt, time, reducedMotion);
  if (!visit.isPlantUnchanged(watering.options.roomRoot)) giveUp(visit, "plant-replaced-or-moved");
  if (anchor.plantContact) giveUp(visit, "plant-touched-without-water");
  // Gives a dry fact for the paths that don't reach the report in holdCan.
  report(watering, visit);

  let outcome: number | string;
  if (anchor.plantContact) [watering.status, outcome] = ["touching", TOUCH_SWAY];
  else if (visit.stage === "unavailable") outcome = visit.reason ?? "watering-unavailable";
  else outcome = holdCan(watering, visit, dt, time);
  watering.reason = typeof outcome === "string" ? outcome : null;
  if (watering.reason) watering.status = "idle";
  // Loading may still succeed, so the visit waits for it; another reason ends the visit, and the
  // fact tells of it from the next frame on.
  if (watering.reason && watering.reason !== "prop-loading") giveUp(visit, watering.reason);
  const wanted = typeof outcome === "number" && !reducedMotion ? outcome : 0;
  // Only a number is stored here; the leaves themselves move in showSway, when the scene is drawn.
  visit.response = respond(visit.response, wanted, dt);
}

/**
 * Lets a planner ask for a station before there is a visit. The vectors are clones, so a caller
 * may change them without altering the station. Without a station the approach is undefined and
 * the reach null.
 */
function installHints({ options: { character }, stationOf }: Watering<unknown>): () => void {
  character.wateringApproach = (plant: ContactAnchor) => stationOf(plant)?.aim.station.clone();
  character.wateringToolReach = (plant: ContactAnchor) => {
    const station = stationOf(plant);
    if (!station) return null;
    const floor = station.aim.station.y;
    return { floor, target: station.wrist.clone(), floorAnchor: { floorY: floor } };
  };
  return () => {
    delete character.wateringApproach;
    delete character.wateringToolReach;
  };
}

function showSway(watering: Watering<unknown>): void {
  const { visit } = watering;
  if (!visit) return;
  // The response nears 0 but doesn't reach it by itself, so from 0.001 down the leaves are put at
  // rest.
  visit.sway.update(visit.lastTime ?? 0, visit.response > 0.001 ? visit.response : 0);
  watering.displacement = visit.sway.snapshot().displacement;
}

export type QualifiedWatering<Token> = ReturnType<typeof createQualifiedPresenceWatering<Token>>;

export function createQualifiedPresenceWatering<Token>(options: WateringOptions) {
  const { character, scene, enabled = false } = options;
  const can = createWateringCan("presence-watering-can", options);
  // Without a palm no station is found: both hints come back empty and holdCan refuses.
  const palm = measurePalm(character);
  const watering: Watering<Token> = {
    ...{ options, can, palm, visit: null, fact: null, displacement: 0 },
    stationOf: palm ? createStationFinder(options, palm, can.mount) : () => null,
    status: enabled ? "idle" : "disabled",
    reason: enabled ? null : "opt-in-required",
  };
  const restore = () => watering.visit?.sway.clear();
  const releases = enabled
    ? [installHints(watering), whileDrawn(scene, { show: () => showSway(watering), hide: restore })]
    : [];

  function dispose(): void {
    // Must come before the status is set, since clear returns early on disposed and would leave
    // the sway and an unfinished fact as they were.
    clear(watering, "disposed");
    watering.status = "disposed";
    // splice empties the list, so a second call releases nothing twice.
    for (const release of releases.splice(0)) release();
    can.dispose();
  }

  const snapshot = () => ({
    qualification: "qualified",
    status: watering.status,
    reason: watering.reason,
    propVisible: can.mount.visible,
    plantDisplacement: watering.displacement,
    fact: watering.fact,
  });

  disposeOnAbort(options, dispose);
  return {
    /** Loads the can; a failure is told by the frames that would hold it. */
    async prepare(): Promise<void> {
      if (enabled) await can.prepare(scene);
    },
    /** Gives the plant its own geometry back. */
    restore,
    update(frame: WateringUpdate<Token>) {
      update(watering, frame);
      return snapshot();
    },
    clear: (reason = "inactive") => clear(watering, reason),
    dispose,
    snapshot,
  };
}
