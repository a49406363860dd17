/** Builds the room of the adaptive engine: its floor graph, and anchors on its furniture. */
import { Box3, type Mesh, type Object3D, type Vector3 } from "three";
import { abortError } from "../../lib/abort.ts";
import { yieldPresenceFrame } from "../../lib/game/presence-frame.ts";
import { displayError } from "../../localization/display-errors.ts";
import { includesBed } from "../body/furniture-categories.ts";
import {
  createFurnitureContactSurface,
  type FurnitureContactSurface,
} from "../body/surfaces/furniture-contact-surface.ts";
import {
  architectureMeshes,
  createGeometryQueries,
  findArchitectureFloor,
  type GeometryQueries,
  type SurfaceSupport,
} from "../geometry/presence-geometry-runtime.ts";
import type { AdaptiveRoom } from "./adaptive/adaptive-room.ts";
import { preferredAnchors, prepareFurnitureAnchors } from "./adaptive/furniture-anchors.ts";
import { createRoomReports } from "./adaptive/room-reports.ts";
import { ROOM_ROUTINES } from "./adaptive/room-routines.ts";
import { createColumnPreparer, standingColumn } from "./column-preparer.ts";
import { buildReachableFloorGraph } from "./floor/floor-graph.ts";
import { FOOTPRINT_RADIUS, navigationStepSupport } from "./floor/step-support.ts";
import { STANDING_LIFT } from "./floor-graph-port.ts";
import { createFloorFootstepResolver } from "./footstep-surfaces.ts";
import { createRoomSupport } from "./geometry-objects.ts";
import {
  beginPositionSearch,
  type PositionOptions,
  type PositionSearch,
} from "./placement/position-search.ts";
import type { FurnitureItem } from "./resident-room.ts";
import type { MovedInstance, RoomBuildOptions, RoomContext } from "./room-context.ts";
import { collectFurniture } from "./room-furniture.ts";
import { readRoomSemantics } from "./room-semantics.ts";

export type * from "./adaptive/adaptive-room.ts";
export { supportedBed, supportedSeat, surfaceAt } from "./adaptive/furniture-support.ts";
export { ROOM_ROUTINES };

type Pacing = "signal" | "current" | "yieldControl" | "budgetMs" | "now" | "asyncPreparation";

export interface PresenceRoomOptions
  extends Pick<PositionOptions, Pacing | "workerFactory" | "useWorker" | "onProgress">,
    Pick<RoomBuildOptions, "reader"> {
  /** A copy of the room's root in which furniture was moved. */
  geometryRoot?: Object3D;
  movedInstances?: readonly MovedInstance[];
}

/** How far around a floor sample meshes are indexed; metres. */
const COLUMN_REACH = 0.25;
/** How exactly a spawn must stand on a platform to prove its height. */
const PLATFORM_TOLERANCE = 0.02;

const noFloor = () => displayError("没有可验证的地面");

/** A raised platform can hide from the floor's finder; a spawn that stands on it tells its height. */
async function measureFloor(
  { root, preparation }: PositionSearch,
  architecture: Mesh[],
  support: SurfaceSupport,
  { x, y, z }: Vector3,
): Promise<number> {
  try {
    return findArchitectureFloor(root, architecture).y;
  } catch {
    await preparation?.prepareColumn?.(x, z, y);
    const platform = support.findSupport(x, z, y, PLATFORM_TOLERANCE, FOOTPRINT_RADIUS);
    if (platform?.kind !== "architecture") throw noFloor();
    const step = navigationStepSupport(support, x, z, platform.y);
    if (!step || Math.abs(step.y - (y - STANDING_LIFT)) > PLATFORM_TOLERANCE) throw noFloor();
    return platform.y;
  }
}

async function exploreFloor(
  work: PositionSearch,
  architecture: Mesh[],
  support: SurfaceSupport,
  spawn: Vector3,
) {
  const { preparation, bounds, indexing, pacing } = work;
  const columns = preparation && createColumnPreparer(support.seatGeometry, preparation, indexing);
  if (columns) {
    preparation.prepareColumn = async (x, z, referenceY, maxStep) => {
      await columns.prepare(standingColumn(x, z, bounds.min.y, referenceY, maxStep, COLUMN_REACH));
    };
  }
  try {
    const floorY = await measureFloor(work, architecture, support, spawn);
    const { signal, yieldControl: yieldFn } = pacing;
    const options = { floorY, signal, preparation, yieldFn };
    return { floorY, graph: await buildReachableFloorGraph(support, bounds, spawn, options) };
  } finally {
    columns?.dispose();
  }
}

/** One contact surface a piece, over a geometry of that piece alone; they live as long as the room. */
function createContactSurfaces({ preparation, indexing }: PositionSearch) {
  type Scoped = { geometry: GeometryQueries; surface: FurnitureContactSurface | null };
  const known = new Map<string, Scoped>();

  function scoped({ key, nodes }: FurnitureItem): Scoped {
    const kept = known.get(key);
    if (kept) return kept;
    const geometry = createGeometryQueries([
      { id: key, kind: "furniture", nodes, standable: false },
    ]);
    const made = { geometry, surface: createFurnitureContactSurface({ key, nodes }, geometry) };
    known.set(key, made);
    return made;
  }

  return {
    surfaceOf: (item: FurnitureItem) => scoped(item).surface,
    async prepareSurface(item: FurnitureItem) {
      const { geometry, surface } = scoped(item);
      if (!preparation) return surface;
      const { current, paint } = preparation;
      await geometry.prepare({ ...indexing, current, yieldControl: paint });
      preparation.check();
      preparation.resetBudget();
      return surface;
    },
  };
}

/**
 * A spawn at which nobody can stand gives a room without floor and anchors, not an error. With
 * `asyncPreparation` the work is sliced, and ends with an `AbortError` when the room or its owner changes.
 */
export async function preparePresenceRoom(
  context: RoomContext,
  spawn: Vector3,
  options: PresenceRoomOptions = {},
): Promise<AdaptiveRoom> {
  const { signal, reader, asyncPreparation, geometryRoot: root = context.root } = options;
  if (!root?.isObject3D) throw displayError("当前房间几何不可用");
  signal?.throwIfAborted();
  if (asyncPreparation && options.current?.() === false) {
    throw abortError("Presence preparation owner changed");
  }
  const semantics = await readRoomSemantics(context, signal, { reader });
  const isShown = root === context.root;
  const bounds = (isShown && context.bounds) || new Box3().setFromObject(root);
  const { yieldControl = asyncPreparation ? undefined : yieldPresenceFrame } = options;
  const current = asyncPreparation ? options.current : undefined;
  const pacing = { ...options, yieldControl, current };
  const work = beginPositionSearch(root, bounds, pacing, "Presence preparation");
  const furniture = collectFurniture(root, semantics, isShown ? {} : options);
  const architecture = architectureMeshes(root);
  if (!architecture.length) throw noFloor();
  const support = createRoomSupport(root, architecture, bounds);
  const { floorY, graph } = await exploreFloor(work, architecture, support, spawn);
  work.check();
  const geometry = support.seatGeometry;
  const profile = ROOM_ROUTINES.get(context.roomId) ?? {};
  const source = { furniture, floorY, geometry, ...createContactSurfaces(work) };
  const pace = work.preparation;
  const prepared = await prepareFurnitureAnchors({ ...source, graph, profile, pace });
  work.check();
  const { anchors } = prepared;
  return {
    ...createRoomReports(context, root, semantics, { ...source, architecture, anchors }),
    geometryRoot: root,
    actionGeometry: geometry,
    footstepSurfaceAt: createFloorFootstepResolver(architecture, furniture),
    graph,
    ...prepared,
    furniture,
    home: spawn.clone(),
    floorY,
    ...preferredAnchors(anchors, profile),
    hasBed: includesBed(furniture),
    triangles: geometry.triangles,
  };
}
