/** The nodes and connectors that both formats store. */
import { isTriple, type Triple } from "../../../lib/numbers.ts";
import type { LatticeNode } from "../../room-model/floor-graph-port.ts";
import { latticeNode } from "../graph/floor-probes.ts";
import type { EndpointRow } from "../graph/legacy-navigation-endpoints.ts";
import { pointKey, toPoint, toTriple } from "../graph/polylines.ts";
import { isIndex, isNumber, isPolyline, listOf, recordOf } from "./shape-rules.ts";

export interface StoredNode {
  point: Triple;
  x: number;
  z: number;
  /** Every edge stands under both of its nodes. */
  segments: { to: number; points: Triple[] }[];
}

export interface StoredConnector {
  point: Triple;
  node: number;
  /** From the node's point to `point`. */
  points: Triple[];
}

export interface StoredGraph {
  nodes: StoredNode[];
  connectors: StoredConnector[];
}

export const NODE_RULES = {
  point: isTriple,
  x: isNumber,
  z: isNumber,
  segments: listOf(recordOf({ to: isIndex, points: isPolyline })),
};

export const CONNECTOR_RULES = { point: isTriple, node: isIndex, points: isPolyline };

export const storedEdge = ({ nodes }: StoredGraph, from: number, to: number) =>
  nodes[from]?.segments.find((segment) => segment.to === to)?.points;

/** Whether all indices name nodes, and every edge has its way back. */
export const isClosed = (graph: StoredGraph) =>
  graph.connectors.every(({ node }) => node < graph.nodes.length) &&
  graph.nodes.every(({ segments }, at) => segments.every(({ to }) => storedEdge(graph, to, at)));

export function nodesOf(graph: StoredGraph): LatticeNode[] {
  const nodes = graph.nodes.map(({ point, x, z }) => latticeNode(toPoint(point), x, z));
  for (const [at, { segments }] of graph.nodes.entries()) {
    for (const { to, points } of segments) {
      nodes[at].links.push(nodes[to]);
      nodes[at].segments.set(nodes[to], points.map(toPoint));
    }
  }
  return nodes;
}

/** Rows that end at a node, or where another row does, need no connector. */
export function storeGraph(
  nodes: readonly LatticeNode[],
  rows: readonly EndpointRow[],
): StoredGraph {
  const ends = new Map(rows.map((row) => [pointKey(row.point), row]));
  for (const { point } of nodes) ends.delete(pointKey(point));
  return {
    nodes: nodes.map(({ point, x, z, segments }) => ({
      point: toTriple(point),
      x,
      z,
      segments: Array.from(segments, ([to, points]) => ({
        to: nodes.indexOf(to),
        points: points.map(toTriple),
      })),
    })),
    connectors: Array.from(ends.values(), ({ point, node, points }) => ({
      point: toTriple(point),
      node: nodes.indexOf(node),
      points: points.map(toTriple),
    })),
  };
}
