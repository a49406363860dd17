import type { RoomEntry } from "../plaza-rooms.ts";
import { commissionSeriesByShareId } from "./editorial-tables.ts";

type Random = () => number;

/** Ordinary rooms wanted between two commission rooms. */
const MIN_NORMAL_GAP = 2;

/** The commissioned series that a room belongs to; nothing for ordinary rooms. */
export function commissionSeries(room: Pick<RoomEntry, "id">): string | undefined {
  return commissionSeriesByShareId.get(room.id);
}

export type SpacingOptions<Room> = {
  /** Marks commission rooms that belong behind all others. */
  isDeferred?: (room: Room) => boolean;
  /** Marks rooms that the viewer saw recently. */
  isCooling?: (room: Room) => boolean;
  random?: Random;
};

/**
 * Spreads the rooms of commissioned series among the ordinary ones, so that they neither stand side
 * by side nor bunch up. Ordinary rooms keep their order, and so do the rooms of one series.
 */
export function interleaveCommissionRooms<Room extends Pick<RoomEntry, "id">>(
  rooms: readonly Room[],
  {
    isDeferred = () => false,
    isCooling = () => false,
    random = Math.random,
  }: SpacingOptions<Room> = {},
): Room[] {
  const ordinary = rooms.filter((room) => !commissionSeries(room));
  const commissioned = rooms.filter((room) => commissionSeries(room));
  if (commissioned.length === 0) return [...rooms];
  const regular = variedSeries(
    commissioned.filter((room) => !isDeferred(room)),
    isCooling,
  );
  const last = regular.at(-1);
  const deferred = variedSeries(
    commissioned.filter(isDeferred),
    isCooling,
    last && commissionSeries(last),
  );
  if (ordinary.length < MIN_NORMAL_GAP * commissioned.length)
    return mixBand([...regular, ...deferred], ordinary, random);
  const border = ordinary.length - MIN_NORMAL_GAP * deferred.length;
  return [
    ...mixBand(regular, ordinary.slice(0, border), random),
    ...mixBand(deferred, ordinary.slice(border), random),
  ];
}

type SeriesRoom<Room> = { room: Room; series: string; position: number; cooling: boolean };

/**
 * Reorders commission rooms so that neighbours come from different series wherever that is
 * possible, rooms seen recently after the others.
 */
function variedSeries<Room extends Pick<RoomEntry, "id">>(
  rooms: readonly Room[],
  isCooling: (room: Room) => boolean,
  previousSeries?: string,
): Room[] {
  const groups = new Map<string, SeriesRoom<Room>[]>();
  for (const [position, room] of rooms.entries()) {
    const series = commissionSeries(room)!;
    const group = groups.get(series) ?? [];
    group.push({ room, series, position, cooling: isCooling(room) });
    groups.set(series, group);
  }
  const ordered: Room[] = [];
  let previous = previousSeries;
  while (groups.size > 0) {
    const next = nextOfSeries([...groups.values()], previous);
    const group = groups.get(next.series)!;
    group.shift();
    if (group.length === 0) groups.delete(next.series);
    ordered.push(next.room);
    previous = next.series;
  }
  return ordered;
}

/**
 * The next room in the given order whose choice leaves enough rooms of other series to separate what
 * remains of each; without such a room, one of the largest series.
 */
function nextOfSeries<Room>(groups: SeriesRoom<Room>[][], previous?: string): SeriesRoom<Room> {
  const cooling = groups.every(([head]) => head!.cooling);
  const lane = groups.filter(([head]) => head!.cooling === cooling);
  const counts = new Map(
    lane.map((group) => [
      group[0]!.series,
      group.filter((entry) => entry.cooling === cooling).length,
    ]),
  );
  const left = [...counts.values()].reduce((sum, count) => sum + count, 0) - 1;
  const heads = lane.map(([head]) => head!).sort((a, b) => a.position - b.position);
  const others = heads.filter((head) => head.series !== previous);
  const candidates = others.length > 0 ? others : heads;
  const safe = candidates.find(({ series }) =>
    [...counts].every(([other, count]) =>
      other === series ? count - 1 <= Math.floor(left / 2) : count <= Math.ceil(left / 2),
    ),
  );
  if (safe) return safe;
  const largest = Math.max(...candidates.map(({ series }) => counts.get(series)!));
  return candidates.find(({ series }) => counts.get(series) === largest)!;
}

/** Spreads the commission rooms evenly among the ordinary ones; the feed wraps around at its end. */
function mixBand<Room>(
  commissioned: readonly Room[],
  ordinary: readonly Room[],
  random: Random,
): Room[] {
  const [K, N] = [commissioned.length, ordinary.length];
  if (K === 0 || N === 0) return [...ordinary, ...commissioned];
  if (N < K) return weave(ordinary, commissioned, [0, ...gaps(K, N, random)]);
  const spacious = N >= MIN_NORMAL_GAP * K;
  const inner = spacious ? MIN_NORMAL_GAP : 1;
  const sizes = gaps(N - inner * K, K + 1, random).map((size, index) =>
    index === 0 || index === K ? size : size + inner,
  );
  const ends = spacious ? [0, K] : [random() < 0.5 ? 0 : K];
  for (const end of ends) sizes[end]! += 1;
  return weave(commissioned, ordinary, sizes);
}

/** Puts runs of `fill` before, between and after the `posts`; `sizes` holds the length of each run. */
function weave<Room>(
  posts: readonly Room[],
  fill: readonly Room[],
  sizes: readonly number[],
): Room[] {
  const woven: Room[] = [];
  let used = 0;
  for (const [index, size] of sizes.entries()) {
    woven.push(...fill.slice(used, used + size));
    used += size;
    if (index < posts.length) woven.push(posts[index]!);
  }
  return woven;
}

/** Divides `items` among `count` gaps as evenly as possible; chance decides who gets one more. */
function gaps(items: number, count: number, random: Random): number[] {
  const sizes = new Array<number>(count).fill(Math.floor(items / count));
  for (const index of shuffledExtras(items % count, count, random)) sizes[index]! += 1;
  return sizes;
}

/** Which `extras` of `count` gaps get one more. */
function shuffledExtras(extras: number, count: number, random: Random): number[] {
  const order = Array.from({ length: count }, (_, index) => index);
  for (let i = count - 1; i > 0; i--) {
    const drawn = random();
    const value = Number.isFinite(drawn) ? Math.min(0.999999999, Math.max(0, drawn)) : 0.5;
    const j = Math.floor(value * (i + 1));
    [order[i], order[j]] = [order[j]!, order[i]!];
  }
  return order.slice(0, extras);
}
