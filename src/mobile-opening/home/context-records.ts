/**
 * What the home tells those who work on its room without owning it. Every call gives a fresh record:
 * a reader notes `root`, `camera`, `loadGeneration`, `roomRevision` and `identityEpoch` before it
 * waits, and drops its work when a later record differs.
 */
import type { Box3, Object3D, PerspectiveCamera, Scene, WebGLRenderer } from "three";
import type { RoomEntry } from "../feed/plaza-rooms.ts";
import type { SceneResult } from "../feed/scene-records.ts";
import type { FurnitureIdentityFields } from "../furniture/furniture-context-bridge.ts";
import type { ResidentContext } from "../presence/room-presence-group.ts";
import type { BakedRoomManifest, TextureBindings } from "../room-files/room-manifest.ts";
import type { LightingBlendState, LightingSample } from "../scene/lighting.ts";

/** The attached room, as every context names it. */
interface ShownRoom {
  root: Object3D | undefined;
  bounds: Box3 | undefined;
  /** The room that the visitor chose; during a load not the attached one. */
  room: RoomEntry | undefined;
  /** The room whose model is attached. */
  roomId: string | undefined;
  metadata: BakedRoomManifest | undefined;
  bindings: TextureBindings | undefined;
  result: SceneResult | undefined;
  loadGeneration: number | undefined;
  roomRevision: string | undefined;
  /** The chosen room is attached and shown. */
  ready: boolean;
  /** The ambient mode is active or about to be. */
  ambient: boolean;
}

/** For the resident, the pets and their light. */
export interface PresenceContext extends ShownRoom {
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
  renderCovered(): boolean;
  /** Draws one frame at once; throws while the canvas has no size. */
  renderFrame(): void;
  furnitureBusy: boolean;
  /** Nothing about the actors may start or change now. */
  blocked: boolean;
}

/** For the furniture controller, its social port and its identity bridge. */
export interface FurnitureContext extends ShownRoom, Partial<FurnitureIdentityFields> {
  renderer: WebGLRenderer | undefined;
  /** The room root, or the resident's copy of it that carries moved furniture. */
  geometryRoot: Object3D | undefined;
  movedInstances: readonly number[];
  environment: string | undefined;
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
}
