// Not built yet: the cover picture of a shared room.
import type { Box3, Object3D, PerspectiveCamera, Scene, WebGLRenderer } from "three";
import type { StaticRoom } from "../../scene/static-room.ts";
import type { MiniShareLocator } from "./mini-share-card.ts";

/** One off-screen picture of the room as a JPEG data URL. */
export function captureRoomShareCover(_room: {
  renderer: WebGLRenderer;
  scene: Scene;
  root: Object3D;
  bounds: Box3;
  liveCamera: PerspectiveCamera;
  staticRoom: StaticRoom | undefined;
}): string {
  return "";
}

export function createRoomSharePublisher() {
  return {
    /** Hands the cover to the surrounding app, once for each key. */
    publish: async (_cover: {
      scene: MiniShareLocator & { env?: string };
      key: string;
      active(): boolean;
      capture(): string;
    }): Promise<boolean> => false,
    clear() {},
  };
}

export type RoomSharePublisher = ReturnType<typeof createRoomSharePublisher>;
