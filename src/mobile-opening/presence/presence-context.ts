import type { Box3, Object3D, PerspectiveCamera, Scene, WebGLRenderer } from "three";
import type { RoomEntry } from "../feed/plaza-rooms.ts";
import type { ShownRoom } from "../feed/shown-room.ts";
import type { RoomCutaway } from "../room-files/room-manifest.ts";
import type { LightingBlendState, LightingSample } from "../scene/light/lighting.ts";
import type { ResidentContext } from "./presence-operations.ts";

/** For the resident, the pets and their light. */
export interface PresenceContext extends ShownRoom {
  /** The ambient mode's tour is shown. Its cards are no reason to live another day than that of the hour. */
  ambient: boolean;
  scene: Scene | undefined;
  renderer: WebGLRenderer | undefined;
  camera: PerspectiveCamera | undefined;
  lighting: LightingBlendState | undefined;
  lightingState: string | undefined;
  lightingSample: Pick<LightingSample, "from" | "to" | "mix"> | undefined;
  presencePreparing: boolean;
  presenceBlocked: boolean;
  /** Asks for a new covered preparation; false when the home refuses. */
  requestPresencePreparation(): boolean;
  /** The room is still hidden or covered for the running preparation. */
  renderCovered?(): boolean;
  /** Draws one frame at once; throws while the canvas has no size. */
  renderFrame?(): void;
  /** No frame is drawn while a change of light is on its way to the GPU. Never fails. */
  whenDrawable?(): Promise<unknown> | undefined;
  /** On a thin line the seats and the pets come after the resident, not beside it. */
  comesAlone?: boolean;
  whenResidentStands?(signal: AbortSignal): Promise<void>;
  furnitureBusy: boolean;
  /** Nothing about the actors may start or change now. */
  blocked: boolean;
}

/** For the companion focus and the ambient mode. */
export interface CompanionFocusContext {
  root: Object3D | undefined;
  geometryRoot: Object3D | undefined;
  bounds: Box3 | undefined;
  camera: PerspectiveCamera | undefined;
  room: RoomEntry | undefined;
  resident: ResidentContext | undefined;
  canPrepare: boolean;
  loadGeneration: number | undefined;
  roomRevision: string | undefined;
  identityEpoch: number | undefined;
  ready: boolean;
  /** Which walls are left out of the picture, seen from where. */
  cutaway?: RoomCutaway;
}
