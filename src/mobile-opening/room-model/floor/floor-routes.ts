import type { Vector3 } from "three";
import { abortError } from "../../../lib/abort.ts";
import { clamp } from "../../../lib/numbers.ts";
import { createSeatPreparationYield } from "../../../lib/yielding.ts";
import { finish } from "../../geometry/presence-geometry-runtime.ts";
import type { LatticeNode, RouteOptions } from "../floor-graph-port.ts";
import type { PresencePreparationOptions } from "../presence-preparation.ts";
import type { FloorSamples } from "./floor-samples.ts";
import {
  createRouteMemo,
  destinationSteps,
  type RouteGround,
  type RouteMemo,
  refreshGround,
  routeSteps,
} from "./route-search.ts";

/** Lets the steps of one long search share their answers, for as long as the geometry stays. */
export interface RouteQueryScope {
  /** Throws an `AbortError` once the scope is disposed or the geometry has changed. */
  run<Result>(step: () => Result): Result;
  dispose(): void;
}

/** `budgetMs` is 0.25 to 8 ms here, and 6 by default. */
export type RoutePreparation = Omit<PresencePreparationOptions, "root">;

function withMemo<Result>(ground: RouteGround, memo: RouteMemo, query: () => Result): Result {
  const outer = ground.memo;
  ground.memo = memo;
  try {
    return ground.samples.support.batchQueries(query);
  } finally {
    ground.memo = outer;
  }
}

function createScope(ground: RouteGround): RouteQueryScope {
  const { getSupportRevision } = ground.samples.support;
  const revision = getSupportRevision();
  let memo: RouteMemo | undefined = createRouteMemo();
  return {
    run(step) {
      if (!memo || getSupportRevision() !== revision) throw abortError("Route preparation retired");
      return withMemo(ground, memo, step);
    },
    dispose() {
      memo = undefined;
    },
  };
}

async function prepareRoute(
  ground: RouteGround,
  from: Vector3,
  to: Vector3,
  options: RoutePreparation = {},
): Promise<Vector3[] | null> {
  const { signal, current = () => true, now = () => performance.now() } = options;
  const { yieldControl = createSeatPreparationYield() } = options;
  const sliceMs = clamp(Number(options.budgetMs) || 6, 0.25, 8);
  const scope = createScope(ground);
  const steps = routeSteps(ground, from.clone(), to.clone());
  const check = () => {
    signal?.throwIfAborted();
    if (!current()) throw abortError("Route preparation owner changed");
  };
  try {
    for (let sliceEnd = now() + sliceMs; ; ) {
      check();
      const step = scope.run(() => steps.next());
      if (step.done) return step.value;
      if (now() < sliceEnd) continue;
      check();
      await yieldControl(signal);
      sliceEnd = now() + sliceMs;
    }
  } finally {
    steps.return(null);
    scope.dispose();
  }
}

/** The members of a floor graph that answer for the room as it is now, moved furniture included. */
export function createFloorRoutes(samples: FloorSamples, nodes: readonly LatticeNode[]) {
  const revision = samples.buildRevision;
  const ground: RouteGround = { samples, nodes, revision, resampled: new Map() };
  const { batchQueries } = samples.support;
  return {
    destination: (point: Vector3): Vector3 | null =>
      batchQueries(() => finish(destinationSteps(ground, point))),
    route: (from: Vector3, to: Vector3, options?: RouteOptions) =>
      batchQueries(() => finish(routeSteps(ground, from, to, options))),
    routeSteps: (from: Vector3, to: Vector3, options?: RouteOptions) =>
      routeSteps(ground, from, to, options),
    /** The graph's own samples of the straight way, or null. */
    canWalk(from: Vector3, to: Vector3) {
      refreshGround(ground);
      return samples.segment(from, to);
    },
    /** Runs routes that share their answers, on one state of the room. */
    withRouteQueries: <Result>(query: () => Result) =>
      withMemo(ground, ground.memo ?? createRouteMemo(), query),
    createRouteQueryScope: () => createScope(ground),
    /** A route found in time slices. */
    prepareRoute: (from: Vector3, to: Vector3, options?: RoutePreparation) =>
      prepareRoute(ground, from, to, options),
  };
}
