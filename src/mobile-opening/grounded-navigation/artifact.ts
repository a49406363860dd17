/** The sidecar of version 3: a graph that says where to look, on a floor that is measured anew. */
import type { Vector3 } from "three";
import { isTriple, type Triple } from "../../lib/numbers.ts";
import { isRecord } from "../../lib/strict-records.ts";
import { LATTICE_STEP, MAX_NODES } from "../navigation/graph/floor-probes.ts";
import { reversed } from "../navigation/graph/polylines.ts";
import { type AnchorRows, isAnchorRows } from "../navigation/sidecar/anchor-rows.ts";
import { isSameData, navigationDigest } from "../navigation/sidecar/canonical-json.ts";
import type { ProvedGeometry } from "../navigation/sidecar/geometry-layout.ts";
import {
  type IdentitySources,
  isSeed,
  type NavigationIdentity,
  type NavigationKernel,
  sealIdentity,
} from "../navigation/sidecar/legacy-navigation-identity.ts";
import { isBounds, listOf, oneOf, orNone, recordOf } from "../navigation/sidecar/shape-rules.ts";
import {
  CONNECTOR_RULES,
  isClosed,
  NODE_RULES,
  type StoredGraph,
  storedEdge,
} from "../navigation/sidecar/stored-graph.ts";
import type { UnavailableAction } from "../room-model/resident-room.ts";
import { GROUNDED_FLOOR_POLICIES, GROUNDED_FLOOR_POLICY } from "./floor-policy.ts";

export const GROUNDED_NAVIGATION_SCHEMA = "marquil-grounded-navigation";
export const GROUNDED_NAVIGATION_VERSION = 3;
const GROUNDED_NAVIGATION_KERNEL = "grounded-navigation/20261028-r1";
/** SHA-256 of the kernel's name. */
export const GROUNDED_NAVIGATION_KERNEL_SHA256 =
  "4a3232ab21eeee28a69016ac78784c1163b1ae89ed2947cd5cd4656c1f6a4eea";
export const GROUNDED_IDENTITY_INVALID = "grounded-navigation-identity-invalid";

export type GroundedNavigationProfile = ReturnType<typeof createGroundedNavigationProfile>;

export interface GroundedNavigationArtifact extends ProvedGeometry {
  schema: typeof GROUNDED_NAVIGATION_SCHEMA;
  version: typeof GROUNDED_NAVIGATION_VERSION;
  identity: NavigationIdentity;
  profile: GroundedNavigationProfile;
  graph: StoredGraph;
  anchors: AnchorRows;
  /** A standing point beside the seed, with a proved way between them. */
  seedExit?: Triple | null;
  unavailableActions: UnavailableAction[];
}

/** The start-up reports messages of this form as they are. */
export const groundedArtifactError = (code: string) =>
  new Error(`grounded-navigation-artifact-${code}`);

export function createGroundedNavigationProfile(
  [x, y, z]: Triple | Vector3,
  policy = GROUNDED_FLOOR_POLICY,
) {
  return { ...policy, step: LATTICE_STEP, maxNodes: MAX_NODES, seed: [x, y, z] as Triple };
}

function isProfile(profile: unknown): boolean {
  const seed = isRecord(profile) && profile.seed;
  if (!isSeed(seed)) return false;
  return GROUNDED_FLOOR_POLICIES.some((policy) =>
    isSameData(profile, createGroundedNavigationProfile(seed, policy)),
  );
}

const KERNEL: NavigationKernel = {
  name: GROUNDED_NAVIGATION_KERNEL,
  isReadable: (digest): digest is string => digest === GROUNDED_NAVIGATION_KERNEL_SHA256,
  async profileDigest(profile) {
    if (!isProfile(profile)) throw new Error(GROUNDED_IDENTITY_INVALID);
    return navigationDigest(profile);
  },
};

export const createGroundedNavigationReadIdentity = (sources: IdentitySources) =>
  sealIdentity(KERNEL, sources).catch((cause: unknown) => {
    throw new Error(GROUNDED_IDENTITY_INVALID, { cause });
  });

const hasMembers = recordOf({
  schema: oneOf(GROUNDED_NAVIGATION_SCHEMA),
  version: oneOf(GROUNDED_NAVIGATION_VERSION),
  identity: isRecord,
  profile: isProfile,
  bounds: isBounds,
  geometryLayout: listOf(isRecord),
  graph: recordOf({
    nodes: listOf(recordOf(NODE_RULES), 1, MAX_NODES),
    connectors: listOf(recordOf(CONNECTOR_RULES)),
  }),
  anchors: isAnchorRows,
  seedExit: orNone(isTriple),
  unavailableActions: listOf(isRecord),
});

const isMirrored = (graph: StoredGraph) =>
  graph.nodes.every(({ segments }, at) =>
    segments.every(({ to, points }) => `${reversed(points)}` === `${storedEdge(graph, to, at)}`),
  );

export function validateGroundedNavigationArtifactShape(
  artifact: unknown,
): asserts artifact is GroundedNavigationArtifact {
  if (!hasMembers(artifact)) throw groundedArtifactError("shape-invalid");
  const { graph } = artifact as GroundedNavigationArtifact;
  if (!isClosed(graph) || !isMirrored(graph)) throw groundedArtifactError("graph-invalid");
}
