import { clamp, finiteOr } from "../../../lib/numbers.ts";
import {
  previewFavoriteCount,
  rankRecommendedRooms,
  recommendationPriority,
  roomCuration,
} from "../../feed/order/room-curation.ts";
import { distinctRooms, phaseFor, roomKey } from "./sphere-keys.ts";
import type { SphereCell, SphereTopology } from "./sphere-shell.ts";
import type { BagStatus, HeatSource, SphereRoom } from "./sphere-types.ts";

export const SPHERE_LIMITS = Object.freeze({
  minRooms: 48,
  maxRooms: 252,
  minRadius: 0.65,
  maxRadius: 1,
});

/** By cell index. */
export type TileRooms = (SphereRoom | null)[];

/** The globe's relative radius: its surface grows evenly with the catalogue. */
export function sphereRadiusForCount(count: number): number {
  const { minRooms, maxRooms, minRadius, maxRadius } = SPHERE_LIMITS;
  const progress = clamp((Math.floor(finiteOr(count, 0)) - minRooms) / (maxRooms - minRooms), 0, 1);
  return Math.sqrt(minRadius ** 2 + progress * (maxRadius ** 2 - minRadius ** 2));
}

/** Always the finest shell, so that a small catalogue is a sparse globe and not a few giant tiles. */
export function chooseSphereCapacity(count: number) {
  return finiteOr(count, 0) > 0
    ? { detail: 4, capacity: SPHERE_LIMITS.maxRooms }
    : { detail: -1, capacity: 0 };
}

export interface RoomBag {
  /** Up to `count` different rooms; the preferred one first, unless this cycle has drawn it. */
  next(count: number, preferredId?: string | null): SphereRoom[];
  readonly status: BagStatus;
}

/** A shuffled, ranked deck: no room returns before all have been drawn. */
export function createRoomBag(
  rooms: readonly SphereRoom[] = [],
  random: () => number = Math.random,
  rankRooms: (rooms: SphereRoom[]) => SphereRoom[] = rankRecommendedRooms,
): RoomBag {
  const catalogue = distinctRooms(rooms);
  let deck: SphereRoom[] = [];
  let cycles = 0;
  let draws = 0;

  function refillIfEmpty() {
    if (deck.length > 0) return;
    const shuffled = [...catalogue];
    for (let i = shuffled.length - 1; i > 0; i--) {
      const partner = Math.floor(clamp(finiteOr(random(), 0), 0, 0.999999999) * (i + 1));
      [shuffled[i], shuffled[partner]] = [shuffled[partner], shuffled[i]];
    }
    deck = [...rankRooms(shuffled)];
    cycles++;
  }

  return {
    next(count, preferredId) {
      const target = Math.min(catalogue.length, Math.floor(count));
      if (!(target > 0)) return [];
      const batch = new Map<string, SphereRoom>();
      const draw = (wanted: (key: string) => boolean) => {
        refillIfEmpty();
        const at = deck.findIndex((room) => wanted(roomKey(room)));
        if (at < 0) return false;
        const [room] = deck.splice(at, 1);
        batch.set(roomKey(room), room);
        draws++;
        return true;
      };
      draw((key) => key === String(preferredId ?? ""));
      while (batch.size < target) if (!draw((key) => !batch.has(key))) break;
      return [...batch.values()];
    },
    get status() {
      return { total: catalogue.length, remaining: deck.length, cycles, draws };
    },
  };
}

export interface RoomHeat {
  id: string;
  raw: number;
  /** Whether the room carries any counters at all. */
  available: boolean;
  editorialPriority: number;
  source: HeatSource;
  /** 0 to 1. */
  heat: number;
  size: number;
}

export const UNKNOWN_HEAT = 0.25;
export const sizeForHeat = (heat: number) => 0.36 + 0.38 * heat ** 1.3;

function counters(room: SphereRoom): Omit<RoomHeat, "heat" | "size"> {
  const listed = room.community?.comments;
  const comments = Array.isArray(listed) ? listed : [];
  const favorites = previewFavoriteCount(room);
  const available = Number.isFinite(favorites) || Array.isArray(listed);
  const likes = comments.reduce((sum, one) => sum + Math.max(0, finiteOr(one?.likes, 0)), 0);
  const commentCount = finiteOr(room.publicationId && room.commentCount, comments.length);
  const seeded =
    roomCuration(room) ||
    room.community?.generated_fields?.includes("favorites") ||
    comments.some((one) => one?.source === "generated_seed");
  const counted = seeded ? "editorial-seed" : "provided-counts";
  return {
    id: roomKey(room),
    raw: Math.max(0, finiteOr(favorites, 0)) + 12 * commentCount + 0.25 * likes,
    available,
    editorialPriority: recommendationPriority(room),
    source: available ? counted : "unavailable",
  };
}

/** Each value's place among the others from 0 to 1; equal values share their middle place. */
function midRanks(values: readonly number[]): Map<number, number> {
  const sorted = [...values].sort((a, b) => a - b);
  const last = sorted.length - 1;
  if (sorted[0] === sorted[last]) return new Map([[sorted[0], 0.35]]);
  const ranks = new Map<number, number>();
  let first = 0;
  sorted.forEach((value, at) => {
    if (value !== sorted[first]) first = at;
    ranks.set(value, (first + at) / 2 / last);
  });
  return ranks;
}

/** Heat is a rank, so that one famous room doesn't make all others cold. Curated rooms stay hot. */
export function buildRoomHeat(rooms: readonly SphereRoom[]): Map<string, RoomHeat> {
  const counted = rooms.map(counters);
  const ranks = midRanks(counted.filter(({ available }) => available).map(({ raw }) => raw));
  return new Map(
    counted.map((room) => {
      const organic = room.available ? ranks.get(room.raw)! : UNKNOWN_HEAT;
      const floor = room.editorialPriority > 0 ? 0.85 + (0.15 * room.editorialPriority) / 100 : 0;
      const heat = Math.max(organic, floor);
      return [room.id, Object.assign(room, { heat, size: sizeForHeat(heat) })];
    }),
  );
}

/**
 * Each room goes to the cell farthest from those before it, so the best spread over the globe. Those
 * that are placed already stay where they are.
 */
export function distributeSphereRooms(
  { cells }: Pick<SphereTopology, "cells">,
  batch: readonly SphereRoom[],
  seed: number,
  placed: TileRooms = [],
): TileRooms {
  const tileRooms: TileRooms = cells.map(({ index }) => placed[index] ?? null);
  const distances = cells.map(() => Infinity);
  const tieBreaks = cells.map(({ index }) => phaseFor(`${seed}-${index}`) * 0.006);

  /** Keeps the others away from this cell; answers the one that is now the farthest from all. */
  function settle({ normal: [x, y, z] }: SphereCell): number {
    let best = 0;
    let bestScore = -Infinity;
    for (let at = 0; at < cells.length; at++) {
      const { normal } = cells[at];
      const distance = 1 - (normal[0] * x + normal[1] * y + normal[2] * z);
      if (distance < distances[at]) distances[at] = distance;
      const score = tileRooms[at] ? -Infinity : distances[at] + tieBreaks[at];
      if (score <= bestScore) continue;
      best = at;
      bestScore = score;
    }
    return best;
  }

  let chosen = Math.floor(phaseFor(`${seed}-${roomKey(batch[0])}`) * cells.length);
  for (const cell of cells) if (placed[cell.index]) chosen = settle(cell);
  for (const room of batch.slice(0, cells.length)) {
    if (placed.includes(room)) continue;
    tileRooms[chosen] = room;
    chosen = settle(cells[chosen]);
  }
  return tileRooms;
}
