// Not built yet: the furniture of the shown room: its dots, its object views and its commands.
import type { PerspectiveCamera } from "three";
import type { MusicTrack } from "../feed/plaza-rooms.ts";
import type { FocusFurniture, FurnitureTransition } from "../presence/companion-focus-handoff.ts";
import type { PresenceMenuAction } from "../presence/menu/menu-records.ts";
import type { ResidentContext } from "../presence/presence-operations.ts";
import type {
  BoardScope,
  FurnitureContext,
  InteractionScope,
  LocalAlbumIdentity,
} from "./furniture-context.ts";
import type { FurnitureSocialPort } from "./furniture-social-port.ts";
import type { SceneTransitionCovers } from "./scene-transition-covers.ts";

/** A camera pose: positions in world space, `fov` vertical in degrees. */
export interface CameraShot {
  camera: [number, number, number];
  target: [number, number, number];
  fov: number;
}

export interface RoomInteractionsHooks {
  viewport: HTMLElement;
  canvas: HTMLCanvasElement;
  camera: PerspectiveCamera;
  transitionCovers: SceneTransitionCovers;
  /** An object view keeps the view that the visitor has taken over by hand. */
  plazaCameraControls: boolean;
  /** Actor actions prepare their contact camera asynchronously. */
  asyncContactFocus: boolean;
  getContext(): FurnitureContext;
  socialPort: FurnitureSocialPort;
  /** Whether, and for which visit, a signed-out visitor may import photos. */
  getGuestAlbumScope(): string | undefined;
  getViewerScope(): string | undefined;
  getRuntimeEnvironment(): string | undefined;
  getSoundTracks(): MusicTrack[];
  onSoundOwnership(active: boolean): void;
  getBoardScope(action: { id: string }): BoardScope | undefined;
  getLocalAlbumScope(): string | undefined;
  getLocalAlbumIdentity(): LocalAlbumIdentity | undefined;
  getInteractionScope(): InteractionScope;
  getResident(): ResidentContext | undefined;
  onActorTap(event: PointerEvent): boolean;
  commandFurniture(command: "relax" | "sleep" | "plant", anchorKey: string): boolean;
  releaseFurniture(): void;
  draw(): void;
  toast(text: string, error?: unknown): void;
  storage: Storage | undefined;
  translate(source: string, values?: Record<string, string | number>): string;
  /** Where the camera returns to when an object view closes. */
  getHomeShot(): CameraShot;
  onOwnership(active: boolean, options?: { immersive?: boolean }): void;
}

export type { FurnitureTransition };

export interface RoomInteractions extends FocusFurniture {
  /** Loads the furniture of the room; the model's bytes come with a fresh model only. */
  load(context: FurnitureContext, modelBytes?: ArrayBuffer): Promise<void>;
  clear(): void;
  beforeDraw(): void;
  afterDraw(): void;
  environmentActions(): PresenceMenuAction[];
  subscribeTransition(listener: (state: FurnitureTransition) => void): () => void;
  dispose(): void;
  /** An object view owns the view. */
  readonly active: boolean;
  /** An object view opens, is shown or closes; the room must not change. */
  readonly busy: boolean;
  /** Can outlast `active` after a failed return of the camera. */
  readonly hasCameraOwner: boolean;
}

export function createRoomInteractions(_hooks: RoomInteractionsHooks): RoomInteractions {
  return {
    load: async () => {},
    clear() {},
    beforeDraw() {},
    afterDraw() {},
    environmentActions: () => [],
    transitionSnapshot: () => ({
      active: false,
      busy: false,
      cameraOwned: false,
      returnRecovery: false,
      phase: "idle",
      generation: 0,
      selectionEpoch: 0,
      disposed: false,
    }),
    subscribeTransition: () => () => {},
    requestClose: async () => true,
    panelState: () => null,
    dispose() {},
    active: false,
    busy: false,
    hasCameraOwner: false,
  };
}
