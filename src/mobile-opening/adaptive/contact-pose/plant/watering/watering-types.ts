import type { Object3D } from "three";
import type { WateringCanOptions } from "../../../../body/plant-care/watering/watering-can.ts";
import type { GeometryQueries } from "../../../../geometry/presence-geometry-runtime.ts";
import type { FloorGraph } from "../../../../room-model/floor-graph-port.ts";
import type { ContactAnchor } from "../../anchors.ts";
import type { PosedCharacter, PresenceMotion } from "../../motion-types.ts";

export interface WateringOptions extends Omit<WateringCanOptions, "isCurrent"> {
  character: PosedCharacter;
  motion?: PresenceMotion | null;
  roomRoot: Object3D;
  /** Where can and water hang. */
  scene: Object3D;
  floorGeometry?: GeometryQueries | null;
  /** Its nodes are the places from which a plant may be watered, beside the plant's own approach. */
  navigationGraph?: Pick<FloorGraph, "nodes"> | null;
  signal?: AbortSignal | null;
  enabled?: boolean;
  /** Shows a can whose grip nobody has proved. */
  unsafeGripPreview?: boolean;
}

/** One frame, after the resident has been posed. Seconds. */
export interface WateringUpdate<Token = unknown> {
  dt?: number;
  time: number;
  state?: { id?: string; phase?: string; moving?: boolean; requestToken?: Token | null } | null;
  anchor?: ContactAnchor | null;
  /** Metres. */
  contactDiagnostic?: { handError?: unknown; footError?: unknown } | null;
  active?: boolean;
  reducedMotion?: boolean;
}

/** Metres by which the hand may miss its place while it holds the can. */
export const MAX_HAND_ERROR = 0.065;

export const isAtPlant = ({ state }: WateringUpdate) =>
  state?.id === "plant" && state.phase === "contact" && !state.moving;

export const whyNotAtPlant = ({ active = true, state }: WateringUpdate) =>
  active ? (state?.phase ?? "no-contact") : "hidden";

export function disposeOnAbort({ signal }: WateringOptions, dispose: () => void): void {
  if (signal?.aborted) dispose();
  else signal?.addEventListener("abort", dispose, { once: true });
}
