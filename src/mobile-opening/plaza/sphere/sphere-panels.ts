import { MathUtils, Quaternion, Vector3 } from "three";
import { clamp, finiteOr } from "../../../lib/numbers.ts";
import { markColonyLife } from "./sphere-colony.ts";
import type { Globe } from "./sphere-globe.ts";
import { roomKey } from "./sphere-keys.ts";
import type { CoverLoader } from "./sphere-loader.ts";
import { type Orientation, SPHERE_AMBIENT } from "./sphere-motion.ts";
import type { SwapPhase } from "./sphere-types.ts";

const FIRST_SWAP_MS = 4000;
const ROOMS_PER_PANEL = 70;

export function spherePanelLife(progress: number, growing = false): number {
  const grown = MathUtils.smoothstep(finiteOr(progress, 0), 0, 1);
  return growing ? grown : 1 - grown;
}

/** Takes up to `count` random items out of the list. */
function takeRandom<T>(items: T[], count: number): T[] {
  const take = () => items.splice(Math.floor(Math.random() * items.length), 1)[0];
  return Array.from({ length: Math.min(count, items.length) }, take);
}

/** While the globe idles, a few islands fade and grow back: as other rooms, if any are left out. */
export class AmbientPanels {
  swap: { cells: number[]; phase: SwapPhase; elapsedMs: number } | null = null;
  replacements = 0;
  private waitMs = FIRST_SWAP_MS;

  constructor(
    private readonly globe: Globe,
    private readonly loader: Pick<CoverLoader, "loading" | "inFlight" | "start">,
  ) {}

  /** Cells in a swap are neither picked nor projected. */
  holds(cell: number): boolean {
    return this.swap?.cells.includes(cell) ?? false;
  }

  advance(stepMs: number, orientation: Orientation) {
    const { globe } = this;
    if (globe.batch.length === 0) return;
    const swap = (this.swap ??= this.beginIfDue(stepMs, orientation));
    if (!swap) return;
    if (swap.phase === "loading") {
      const states = swap.cells.map((cell) => globe.thumbnails.get(roomKey(globe.tileRooms[cell])));
      if (states.includes("pending")) return;
      swap.phase = "fade-in";
    }
    const growing = swap.phase === "fade-in";
    swap.elapsedMs += stepMs;
    const progress = swap.elapsedMs / SPHERE_AMBIENT[growing ? "fadeInMs" : "fadeOutMs"];
    this.setLife(spherePanelLife(progress, growing));
    if (progress < 1) return;
    if (growing) return this.end();
    this.replaceRooms(swap.cells);
    swap.phase = "loading";
    swap.elapsedMs = 0;
  }

  end() {
    this.setLife(1);
    this.swap = null;
    this.waitMs = SPHERE_AMBIENT.intervalMs;
  }

  /** For a new batch. */
  restart() {
    this.end();
    this.waitMs = FIRST_SWAP_MS;
  }

  private setLife(life: number) {
    for (const cell of this.swap?.cells ?? []) markColonyLife(this.globe.colony, cell, life);
  }

  private beginIfDue(stepMs: number, orientation: Orientation): AmbientPanels["swap"] {
    if (this.loader.loading || this.loader.inFlight > 0) return null;
    this.waitMs -= stepMs;
    if (this.waitMs > 0) return null;
    const rotation = new Quaternion(...orientation);
    const all = this.globe.islands().map(({ cell }) => cell);
    const front = all.filter(
      ({ normal }) => new Vector3(...normal).applyQuaternion(rotation).z > 0.15,
    );
    const count = clamp(Math.floor(this.globe.batch.length / ROOMS_PER_PANEL), 1, 3);
    const cells = takeRandom(front.length > 0 ? front : all, count).map(({ index }) => index);
    return { cells, phase: "fade-out", elapsedMs: 0 };
  }

  private replaceRooms(cells: readonly number[]) {
    const { globe } = this;
    const outside = globe.catalogue.filter((room) => !globe.thumbnails.has(roomKey(room)));
    const newcomers = takeRandom(outside, cells.length);
    if (newcomers.length === 0) return;
    const tileRooms = [...globe.tileRooms];
    for (const [at, room] of newcomers.entries()) tileRooms[cells[at]] = room;
    globe.rearrange(tileRooms);
    this.replacements += newcomers.length;
    this.loader.start();
  }
}
