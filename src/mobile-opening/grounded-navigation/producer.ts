/** Makes the sidecar of version 3 for a loaded room. It runs where rooms are published. */
import { pairsOf, toTriple } from "../navigation/graph/polylines.ts";
import { approachesOf, loadedDigests } from "../navigation/legacy-navigation-producer.ts";
import { indexRoom } from "../navigation/room-ground.ts";
import { anchorRow, mapGroups } from "../navigation/sidecar/anchor-rows.ts";
import { provedGeometry } from "../navigation/sidecar/geometry-layout.ts";
import { storeGraph } from "../navigation/sidecar/stored-graph.ts";
import type { WholeRoomOptions } from "../navigation/whole-room/legacy-human-room.ts";
import { findRoomAnchors } from "../navigation/whole-room/room-anchors.ts";
import type { LatticeNode } from "../room-model/floor-graph-port.ts";
import type { RoomContext } from "../room-model/room-context.ts";
import {
  createGroundedNavigationProfile,
  createGroundedNavigationReadIdentity,
  GROUNDED_NAVIGATION_KERNEL_SHA256,
  GROUNDED_NAVIGATION_SCHEMA,
  GROUNDED_NAVIGATION_VERSION,
  type GroundedNavigationArtifact,
  groundedArtifactError,
} from "./artifact.ts";
import { createLegacyGroundedFloor, type GroundedFloor } from "./floor.ts";
import type { GroundedFloorPolicy } from "./floor-policy.ts";
import { buildGroundedNavigation } from "./graph.ts";
import { selectGroundedSeed } from "./seed.ts";

function dropEdges(
  nodes: readonly LatticeNode[],
  isDropped: (from: LatticeNode, to: LatticeNode) => boolean,
): void {
  for (const from of nodes) {
    for (const to of from.links.filter((far) => isDropped(from, far))) {
      for (const [a, b] of [
        [from, to],
        [to, from],
      ]) {
        a.links = a.links.filter((node) => node !== b);
        a.segments.delete(b);
      }
    }
  }
}

/** Whether the way also leads round a corner of the cell. */
const isSpareDiagonal = (from: LatticeNode, to: LatticeNode) =>
  from.x !== to.x &&
  from.z !== to.z &&
  from.links.some(
    (side) =>
      side.segments.has(to) &&
      (side.x === from.x ? side.z === to.z : side.z === from.z && side.x === to.x),
  );

/** Every visit proves every edge again, piece by piece: keep those that are needed, and that will pass. */
function thinOut(nodes: readonly LatticeNode[], floor: GroundedFloor): void {
  const failsInPieces = (from: LatticeNode, to: LatticeNode) =>
    pairsOf(from.segments.get(to) ?? []).some(
      ([a, b]) => floor.proveSegment(a, b).status !== "supported",
    );
  dropEdges(nodes, isSpareDiagonal);
  dropEdges(nodes, failsInPieces);
}

export async function produceGroundedNavigationArtifact(
  context: RoomContext,
  options: WholeRoomOptions & { floorPolicy?: GroundedFloorPolicy } = {},
): Promise<GroundedNavigationArtifact> {
  const { floorPolicy: policy, qualifyStation = () => true } = options;
  const ground = await indexRoom(context, options);
  const floor = createLegacyGroundedFloor({ ...ground, policy });
  const seed = await selectGroundedSeed({ ...ground, floor });
  const build = { ...ground, floor, seed: seed.point };
  const { nodes } = await buildGroundedNavigation(build);
  thinOut(nodes, floor);
  const graph = await buildGroundedNavigation({ ...build, storedGraph: storeGraph(nodes, []) });
  if (!graph.floor) throw groundedArtifactError("standing-seed-unavailable");
  const { anchors, unavailableActions } = await findRoomAnchors(ground.furniture, {
    ...ground,
    graph,
    geometry: ground.support.seatGeometry,
    home: seed.point,
    qualifyStation,
  });
  const rows = approachesOf(anchors).flatMap((approach) => graph.resolveEndpoint(approach) ?? []);
  const profile = createGroundedNavigationProfile(seed.point, floor.policy);
  return {
    schema: GROUNDED_NAVIGATION_SCHEMA,
    version: GROUNDED_NAVIGATION_VERSION,
    ...provedGeometry(ground.root, ground.bounds),
    profile,
    graph: storeGraph(graph.nodes, rows),
    anchors: mapGroups(anchors, anchorRow),
    seedExit: toTriple(seed.exitPoint),
    unavailableActions,
    identity: await createGroundedNavigationReadIdentity({
      ...loadedDigests(context),
      semantics: ground.members.semantics,
      profile,
      kernelSha256: GROUNDED_NAVIGATION_KERNEL_SHA256,
    }),
  };
}
