import type { Object3D, WebGLRenderer } from "three";
import type { ShownRoom } from "../feed/shown-room.ts";
import type { MovedInstance } from "../room-model/room-context.ts";

/** The identity part of a `FurnitureContext`, which the bridge fills in. */
export interface FurnitureIdentityFields {
  accountId: string | undefined;
  ownerId: string | undefined;
  environment: string | undefined;
  modelSha256: string | undefined;
  /** Raised at every change of the viewer. */
  identityEpoch: number;
  localAlbumScope: unknown;
  localAlbumIdentity: unknown;
  publicAlbumScope: unknown;
}

/** For the furniture controller, its social port and its identity bridge. */
export interface FurnitureContext extends ShownRoom, Partial<FurnitureIdentityFields> {
  renderer: WebGLRenderer | undefined;
  /** The room root, or the resident's copy of it that carries moved furniture. */
  geometryRoot: Object3D | undefined;
  movedInstances: readonly MovedInstance[];
  environment: string | undefined;
  blocked: boolean;
}
