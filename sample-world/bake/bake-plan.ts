import type { RoomKey } from "../rooms/index.ts";
import type { Room } from "../rooms/room.ts";
import type { Chart } from "./atlas-layout.ts";
import type { LightBuffers } from "./light-buffers.ts";
import type { LightMap, LightScene } from "./light-scene.ts";

export type Stage = "direct" | "cells" | "bounce" | "gather" | "smooth" | "paint" | "cover";

/** What a worker needs to join a bake. Paints are functions, so each worker builds the room anew. */
export interface BakeOrder {
  key: RoomKey;
  seed: number;
  quality: number;
  charts: ChartRecord[];
  scene: LightScene;
  buffers: LightBuffers;
  images: Uint8Array[][];
  /** What the covers' camera sees, and its pictures by state, four bytes a pixel. */
  viewScene: LightScene;
  covers: Uint8Array[];
  /** Number of the next piece of work. */
  next: Int32Array;
}

/** A chart without its patch, which is named by item and number. */
export interface ChartRecord extends Omit<Chart, "patch"> {
  patch: number;
}

export interface StageOrder {
  stage: Stage;
  /** Bounce or smoothing pass. */
  pass: number;
}

/** First a room, then its stages. */
export type CrewOrder = BakeOrder | StageOrder;

/** A few rows of one light map: enough to be worth fetching, little enough to share out evenly. */
export interface Piece {
  /** Index of the light map; −1 for a cover. */
  map: number;
  fromRow: number;
  toRow: number;
}

const PIECE_SIZE = 3000;

export function recordCharts(room: Room, charts: readonly Chart[]): ChartRecord[] {
  return charts.map((chart) => ({
    ...chart,
    patch: room.items[chart.item]!.patches.indexOf(chart.patch),
  }));
}

export function restoreCharts(room: Room, records: readonly ChartRecord[]): Chart[] {
  return records.map((record) => ({
    ...record,
    patch: room.items[record.item]!.patches[record.patch]!,
  }));
}

/** The pieces of a stage, the same list for everybody. */
export function piecesOf(
  stage: Stage,
  maps: readonly LightMap[],
  charts: ReadonlyMap<unknown, Chart>,
  covers: readonly Uint8Array[],
): Piece[] {
  if (stage === "cover") return cut(-1, sideOf(covers[0]!, 4), 16);
  return maps.flatMap((map, index) => {
    const chart = charts.get(map.patch);
    if (stage === "cells" || stage === "bounce") return cut(index, map.rows, map.rows);
    if (stage === "direct") return cut(index, map.rows, PIECE_SIZE / map.columns);
    if (!chart) return [];
    return stage === "paint"
      ? cut(index, chart.height, PIECE_SIZE / chart.width)
      : cut(index, map.rows, PIECE_SIZE / map.columns);
  });
}

function cut(map: number, rows: number, size: number): Piece[] {
  const step = Math.max(1, Math.ceil(size));
  return Array.from({ length: Math.ceil(rows / step) }, (_, piece) => ({
    map,
    fromRow: piece * step,
    toRow: Math.min(rows, (piece + 1) * step),
  }));
}

/** Side of a square picture. */
export function sideOf(image: Uint8Array, bytesPerPixel = 3): number {
  return Math.round(Math.sqrt(image.length / bytesPerPixel));
}
