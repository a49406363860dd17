/** The door to sidecars of both versions. */
import type { Vector3 } from "three";
import { isRecord } from "../../lib/strict-records.ts";
import {
  type LegacyNavigationArtifact,
  readLegacyNavigationArtifact,
  validateLegacyNavigationArtifactShape,
} from "../navigation/legacy-navigation-artifact.ts";
import {
  type HydrationOptions,
  hydrateLegacyNavigationArtifact,
} from "../navigation/legacy-navigation-hydration.ts";
import { LEGACY_NAVIGATION_VERSION } from "../navigation/sidecar/legacy-navigation-identity.ts";
import {
  type SidecarAnswer,
  type SidecarReadOptions,
  sidecarRefusal,
  sidecarVersionOf,
} from "../navigation/sidecar/sidecar-reader.ts";
import type { WalkingRoom } from "../room-model/resident-room.ts";
import type { RoomContext } from "../room-model/room-context.ts";
import {
  GROUNDED_NAVIGATION_SCHEMA,
  GROUNDED_NAVIGATION_VERSION,
  type GroundedNavigationArtifact,
  validateGroundedNavigationArtifactShape,
} from "./artifact.ts";
import { hydrateGroundedNavigationArtifact } from "./hydration.ts";
import { readGroundedNavigationArtifact } from "./loader.ts";

export type NavigationArtifact = LegacyNavigationArtifact | GroundedNavigationArtifact;

export const navigationFormat = (artifact: unknown) =>
  isRecord(artifact) && artifact.schema === GROUNDED_NAVIGATION_SCHEMA
    ? "grounded-v3"
    : "legacy-v2";

export async function readNavigationArtifact(
  context: RoomContext,
  options?: SidecarReadOptions,
): Promise<SidecarAnswer> {
  const version = sidecarVersionOf(context);
  if (version === LEGACY_NAVIGATION_VERSION) return readLegacyNavigationArtifact(context, options);
  if (version === GROUNDED_NAVIGATION_VERSION)
    return readGroundedNavigationArtifact(context, options);
  return sidecarRefusal("navigation-artifact-version-unsupported");
}

export function validateNavigationArtifactShape(
  artifact: unknown,
): asserts artifact is NavigationArtifact {
  if (navigationFormat(artifact) === "grounded-v3")
    validateGroundedNavigationArtifactShape(artifact);
  else validateLegacyNavigationArtifactShape(artifact);
}

export function hydrateNavigationArtifact(
  context: RoomContext,
  seed: Vector3,
  artifact: unknown,
  options: HydrationOptions,
): Promise<WalkingRoom> {
  return navigationFormat(artifact) === "grounded-v3"
    ? hydrateGroundedNavigationArtifact(context, seed, artifact, options)
    : hydrateLegacyNavigationArtifact(context, seed, artifact, options);
}
