import type { PerspectiveCamera } from "three";
import { yieldTask } from "../../lib/yielding.ts";
import type { FurnitureAction as ResidentCommand } from "../body/furniture-categories.ts";
import type { MusicTrack } from "../feed/plaza-rooms.ts";
import type { FocusFurniture, FurnitureTransition } from "../presence/companion-focus-handoff.ts";
import type { PresenceMenuAction } from "../presence/menu/menu-records.ts";
import type { ResidentContext } from "../presence/presence-operations.ts";
import type { FurnitureController } from "./controller/furniture-controller.ts";
import type {
  BoardScope,
  FurnitureContext,
  InteractionScope,
  LocalAlbumIdentity,
} from "./furniture-context.ts";
import type { FurnitureSocialPort } from "./furniture-social-port.ts";
import type { SceneTransitionCovers } from "./scene-transition-covers.ts";

/** A camera pose: positions in world space, `fov` vertical in degrees. */
export interface HomeShot {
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
  /** How loud they play there, from 0 to 1. */
  getSoundVolume?(): number;
  onSoundOwnership(active: boolean): void;
  getBoardScope(action: { id: string }): BoardScope | undefined;
  getLocalAlbumScope(): string | undefined;
  getLocalAlbumIdentity(): LocalAlbumIdentity | undefined;
  getInteractionScope(): InteractionScope;
  getResident(): ResidentContext | undefined;
  onActorTap(event: PointerEvent): boolean;
  commandFurniture(command: ResidentCommand, anchorKey: string): boolean;
  /** False when the resident can't get up now. */
  releaseFurniture(): boolean;
  draw(): void;
  toast(text: string, error?: unknown): void;
  storage: Storage | undefined;
  translate(source: string, values?: Record<string, string | number>): string;
  /** Where the camera returns to when an object view closes. */
  getHomeShot(): HomeShot;
  onOwnership(active: boolean, options?: { immersive?: boolean }): void;
}

export interface RoomInteractions extends FocusFurniture {
  /** Loads the furniture of the room; the model's bytes come with a fresh model only. */
  load(context: FurnitureContext, modelBytes?: ArrayBuffer): Promise<void>;
  clear(): void;
  beforeDraw(): void;
  afterDraw(): void;
  environmentActions(): PresenceMenuAction[];
  dispose(): void;
  /** An object view owns the view. */
  readonly active: boolean;
  /** An object view opens, is shown or closes; the room must not change. */
  readonly busy: boolean;
  /** Can outlast `active` after a failed return of the camera. */
  readonly hasCameraOwner: boolean;
}

const AT_REST: Omit<FurnitureTransition, "generation" | "disposed"> = {
  active: false,
  busy: false,
  cameraOwned: false,
  returnRecovery: false,
  phase: "idle",
  selectionEpoch: 0,
};

/** Before code that didn't come is asked for again. Each further wait is twice as long. */
const FIRST_WAIT_MS = 2000;

/**
 * The furniture of the shown room: its dots, its object views and its props. This is only the door: the
 * controller is fetched once the first room is on screen, and until then nothing is ever open.
 */
export function createRoomInteractions(hooks: RoomInteractionsHooks): RoomInteractions {
  const listeners = new Set<() => void>();
  const shown = new MutationObserver(furnish);
  let controller: FurnitureController | undefined;
  /** A load that waits for the code, or for its room to be uncovered, with its light bound. */
  let waiting: { modelBytes?: ArrayBuffer; retryMs?: number } | undefined;
  let generation = 0;
  let disposed = false;

  const snapshot = () => controller?.transitionSnapshot() ?? { ...AT_REST, generation, disposed };

  function notify() {
    for (const listener of [...listeners]) listener();
  }

  async function furnish() {
    if (!waiting || !hooks.getContext().ready) return;
    const code = controller ? undefined : await fetchController().catch(() => undefined);
    const context = hooks.getContext();
    if (!waiting || !context.ready || disposed) return;
    controller ??= code?.(hooks, { generation, notify });
    if (!controller) return askAgain(waiting.retryMs);
    const { modelBytes } = waiting;
    waiting = undefined;
    await controller.load(context, modelBytes);
  }

  /** Nobody is told that the furniture is missing, so it comes by itself once the line is back. */
  function askAgain(waitMs = FIRST_WAIT_MS) {
    // The model's bytes are too large to wait with; only a room without a receipt needs them.
    waiting = { retryMs: 2 * waitMs };
    setTimeout(furnish, waitMs);
  }

  shown.observe(hooks.viewport, { attributeFilter: ["data-load-state"] });
  return {
    load(_context, modelBytes = waiting?.modelBytes) {
      waiting = { modelBytes };
      return furnish();
    },
    clear() {
      waiting = undefined;
      generation += 1;
      if (controller) controller.clear();
      else notify();
    },
    beforeDraw: () => controller?.beforeDraw(),
    afterDraw: () => controller?.afterDraw(),
    environmentActions: () => controller?.environmentActions() ?? [],
    transitionSnapshot: snapshot,
    subscribeTransition(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    requestClose: async () => controller?.requestClose() ?? false,
    panelState: () => controller?.panelState() ?? null,
    dispose() {
      disposed = true;
      shown.disconnect();
      controller?.dispose();
    },
    get active() {
      return snapshot().active;
    },
    get busy() {
      return snapshot().busy;
    },
    get hasCameraOwner() {
      return snapshot().cameraOwned;
    },
  };
}

async function fetchController() {
  const { createFurnitureController } = await import("./controller/furniture-controller.ts");
  // Running the code and using it are a task each.
  await yieldTask();
  return createFurnitureController;
}
