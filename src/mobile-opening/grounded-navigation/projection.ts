/** Puts the points of a sidecar that was measured under the historical policy onto today's floor. */
import type { Vector3 } from "three";
import type { Triple } from "../../lib/numbers.ts";
import { MAX_POLYLINE_POINTS, reversed, toPoint, toTriple } from "../navigation/graph/polylines.ts";
import { type AnchorRows, mapGroups } from "../navigation/sidecar/anchor-rows.ts";
import type { StoredGraph } from "../navigation/sidecar/stored-graph.ts";
import { groundedArtifactError } from "./artifact.ts";
import { MAX_EDGE_POINTS, MAX_POINT_GAP } from "./endpoints.ts";
import type { GroundedFloor } from "./floor.ts";

export interface StoredNavigation {
  spawn: Vector3;
  seedExit: Vector3 | null;
  storedGraph: StoredGraph;
  storedAnchors: AnchorRows;
}

type Project = (point: Vector3) => Vector3;

const MAX_HALVINGS = 12;

/** Halves the pieces that have become too long. */
function projectPolyline(project: Project, stored: readonly Triple[], limit: number): Triple[] {
  const [first, ...rest] = stored.map((point) => project(toPoint(point)));
  const line = [first];
  function append(point: Vector3, depth: number): void {
    const last = line[line.length - 1];
    if (last.distanceTo(point) <= MAX_POINT_GAP) {
      line.push(point);
      return;
    }
    if (depth >= MAX_HALVINGS || line.length >= limit) {
      throw groundedArtifactError("historical-projection-budget");
    }
    append(project(last.clone().lerp(point, 0.5)), depth + 1);
    append(point, depth + 1);
  }
  for (const point of rest) append(point, 0);
  if (line.length > limit) throw groundedArtifactError("historical-projection-budget");
  return line.map(toTriple);
}

function projectGraph(project: Project, graph: StoredGraph): StoredGraph {
  const edges = new Map<string, Triple[]>();
  function projectEdge(from: number, to: number, points: Triple[]): Triple[] {
    const back = edges.get(`${to},${from}`);
    const edge = back ? reversed(back) : projectPolyline(project, points, MAX_EDGE_POINTS);
    edges.set(`${from},${to}`, edge);
    return edge;
  }
  return {
    ...graph,
    nodes: graph.nodes.map((node, at) => ({
      ...node,
      point: toTriple(project(toPoint(node.point))),
      segments: node.segments.map(({ to, points }) => ({
        to,
        points: projectEdge(at, to, points),
      })),
    })),
    connectors: graph.connectors.map((connector) => ({
      ...connector,
      point: toTriple(project(toPoint(connector.point))),
      points: projectPolyline(project, connector.points, MAX_POLYLINE_POINTS),
    })),
  };
}

/** Only heights change, by `maxStep` at most. */
export function projectNavigation(
  floor: GroundedFloor,
  stored: StoredNavigation,
  maxStep: number,
): StoredNavigation {
  const revision = floor.revision();
  const project: Project = ({ x, y, z }) => {
    const contact = floor.contactAt(x, z);
    if (contact.status === "supported" && Math.abs(contact.point.y - y) <= maxStep) {
      return contact.point;
    }
    throw groundedArtifactError("historical-height-projection");
  };
  const projected = {
    storedGraph: projectGraph(project, stored.storedGraph),
    storedAnchors: mapGroups(stored.storedAnchors, (row) => ({
      ...row,
      approach: toTriple(project(toPoint(row.approach))),
    })),
    spawn: project(stored.spawn),
    seedExit: stored.seedExit && project(stored.seedExit),
  };
  if (floor.revision() !== revision) throw groundedArtifactError("hydrated-owner-changed");
  return projected;
}
