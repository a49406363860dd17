/** Makes the sidecar of version 2 for a loaded room. It runs where rooms are published. */
import type { Vector3 } from "three";
import { readLoadedRoomIdentity } from "../room-files/loaded-room-identity.ts";
import type { RoomAnchors } from "../room-model/resident-room.ts";
import type { RoomContext } from "../room-model/room-context.ts";
import { pointKey, toPoint, toTriple } from "./graph/polylines.ts";
import type {
  LegacyNavigationArtifact,
  PublishedGraph,
  StaticEdgeProof,
} from "./legacy-navigation-artifact.ts";
import { anchorRow, mapGroups } from "./sidecar/anchor-rows.ts";
import { provedGeometry } from "./sidecar/geometry-layout.ts";
import {
  createLegacyNavigationIdentity,
  createLegacyNavigationProfile,
  LEGACY_NAVIGATION_SCHEMA,
  LEGACY_NAVIGATION_VERSION,
} from "./sidecar/legacy-navigation-identity.ts";
import { storeGraph } from "./sidecar/stored-graph.ts";
import {
  prepareLegacyHumanRoom,
  type WholeRoom,
  type WholeRoomOptions,
} from "./whole-room/legacy-human-room.ts";
import { staticEdgeProof } from "./whole-room/static-proofs.ts";

export const approachesOf = ({ beds, seats, plants }: RoomAnchors) =>
  [...beds, ...seats, ...plants].map(({ approach }) => approach);

/** What a sidecar's identity takes from the load. */
export const loadedDigests = (context: RoomContext) => ({
  modelSha256: readLoadedRoomIdentity(context)?.modelSha256,
  sourceDigest: context.result?.source_digest,
});

/** Proves each sample once, and answers the place of its proof. */
function createProofList(room: WholeRoom) {
  const proofs: StaticEdgeProof[] = [];
  const places = new Map<string, number>();
  function prove(sample: Vector3): number {
    const place = places.get(pointKey(sample)) ?? proofs.push(staticEdgeProof(room, sample)) - 1;
    places.set(pointKey(sample), place);
    return place;
  }
  function proveEndpoint(sample: Vector3): number {
    const place = prove(sample);
    const floor = room.inspectFloor(sample);
    if (floor.status === "supported") {
      proofs[place].standing = { supportY: floor.y, bodyBaseY: floor.bodyBaseY ?? floor.y };
    }
    return place;
  }
  return { proofs, prove, proveEndpoint };
}

function publishGraph(room: WholeRoom): PublishedGraph {
  const { nodes, connectorFor } = room.graph;
  const { proofs, prove, proveEndpoint } = createProofList(room);
  const rows = approachesOf(room.anchors).flatMap((approach) => connectorFor(approach) ?? []);
  const stored = storeGraph(nodes, rows);
  const edges = nodes.flatMap(({ segments, shortcuts }) => [...segments, ...(shortcuts ?? [])]);
  for (const sample of edges.flatMap(([, points]) => points)) prove(sample);
  return {
    nodes: stored.nodes.map((node) => ({
      ...node,
      links: node.segments.map(({ to }) => to),
      proof: proveEndpoint(toPoint(node.point)),
    })),
    connectors: stored.connectors.map((connector) => ({
      ...connector,
      proof: proveEndpoint(toPoint(connector.point)),
      proofs: connector.points.map((point) => proveEndpoint(toPoint(point))),
    })),
    shortcuts: nodes
      .flatMap(({ shortcuts }, from) =>
        Array.from(shortcuts ?? [], ([far, points]) => {
          return { from, to: nodes.indexOf(far), points: points.map(toTriple) };
        }),
      )
      .filter(({ from, to }) => from < to),
    proofs,
  };
}

export async function produceLegacyNavigationArtifact(
  context: RoomContext,
  options: WholeRoomOptions & { seed?: Vector3 } = {},
): Promise<LegacyNavigationArtifact> {
  const room = await prepareLegacyHumanRoom(context, options.seed ?? null, options);
  const { semantics, floorY, unavailableActions } = room;
  const profile = createLegacyNavigationProfile(options.seed ?? room.home);
  return {
    schema: LEGACY_NAVIGATION_SCHEMA,
    version: LEGACY_NAVIGATION_VERSION,
    ...provedGeometry(room.geometryRoot, room.bounds),
    profile,
    floorY,
    graph: room.support.batchQueries(() => publishGraph(room)),
    anchors: mapGroups(room.anchors, anchorRow),
    unavailableActions,
    identity: await createLegacyNavigationIdentity({
      ...loadedDigests(context),
      semantics,
      profile,
    }),
  };
}
