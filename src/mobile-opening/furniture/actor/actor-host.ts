import type { CameraRoom } from "../camera/camera-geometry.ts";
import type { HomeObjectSession } from "../object-view/home-object-session.ts";
import type { RoomInteractionsHooks } from "../room-interactions.ts";
import type { FurnitureAction } from "../world/furniture-action.ts";
import type { FurnitureWorld } from "../world/furniture-world.ts";

/** What a command for the resident needs of the controller. */
export interface ActorHost {
  hooks: Pick<
    RoomInteractionsHooks,
    | "viewport"
    | "camera"
    | "getResident"
    | "commandFurniture"
    | "releaseFurniture"
    | "getContext"
    | "socialPort"
    | "asyncContactFocus"
    | "draw"
    | "toast"
  >;
  action: FurnitureAction;
  world: FurnitureWorld;
  cameraRoom: CameraRoom;
  view: Pick<HomeObjectSession, "snapshot" | "refocus" | "cancelRefocus">;
  generation: number;
  /** Aborted as the world goes. */
  signal: AbortSignal;
  allowed(): boolean;
  /** World, generation and selection are still those for which the adapter was made. */
  isSelected(): boolean;
  /** A source text for the panel's label. */
  showLabel(source: string): void;
  requestClose(): unknown;
}
