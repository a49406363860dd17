import type { Object3D, WebGLRenderer } from "three";
import type { ShownRoom } from "../feed/shown-room.ts";
import type { MovedInstance } from "../room-model/room-context.ts";

/** Who owns the photos that a signed-in visitor keeps on this device. */
export interface LocalAlbumIdentity {
  readonly accountId: string;
  readonly environment: string;
  /** The same for one account and environment, in every room and visit. */
  readonly storageScope: string;
  readonly roomId: string;
  readonly revision: string;
  /** This visit only. */
  readonly sessionScope: string;
}

export interface BoardScope {
  environment: string;
  accountId: string;
  ownerId: string;
  roomId: string;
  revision: string;
  boardId: string;
}

export interface InteractionScope {
  ownerId: string | undefined;
  viewerId: string | undefined;
  env: string | undefined;
  roomId: string | undefined;
  modelSha256: string | undefined;
}

/** The identity part of a `FurnitureContext`, which the bridge fills in. */
export interface FurnitureIdentityFields {
  accountId: string | undefined;
  ownerId: string | undefined;
  environment: string | undefined;
  modelSha256: string | undefined;
  /** Raised at every change of the viewer. */
  identityEpoch: number;
  localAlbumScope: string | undefined;
  localAlbumIdentity: LocalAlbumIdentity | undefined;
  publicAlbumScope: string | undefined;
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
