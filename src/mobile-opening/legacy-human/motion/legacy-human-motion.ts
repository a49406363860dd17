import type { Character } from "../../../lib/game/character/character.ts";
import { createLegacyPlantCarePose } from "../../body/plant-care/legacy-plant-care-pose.ts";
import { pinAuthoredScales } from "../../body/scale-pins.ts";
import { calibrateWalkSpeed } from "../../body/walk-calibration.ts";
import {
  createLegacyPlantWatering,
  type PlantWateringOptions,
} from "../watering/legacy-plant-watering.ts";
import { measureBody } from "./body-measures.ts";
import { findEyelids } from "./eyelids.ts";
import { animateFrame, approachPlant } from "./motion-frame.ts";
import {
  checkpoint,
  preparePlacement,
  settle,
  showBase,
  targetPosition,
} from "./motion-placement.ts";
import type { MotionState } from "./motion-state.ts";
import type { LegacyHumanMotion, MotionDiagnostics } from "./motion-types.ts";
import { createPoseLayers } from "./pose-layers.ts";
import { createSeatFitting } from "./seat-fitting.ts";
import { createStepOver } from "./stepping.ts";

export type { LegacyHumanMotion };

export interface LegacyHumanMotionOptions {
  movementPolicy?: "walk" | "placement";
  /** Without it plants are tended with an empty hand. */
  plantWatering?: PlantWateringOptions | null;
}

/** Longer than the actor's fade from walking to standing; seconds. */
const STANDING_SECONDS = 0.2;

function createState(character: Character, options: LegacyHumanMotionOptions): MotionState {
  const { movementPolicy = "walk", plantWatering } = options;
  const body = measureBody(character);
  return {
    character,
    body: { ...body, character, reach: (side, target) => character.reach(side, target) },
    restoreScales: pinAuthoredScales(character).restore,
    shutEyes: findEyelids(character),
    walkSpeed: movementPolicy === "placement" ? 0 : calibrateWalkSpeed(character),
    layers: createPoseLayers(character),
    stepping: createStepOver(character, body),
    seats: createSeatFitting(character, body),
    plantCare: createLegacyPlantCarePose(character),
    watering: plantWatering ? createLegacyPlantWatering(character, plantWatering) : null,
    contact: { lastSeat: null, seated: 0, seatPlacement: null, bedPlacement: null },
    bedSupport: null,
    presented: null,
    settling: null,
  };
}

function diagnosticsOf(state: MotionState): MotionDiagnostics {
  const { body, contact, plantCare, watering } = state;
  return {
    get plantWatering() {
      return watering?.diagnostic ?? null;
    },
    get plantCare() {
      return plantCare.diagnostic;
    },
    get bedPlacement() {
      return contact.bedPlacement;
    },
    get seatPlacement() {
      return contact.seatPlacement;
    },
    hipHeight: body.hipHeight,
    seatClearance: body.seatClearance,
    calibratedWalkSpeed: state.walkSpeed,
    legs: Object.fromEntries(
      body.legs.map(({ side, upper, lower, ankle }) => [side, { upper, lower, ankle }]),
    ),
  };
}

/** Measures the neutral skeleton, so make it before the character is animated for the first time. */
export function createLegacyHumanMotion(
  character: Character,
  options: LegacyHumanMotionOptions = {},
): LegacyHumanMotion {
  const state = createState(character, options);
  const { watering, plantCare } = state;
  return {
    animate: (frame) => animateFrame(state, frame),
    withFurniturePresentation(anchor, run) {
      const outer = state.presented;
      state.presented = anchor;
      try {
        return run();
      } finally {
        state.presented = outer;
      }
    },
    advanceFurnitureTransition(frame) {
      approachPlant(state, frame);
      watering?.stow(frame.time);
      state.stepping.forget();
    },
    prepareTransferStanding: () => showBase(state, "idle", STANDING_SECONDS),
    prepareTransferRest: () => showBase(state, "lie", 0),
    cancelPlantWatering: (reason) => watering?.inactive(reason),
    bindPlantWateringRequest(request, token) {
      if (request) watering?.bindRequest(request, token);
    },
    dispose: () => watering?.dispose(),
    targetPosition: (anchor, id) => targetPosition(state, anchor, id),
    targetOrientation: (anchor, id) => (id === "plant" ? plantCare.orientation(anchor) : null),
    preparePlacement: (anchor, id) => preparePlacement(state, anchor, id),
    settle: (request) => settle(state, request),
    checkpoint: () => checkpoint(state),
    bindSeatGeometry(geometry) {
      if (state.seats.bind(geometry ?? null)) state.contact.seatPlacement = null;
    },
    get soundFrame() {
      const { mode, phase } = state.layers.state;
      const walk = character.locomotion.Walk;
      return { mode, phase, stepCycle: walk ? walk.time / walk.getClip().duration : phase };
    },
    diagnostics: diagnosticsOf(state),
  };
}
