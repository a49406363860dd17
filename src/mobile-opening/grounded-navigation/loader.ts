import {
  readSidecar,
  type SidecarFormat,
  type SidecarReadOptions,
} from "../navigation/sidecar/sidecar-reader.ts";
import type { RoomContext } from "../room-model/room-context.ts";
import {
  createGroundedNavigationReadIdentity,
  GROUNDED_IDENTITY_INVALID,
  GROUNDED_NAVIGATION_SCHEMA,
  GROUNDED_NAVIGATION_VERSION,
} from "./artifact.ts";

const FORMAT: SidecarFormat = {
  schema: GROUNDED_NAVIGATION_SCHEMA,
  version: GROUNDED_NAVIGATION_VERSION,
  readIdentity: createGroundedNavigationReadIdentity,
  identityError: GROUNDED_IDENTITY_INVALID,
};

export const readGroundedNavigationArtifact = (
  context: RoomContext,
  options?: SidecarReadOptions,
) => readSidecar(FORMAT, context, options);
