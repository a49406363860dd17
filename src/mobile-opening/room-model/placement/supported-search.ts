import { Box3, Vector3 } from "three";
import type { SurfaceSupport } from "../../geometry/presence-geometry-runtime.ts";
import { createColumnPreparer, standingColumn } from "../column-preparer.ts";
import { buildReachableFloorGraph, hasFloor, type ProvedFloorGraph } from "../floor/floor-graph.ts";
import { navigationStepSupport } from "../floor/step-support.ts";
import { STANDING_LIFT } from "../floor-graph-port.ts";
import type { PositionSearch } from "./position-search.ts";

export interface SupportedFloor {
  support: SurfaceSupport;
  y: number;
  box: Box3;
}

/** A standing point with the floor that can be reached from it. */
interface Find {
  point: Vector3;
  graph: ProvedFloorGraph;
}

const CANDIDATES_A_SLICE = 6;
const MAX_GRAPHS = 16;
/** A floor of this many nodes is surely no pocket. */
const OPEN_FLOOR_NODES = 64;

function roominess({ nodes }: ProvedFloorGraph): number {
  const { x, z } = new Box3().setFromPoints(nodes.map(({ point }) => point)).getSize(new Vector3());
  return x * z + Math.max(x, z) * 0.1;
}

/** The candidates from which a body can walk away. */
async function* findStandingPoints(
  { bounds, preparation, pacing: { signal, yieldControl }, hasJudge }: PositionSearch,
  { support, y: floorY }: SupportedFloor,
  candidates: readonly Vector3[],
): AsyncGenerator<Find> {
  const explored: ProvedFloorGraph[] = [];
  const building = {
    signal,
    floorY,
    maxNodes: OPEN_FLOOR_NODES,
    yieldFn: yieldControl,
    preparation,
  };
  let built = 0;
  for (const [position, { x, z }] of candidates.entries()) {
    if (built >= MAX_GRAPHS) return;
    if (preparation) await preparation.checkpoint();
    else if (position && position % CANDIDATES_A_SLICE === 0) await yieldControl(signal);
    signal?.throwIfAborted();
    await preparation?.prepareColumn?.(x, z, floorY);
    const ground = navigationStepSupport(support, x, z, floorY);
    if (!ground) continue;
    const start = new Vector3(x, ground.y + STANDING_LIFT, z);
    const known = explored.find((graph) => graph.destination(start));
    if (known) {
      const point = hasJudge && known.destination(start);
      if (point) yield { point, graph: known };
      continue;
    }
    const graph = await buildReachableFloorGraph(support, bounds, start, building);
    built += 1;
    if (!hasFloor(graph) || graph.nodes.length === 1) continue;
    explored.push(graph);
    yield { point: graph.nodes[0].point.clone(), graph };
  }
}

/** The first accepted point on open floor, or else the one in the largest pocket. */
export async function searchOnSupport(
  search: PositionSearch,
  floor: SupportedFloor,
  candidates: readonly Vector3[],
): Promise<Vector3 | null> {
  const { preparation, bounds } = search;
  const geometry = floor.support.seatGeometry;
  const qualifies = ({ point, graph }: Find) =>
    search.qualifies(point, { floorY: floor.y, geometry, graph });
  const columns = preparation && createColumnPreparer(geometry, preparation, search.indexing);
  if (columns) {
    preparation.prepareColumn = async (x, z, referenceY, maxStep) => {
      await columns.prepare(standingColumn(x, z, bounds.min.y, referenceY, maxStep));
    };
  }
  try {
    let best: Find | undefined;
    for await (const find of findStandingPoints(search, floor, candidates)) {
      if (!(await qualifies(find))) continue;
      if (find.graph.budgetReached) return find.point;
      if (!best || roominess(find.graph) > roominess(best.graph)) best = find;
    }
    search.check();
    return best && (await qualifies(best)) ? best.point : null;
  } finally {
    columns?.dispose();
  }
}
