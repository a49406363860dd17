import type { Vector3 } from "three";

export { isFinitePoint, STANDING_LIFT } from "../body/standing.ts";
export { MAX_STEP } from "../geometry/surface-support.ts";

/** The deepest that one piece of a walk may lower the body: a step down takes several; metres. */
export const MAX_DROP = 0.06;

/** `clone()` drops `navigationBodyY`, the height from which the body's clearance is tested. */
export type StandingPoint = Vector3 & { navigationBodyY?: number };

/** A known place to stand. Those of a coarse floor have no links. */
export interface FloorGraphNode {
  point: StandingPoint;
  links: FloorGraphNode[];
}

/** A node of a lattice whose edges were proved sample by sample. */
export interface LatticeNode extends FloorGraphNode {
  /** Coarse steps from the spawn. */
  x: number;
  z: number;
  links: LatticeNode[];
  /** The samples from this node's point to each neighbour's, both included. */
  segments: Map<LatticeNode, StandingPoint[]>;
  /** Added to lead through a narrow gap; its edges are sampled every 3 mm. */
  micro?: true;
  /** Diagonal edges that were proved on their own. */
  shortcuts?: Map<LatticeNode, StandingPoint[]>;
}

export interface RouteOptions {
  /** Hears pieces of a way and at last all of it; anything but true refuses. */
  edgeAllowed?: (points: readonly Vector3[]) => unknown;
  /** A token of the director, which counts by identity. */
  traversalAdmission?: object | null;
}

/**
 * All walking questions about a room. What can't be reached is null or false, never an error. A graph
 * whose spawn wasn't standable has no nodes, a `route` that finds nothing, and nothing else.
 */
export interface FloorGraph {
  /** The first is the spawn's. */
  nodes: readonly FloorGraphNode[];
  /** New points from the standing point at `from` to that at `to`. */
  route(from: Vector3, to: Vector3, options?: RouteOptions): Vector3[] | null;
  /** Where a route to the point would end; a new point. */
  destination?(point: Vector3): Vector3 | null;
  nearest?(point: Vector3): { point: Vector3 } | null;
  maxStep?: number;
  floorY?: number;

  /** Rejects only when the signal aborts or the room's owner is gone. */
  prepareDestination?(
    point: Vector3,
    options?: { signal?: AbortSignal | null; coarseFirst?: boolean },
  ): Promise<Vector3 | null>;
  canRoute?(from: Vector3, to: Vector3, options?: RouteOptions): boolean;
  isRouteWaypoint?(point: Vector3): boolean;
  /** A published proof; one whose `standing` is null marks a point where nobody may stop. */
  endpointEvidence?(point: Vector3): { standing?: unknown } | null;
  policy?: string;
  isCurrent?(): boolean;
  readonly diagnostics?: Readonly<Record<string, unknown>>;
}
