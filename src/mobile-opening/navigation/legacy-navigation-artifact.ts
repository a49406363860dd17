/** The sidecar of version 2: a walking graph with a proof for each of its samples. Metres. */
import { isTriple, type Triple } from "../../lib/numbers.ts";
import { isRecord } from "../../lib/strict-records.ts";
import type { UnavailableAction } from "../room-model/resident-room.ts";
import type { RoomContext } from "../room-model/room-context.ts";
import { MAX_NODES } from "./graph/floor-probes.ts";
import type { StepQualification } from "./graph/legacy-navigation-support.ts";
import { type AnchorRows, isAnchorRows } from "./sidecar/anchor-rows.ts";
import { IDENTITY_INVALID } from "./sidecar/canonical-json.ts";
import type { ProvedGeometry } from "./sidecar/geometry-layout.ts";
import {
  createLegacyNavigationReadIdentity,
  LEGACY_NAVIGATION_SCHEMA,
  LEGACY_NAVIGATION_VERSION,
  type LegacyNavigationProfile,
  type NavigationIdentity,
  validLegacyNavigationProfile,
} from "./sidecar/legacy-navigation-identity.ts";
import {
  isBounds,
  isIndex,
  isNumber,
  isPolyline,
  listOf,
  oneOf,
  orNone,
  recordOf,
} from "./sidecar/shape-rules.ts";
import {
  readSidecar,
  type SidecarFormat,
  type SidecarReadOptions,
} from "./sidecar/sidecar-reader.ts";
import {
  CONNECTOR_RULES,
  isClosed,
  NODE_RULES,
  type StoredConnector,
  type StoredNode,
} from "./sidecar/stored-graph.ts";

export interface StaticEdgeProof {
  point: Triple;
  /** The height of the feet. */
  floorY: number;
  supportY: number;
  /** How far the feet may be lifted with the body still proved clear. */
  maxFeetY: number;
  bodyBaseY: number;
  bodyClearance: "vertical-sweep" | "sample-height" | "runtime-body-query";
  supportQualification: StepQualification;
  /** Null where one may pass but not stop. */
  standing: { supportY: number; bodyBaseY: number } | null;
  /** Under the body-witness kernel: the exact heights of the feet at which the body was found clear. */
  bodyWitnesses?: number[];
}

/** `proof` and `proofs` of a row are indices into the graph's `proofs`. */
export interface PublishedGraph {
  nodes: (StoredNode & { links: number[]; proof: number })[];
  connectors: (StoredConnector & { proof: number; proofs: number[] })[];
  /** Diagonal edges, good in both directions. */
  shortcuts?: { from: number; to: number; points: Triple[] }[];
  proofs: StaticEdgeProof[];
}

export interface LegacyNavigationArtifact extends ProvedGeometry {
  schema: typeof LEGACY_NAVIGATION_SCHEMA;
  version: typeof LEGACY_NAVIGATION_VERSION;
  identity: NavigationIdentity;
  profile: LegacyNavigationProfile;
  floorY: number;
  graph: PublishedGraph;
  anchors: AnchorRows;
  unavailableActions: UnavailableAction[];
}

const FORMAT: SidecarFormat = {
  schema: LEGACY_NAVIGATION_SCHEMA,
  version: LEGACY_NAVIGATION_VERSION,
  readIdentity: createLegacyNavigationReadIdentity,
  identityError: IDENTITY_INVALID,
};

/** The start-up reports messages of this form as they are. */
export const legacyArtifactError = (code: string) =>
  new Error(`legacy-navigation-artifact-${code}`);

const isProof = recordOf({
  point: isTriple,
  floorY: isNumber,
  supportY: isNumber,
  maxFeetY: isNumber,
  bodyBaseY: isNumber,
  bodyClearance: oneOf("vertical-sweep", "sample-height", "runtime-body-query"),
  supportQualification: oneOf("direct-step", "bounded-architecture-seam"),
  standing: orNone(recordOf({ supportY: isNumber, bodyBaseY: isNumber })),
  bodyWitnesses: orNone(listOf(isNumber)),
});

const hasMembers = recordOf({
  schema: oneOf(FORMAT.schema),
  version: oneOf(FORMAT.version),
  identity: isRecord,
  profile: validLegacyNavigationProfile,
  bounds: isBounds,
  geometryLayout: listOf(isRecord),
  floorY: isNumber,
  graph: recordOf({
    nodes: listOf(
      recordOf({ ...NODE_RULES, links: listOf(isIndex), proof: isIndex }),
      1,
      MAX_NODES,
    ),
    connectors: listOf(recordOf({ ...CONNECTOR_RULES, proof: isIndex, proofs: listOf(isIndex) })),
    shortcuts: orNone(listOf(recordOf({ from: isIndex, to: isIndex, points: isPolyline }))),
    proofs: listOf(isProof),
  }),
  anchors: isAnchorRows,
  unavailableActions: listOf(isRecord),
});

function isConsistent(graph: PublishedGraph): boolean {
  const { nodes, connectors, shortcuts, proofs } = graph;
  const exists = (proof: number) => proof < proofs.length;
  const hasItsEdges = ({ links, segments }: PublishedGraph["nodes"][number]) =>
    links.length === segments.length && segments.every(({ to }) => links.includes(to));
  return (
    isClosed(graph) &&
    nodes.every((node) => exists(node.proof) && hasItsEdges(node)) &&
    connectors.every(
      (row) => [row.proof, ...row.proofs].every(exists) && row.proofs.length === row.points.length,
    ) &&
    (shortcuts ?? []).every(({ from, to }) => from < nodes.length && to < nodes.length)
  );
}

export function validateLegacyNavigationArtifactShape(
  artifact: unknown,
): asserts artifact is LegacyNavigationArtifact {
  if (!hasMembers(artifact)) throw legacyArtifactError("shape-invalid");
  const { graph } = artifact as LegacyNavigationArtifact;
  if (!isConsistent(graph)) throw legacyArtifactError("graph-invalid");
}

export const readLegacyNavigationArtifact = (context: RoomContext, options?: SidecarReadOptions) =>
  readSidecar(FORMAT, context, options);
