import type { Box3, Object3D } from "three";
import type { BakedRoomManifest, TextureBindings } from "../room-files/room-manifest.ts";
import type { SceneResult } from "../room-files/scene-result.ts";
import type { RoomEntry } from "./plaza-rooms.ts";

/**
 * What the home tells those who work on its room without owning it. Every call gives a fresh record:
 * a reader notes `root`, `loadGeneration` and `roomRevision` before it waits, and drops its work when
 * a later record differs.
 */
export interface ShownRoom {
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
