/** Shows the can in a fixed cycle at whatever hand the pose offers. Only for looking at a grip. */
import { type Matrix4, type Mesh, type Object3D, Raycaster, type Vector3 } from "three";
import { updateWorld } from "../../../../../lib/game/character/rig-space.ts";
import type { Triple } from "../../../../../lib/numbers.ts";
import {
  measurePlantCareSurface,
  type PlantCareSurface,
} from "../../../../body/plant-care/care-surface.ts";
import { jetOf } from "../../../../body/plant-care/watering/grip-frame.ts";
import {
  impactOf,
  type Jet,
  openTraceScope,
  type TraceScope,
} from "../../../../body/plant-care/watering/stream-trace.ts";
import { LEAST_FLOW } from "../../../../body/plant-care/watering/water-stream.ts";
import {
  createWateringCan,
  type WateringCan,
} from "../../../../body/plant-care/watering/watering-can.ts";
import { smooth } from "../../../../body/pose-curves.ts";
import { worldPoint } from "../../../../body/two-bone.ts";
import { isShownUnder } from "../../../../geometry/room-meshes.ts";
import type { ContactAnchor } from "../../anchors.ts";
import { type PlantSway, respond, swayAbovePot } from "./foliage.ts";
import { canTowards } from "./watering-station.ts";
import {
  disposeOnAbort,
  isAtPlant,
  MAX_HAND_ERROR,
  type WateringOptions,
  type WateringUpdate,
  whyNotAtPlant,
} from "./watering-types.ts";

/**
 * What show last found. clear keeps the measured fields and resets status, reason, flow and the
 * visibility flags, so palm or hit may stem from an earlier frame.
 */
interface PreviewDiagnostic
  extends Partial<Record<"palm" | "spout" | "direction" | "hit", Triple>>,
    Partial<Record<"propVisible" | "streamVisible" | "hitFoliage" | "hitSoil", boolean>>,
    Partial<Record<"tilt" | "flow" | "hitTime" | "plantDisplacement" | "plantVertices", number>> {
  status: "disabled" | "idle" | "disposed" | "unavailable" | "holding" | "flowing" | "watering";
  reason: string | null;
  handError?: unknown;
  footError?: unknown;
  targetKey?: string;
  hitFace?: number | null;
  hitMesh?: string;
}

/**
 * Measured once for a plant and kept from frame to frame until the key changes or a node is no
 * longer in its place.
 */
interface InspectedPlant {
  key: string;
  nodes: Mesh[];
  surface: PlantCareSurface;
  scope: TraceScope;
  sway: PlantSway;
  isInPlace(): boolean;
}

interface Preview {
  readonly options: WateringOptions;
  readonly can: WateringCan;
  isDisposed: boolean;
  loading: Promise<void> | null;
  plant: InspectedPlant | null;
  lastTime: number | null;
  /**
   * Seconds the stream has been running; it decides how far along its path the water has come.
   */
  streamAge: number;
  response: number;
  diagnostic: PreviewDiagnostic;
}

const UNQUALIFIED = "prop-grip-clearance-unqualified";

/** From 0 to 1; it repeats every seven seconds of the animation clock. */
function pourAt(time: number): number {
  // With the clock at 9 the cycle is at 2. The tilt rises from 0.7 to 1.85, holds until 4.05, is
  // back at 0 by 5.25 and rests until 7.
  const cycle = time % 7;
  return smooth((cycle - 0.7) / 1.15) * (1 - smooth((cycle - 4.05) / 1.2));
}

function stopWater(preview: Preview): void {
  preview.can.stream?.clear();
  preview.plant?.sway.clear();
  preview.streamAge = preview.response = 0;
}

function clear(preview: Preview, reason: string): void {
  preview.can.hide();
  stopWater(preview);
  const resting = preview.options.enabled ? "idle" : "disabled";
  // Disposal outranks the enabled option, so dispose must set its flag before it calls this.
  const status = preview.isDisposed ? "disposed" : resting;
  const hidden = { flow: 0, propVisible: false, streamVisible: false };
  preview.diagnostic = { ...preview.diagnostic, status, reason, ...hidden };
}

function releasePlant(preview: Preview): void {
  preview.plant?.sway.dispose();
  preview.plant = null;
}

/**
 * Keeps the node's matrix relative to the room, and its geometry object. Moving the whole room
 * therefore changes nothing, while a new geometry, a node no longer shown under the room or a
 * shift beyond 1e-6 ends the hold.
 */
function pinInRoom(roomRoot: Object3D, node: Mesh): () => boolean {
  const inRoom = (): Matrix4 => roomRoot.matrixWorld.clone().invert().multiply(node.matrixWorld);
  const [geometry, { elements }] = [node.geometry, inRoom()];
  return () =>
    isShownUnder(node, roomRoot) &&
    node.geometry === geometry &&
    inRoom().elements.every((value, at) => Math.abs(value - elements[at]) <= 1e-6);
}

function inspectPlant({ options, can }: Preview, anchor: ContactAnchor): InspectedPlant | null {
  const { roomRoot, character } = options;
  // Surface and pins are taken from world matrices, so these are brought up to date first.
  roomRoot.updateWorldMatrix(true, true);
  const surface = measurePlantCareSurface(anchor);
  if (!surface) return null;
  const pins = anchor.nodes.map((node) => pinInRoom(roomRoot, node));
  return {
    key: String(anchor.key),
    nodes: [...anchor.nodes],
    surface,
    scope: openTraceScope(roomRoot, anchor, surface.point, [character.root, can.mount]),
    sway: swayAbovePot(roomRoot, anchor),
    isInPlace: () => pins.every((holds) => holds()),
  };
}

/** Why this frame shows nothing, as far as clock and body tell. */
function frameFault(preview: Preview, frame: WateringUpdate): string | null {
  const { enabled, character, unsafeGripPreview } = preview.options;
  const { dt = 0, time, active = true, contactDiagnostic } = frame;
  const passed = time - (preview.lastTime ?? time);
  // Stored before the checks, so a gap is measured from the last frame seen, even a refused one.
  // After a jump from 3.3 back to 1, a frame at 3.5 is refused too, as 2.5 have passed.
  preview.lastTime = time;
  if (!enabled) return "opt-in-required";
  const isTimed = Number.isFinite(time) && dt >= 0 && dt <= 0.25;
  if (!active || !isAtPlant(frame) || !isTimed) return whyNotAtPlant(frame);
  if (passed < 0 || passed > 0.3) return "time-discontinuity";
  // A missing error is not finite and counts as too large, so a frame without a diagnostic shows
  // no can.
  const within = (error: unknown, most: number) => Number.isFinite(error) && Number(error) <= most;
  // At a height of 1.8 the feet may be off by 0.027; below about 1.33 the limit stays at 0.02.
  const stands = within(contactDiagnostic?.footError, Math.max(0.02, 0.015 * character.height));
  if (!stands || !within(contactDiagnostic?.handError, MAX_HAND_ERROR)) return "body-contact-error";
  // Comes last, so this reason means that clock and body passed; update turns it into the status
  // unavailable.
  return unsafeGripPreview === true ? null : UNQUALIFIED;
}

function plantOf(preview: Preview, anchor?: ContactAnchor | null): InspectedPlant | string {
  // Without a plant the keys differ, so a plant whose soil couldn't be measured is tried again in
  // the next frame.
  if (preview.plant?.key !== String(anchor?.key)) {
    clear(preview, "target-changed");
    releasePlant(preview);
    preview.plant = anchor ? inspectPlant(preview, anchor) : null;
  }
  const { plant } = preview;
  if (!plant) return "plant-soil-unmeasured";
  // The sway has to be undone before isInPlace compares geometries, or the plant's own swaying
  // would count as a replacement.
  plant.sway.clear();
  preview.options.roomRoot.updateWorldMatrix(true, true);
  if (plant.isInPlace()) return plant;
  releasePlant(preview);
  return "plant-replaced-or-moved";
}

function faceAt({ nodes }: InspectedPlant, from: Vector3, hit: Vector3) {
  // Follows the last stretch of the path and tests the plant's nodes alone; if none is met, both
  // fields are undefined.
  const [face] = new Raycaster(from, hit.clone().sub(from).normalize()).intersectObjects(nodes);
  return { hitFace: face?.faceIndex, hitMesh: face?.object.name };
}

function runWater(
  preview: Preview,
  plant: InspectedPlant,
  jet: Jet,
  flow: number,
  frame: WateringUpdate,
) {
  const { dt = 0, time } = frame;
  const trace = plant.scope.trace(jet);
  if (trace.hit !== "plant") {
    stopWater(preview);
    return { reason: "water-misses-plant" };
  }
  preview.streamAge += dt;
  // If the water needs 0.4 s to land, frames of 0.1 s show a quarter, a half and three quarters of
  // the path; from the fourth on it lands and the status may become watering.
  const length = Math.min(1, preview.streamAge / trace.time);
  preview.can.stream?.update(trace.points, flow, time, length);
  const [from, hit] = trace.points.slice(-2);
  const face = faceAt(plant, from, hit);
  const hitFoliage =
    preview.options.roomRoot.worldToLocal(hit.clone()).y > plant.sway.snapshot().baseY;
  const hitSoil = impactOf(trace, plant.surface) === "soil";
  const isVerified = hitFoliage || hitSoil;
  const lands = isVerified && length >= 1;
  // Leaves stir only once water has arrived on foliage or soil; until then the response sinks
  // towards 0.
  preview.response = respond(preview.response, lands ? flow : 0, dt);
  // Comes after trace and faceAt, which need the plant at rest.
  plant.sway.update(time, preview.response);
  const { displacement: plantDisplacement, vertices: plantVertices } = plant.sway.snapshot();
  return {
    status: lands ? ("watering" as const) : ("flowing" as const),
    reason: isVerified ? null : "water-hit-unverified-surface",
    ...{ flow, streamVisible: true, hit: hit.toArray(), ...face, hitTime: trace.time },
    ...{ hitFoliage, hitSoil, plantDisplacement, plantVertices },
  };
}

/** Answers why nothing is shown, or null. */
function show(preview: Preview, frame: WateringUpdate): string | null {
  const { can, options } = preview;
  // A fault is a string and skips plantOf, so the inspected plant outlasts a bad frame.
  const plant = frameFault(preview, frame) ?? plantOf(preview, frame.anchor);
  if (typeof plant === "string") return plant;
  const { RightHand: hand, RightHandMiddle1: knuckle } = options.character.bones;
  if (!hand || !knuckle) return "palm-landmarks-missing";
  preview.loading = can.prepare(options.scene);
  if (can.error) return "prop-load-failed";
  if (!can.stream) return preview.loading ? "prop-loading" : "prop-unavailable";

  // The palm is read from bone positions, which must match this frame's pose.
  updateWorld(options.character.root);
  const palm = worldPoint(hand).lerp(worldPoint(knuckle), 0.6);
  const tilt = 0.98 * pourAt(frame.time);
  const held = canTowards(palm, plant.surface.point, tilt);
  can.show(held, 1);
  const jet = jetOf(held);
  const direction = jet.velocity.clone().normalize();
  // Water starts when the jet points down a little: at a y of -0.145 the input to smooth is 0.5,
  // and from -0.275 on the flow is full.
  const flow = smooth((-direction.y - 0.015) / 0.26);
  const pours = flow > LEAST_FLOW && !frame.reducedMotion;
  if (!pours) stopWater(preview);
  const { handError, footError } = frame.contactDiagnostic ?? {};
  // What runWater returns is spread last and overrides holding, the null reason and the zero flow.
  // If the water misses, only the reason changes.
  preview.diagnostic = {
    status: "holding",
    ...{ reason: null, handError, footError, propVisible: true, streamVisible: false },
    ...{ palm: palm.toArray(), spout: jet.origin.toArray(), direction: direction.toArray() },
    ...{ tilt, flow: 0, targetKey: plant.key },
    ...(pours && runWater(preview, plant, jet, flow, frame)),
  };
  return null;
}

/**
 * An enabled preview reports one fixed status until it is disposed, so the actual state has to be
 * read from previewState.
 */
function snapshotOf({ diagnostic, isDisposed, options }: Preview) {
  const unsafeGripPreview = options.unsafeGripPreview === true;
  const isPreview = options.enabled && unsafeGripPreview && !isDisposed;
  return {
    ...diagnostic,
    qualification: "unqualified",
    unsafeGripPreview,
    previewState: diagnostic.status,
    status: isPreview ? "unqualified-preview" : diagnostic.status,
    qualificationReason: UNQUALIFIED,
  };
}

export type PreviewWatering = ReturnType<typeof createPreviewWatering>;

export function createPreviewWatering(options: WateringOptions) {
  const preview: Preview = {
    options,
    can: createWateringCan("presence-watering-can", options),
    ...{ isDisposed: false, loading: null, plant: null, lastTime: null, streamAge: 0, response: 0 },
    diagnostic: options.enabled
      ? { status: "idle", reason: null }
      : { status: "disabled", reason: "opt-in-required" },
  };

  function dispose(): void {
    preview.isDisposed = true;
    clear(preview, "disposed");
    releasePlant(preview);
    preview.can.dispose();
  }

  disposeOnAbort(options, dispose);
  return {
    update(frame: WateringUpdate) {
      const fault = preview.isDisposed ? null : show(preview, frame);
      if (fault) clear(preview, fault);
      if (fault === UNQUALIFIED) preview.diagnostic.status = "unavailable";
      return snapshotOf(preview);
    },
    clear: (reason = "inactive") => clear(preview, reason),
    dispose,
    get settled() {
      return preview.loading ?? Promise.resolve();
    },
    snapshot: () => snapshotOf(preview),
  };
}
