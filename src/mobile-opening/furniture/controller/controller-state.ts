import type { CameraRoom } from "../camera/camera-geometry.ts";
import type { HomeAffordances } from "../dots/home-affordances.ts";
import type { FurnitureContext } from "../furniture-context.ts";
import type { HomeObjectSession } from "../object-view/home-object-session.ts";
import type { LeftPhotos, ObjectSessionAdapter } from "../object-view/object-session-adapter.ts";
import type { FurnitureCloseGuard } from "../panel/furniture-close-guard.ts";
import type { FurnitureDisplay } from "../panel/furniture-display.ts";
import type { FurniturePanelView } from "../panel/furniture-panel-view.ts";
import type { RoomInteractionsHooks } from "../room-interactions.ts";
import type { FurnitureAction } from "../world/furniture-action.ts";
import type { FurnitureWorld } from "../world/furniture-world.ts";
import type { RoomProp } from "./room-prop.ts";

/** What lives with one loaded world. */
export interface FurnishedRoom {
  readonly world: FurnitureWorld;
  readonly cameraRoom: CameraRoom;
  /** Aborted as the world goes. */
  readonly signal: AbortSignal;
  readonly props: RoomProp[];
  /** What is on offer, and which prop answers for which of it. */
  registry: readonly FurnitureAction[];
  owners: ReadonlyMap<FurnitureAction, RoomProp>;
  /** All that the registry depended on when it was published. */
  publishedFor: readonly unknown[];
  /** What the dots were last given. */
  dotted?: { registry: readonly FurnitureAction[]; mode: string };
}

export interface Selection {
  readonly action: FurnitureAction;
  /** Once the object view has asked for it. */
  adapter?: ObjectSessionAdapter;
  /** From here the visitor went to sign in, which ends the view. */
  awaitsSignIn?: boolean;
}

export interface ControllerState {
  room?: FurnishedRoom;
  /** Of the running load, and then of its world. */
  life?: AbortController;
  /** A load of the same room that waits for the open view to close. */
  reloadWanted?: boolean;
  selection?: Selection;
  /** What a sign-in or a lost GPU has closed, and in which room. */
  interrupted?: { action: FurnitureAction; shareId: unknown; photos: LeftPhotos | undefined };
  /** Raised at every clear. */
  generation: number;
  /** Raised at every opening and hand-over. */
  selectionEpoch: number;
  /** The home's context, read once for the frame that is being drawn. */
  frameContext?: FurnitureContext;
  disposed: boolean;
}

/** What lives as long as the page. */
export interface Controller {
  readonly hooks: RoomInteractionsHooks;
  readonly state: ControllerState;
  readonly display: FurnitureDisplay;
  readonly panel: FurniturePanelView;
  readonly dots: HomeAffordances;
  readonly view: HomeObjectSession;
  readonly guard: FurnitureCloseGuard;
  /** Forgets the fingers that are down. */
  resetInput(): void;
  /** The transition snapshot may have changed. */
  notify(): void;
}

/** The gate: while the room isn't simply in front of the visitor, no dot, prop or command acts. */
export function allowed({ hooks, state }: Pick<Controller, "hooks" | "state">): boolean {
  if (!state.room || hooks.viewport.ownerDocument.hidden) return false;
  const { ready, blocked, ambient, root } = state.frameContext ?? hooks.getContext();
  return ready && !blocked && !ambient && root === state.room.world.root;
}

export function hasForegroundActorMenu(viewport: HTMLElement): boolean {
  const menus = viewport.ownerDocument.getElementsByClassName("presence-actions");
  return [...(menus as HTMLCollectionOf<HTMLElement>)].some(
    (menu) =>
      // In nearly every frame this is all that is asked.
      !menu.hidden &&
      !menu.closest('[hidden], [inert], [aria-hidden="true" i]') &&
      (viewport.closest(".phone") ?? viewport).contains(menu),
  );
}
