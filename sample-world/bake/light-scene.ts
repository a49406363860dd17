import type { Patch } from "../mesh/patch.ts";
import { triangulate } from "../mesh/triangles.ts";
import type { Item, Room } from "../rooms/room.ts";
import type { Chart } from "./atlas-layout.ts";
import { type Bvh, buildBvh, shared } from "./bvh.ts";
import type { Hit } from "./tracer.ts";

/**
 * A patch's own grid of light samples ("lumels"), coarser than its texels, and the still coarser
 * cells that answer what a surface sends back into the room.
 */
export interface LightMap {
  patch: Patch;
  /** Index into the room's items. */
  item: number;
  columns: number;
  rows: number;
  /** Number of the first lumel in the room's arrays. */
  first: number;
  cellColumns: number;
  cellRows: number;
  firstCell: number;
}

const TEXELS_PER_LUMEL = 3;
const LUMELS_PER_CELL = 4;
/** Lumels a metre of what takes part in the light but has no texels. */
const UNSEEN_DENSITY = 10;

/** Light maps in the order of the room's patches, seen and unseen. */
export function createLightMaps(room: Room, charts: readonly Chart[]): LightMap[] {
  const chartOf = new Map(charts.map((chart) => [chart.patch, chart]));
  let [first, firstCell] = [0, 0];
  return room.items.flatMap(({ patches }, item) =>
    patches.map((patch): LightMap => {
      const chart = chartOf.get(patch);
      const lumels = (texels: number | undefined, metres: number) =>
        Math.max(1, Math.ceil(texels ? texels / TEXELS_PER_LUMEL : metres * UNSEEN_DENSITY));
      const columns = lumels(chart?.width, patch.width);
      const rows = lumels(chart?.height, patch.height);
      const cellColumns = Math.ceil(columns / LUMELS_PER_CELL);
      const cellRows = Math.ceil(rows / LUMELS_PER_CELL);
      const map = { patch, item, columns, rows, first, cellColumns, cellRows, firstCell };
      first += columns * rows;
      firstCell += cellColumns * cellRows;
      return map;
    }),
  );
}

/** Everything a ray can meet, in shared memory. */
export interface LightScene {
  bvh: Bvh;
  /** Share of light let through, by triangle. */
  through: Float32Array;
  /** Light map of each triangle, and the chart positions of its corners (six numbers). */
  owner: Int32Array;
  places: Float32Array;
}

/** What stops light: one layer for each sheet of cloth, no window panes. */
export function buildLightScene(maps: readonly LightMap[]): LightScene {
  return buildScene(maps, ({ patch }) => (patch.paint.clear ? undefined : { ...patch, sheet: 0 }));
}

/** What the eye sees of these items: the triangles of the written model. */
export function buildViewScene(maps: readonly LightMap[], room: Room, seen: readonly Item[]) {
  return buildScene(maps, ({ item, patch }) =>
    seen.includes(room.items[item]!) ? patch : undefined,
  );
}

function buildScene(
  maps: readonly LightMap[],
  choose: (map: LightMap) => Patch | undefined,
): LightScene {
  const points: number[] = [];
  const places: number[] = [];
  const owners: number[] = [];
  maps.forEach((map, owner) => {
    const patch = choose(map);
    if (!patch) return;
    const mesh = triangulate(patch);
    for (const index of mesh.indices) {
      points.push(
        mesh.points[index * 3]!,
        mesh.points[index * 3 + 1]!,
        mesh.points[index * 3 + 2]!,
      );
      places.push(mesh.places[index * 2]!, mesh.places[index * 2 + 1]!);
    }
    for (let triangle = 0; triangle < mesh.indices.length; triangle += 3) owners.push(owner);
  });
  return {
    bvh: buildBvh(new Float32Array(points)),
    through: sharedFloats(owners.map((owner) => maps[owner]!.patch.paint.through ?? 0)),
    owner: sharedInts(owners),
    places: sharedFloats(places),
  };
}

/** Chart position of a hit, 0..1 each way. */
export function placeOfHit(
  { places }: LightScene,
  { triangle, u, v }: Hit,
  out: { s: number; t: number },
): void {
  const at = triangle * 6;
  const w = 1 - u - v;
  out.s = places[at]! * w + places[at + 2]! * u + places[at + 4]! * v;
  out.t = places[at + 1]! * w + places[at + 3]! * u + places[at + 5]! * v;
}

function sharedFloats(values: number[]): Float32Array {
  const array = new Float32Array(shared(values.length * 4));
  array.set(values);
  return array;
}

function sharedInts(values: number[]): Int32Array {
  const array = new Int32Array(shared(values.length * 4));
  array.set(values);
  return array;
}
