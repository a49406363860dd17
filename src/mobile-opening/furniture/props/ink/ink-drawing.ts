import {
  type Brush,
  countPoints,
  GRAFFITI_LIMITS,
  type InkPoint,
  type InkStroke,
} from "./ink-document.ts";
import type { InkSurface } from "./ink-surface.ts";

/** Points that lie closer than this in `u` and `v` are one. */
const LEAST_STEP = 0.0005;

/** The strokes on a wall and the one under way. Each change answers whether it happened. */
export class InkDrawing {
  strokes: InkStroke[] = [];
  current: InkStroke | undefined;
  limitReached = false;
  revision = 0;
  readonly #surface: InkSurface;
  /** The pointer has left the wall since the last point. */
  #broken = false;
  #fingerprint = "[]";
  #savedFingerprint = "[]";

  constructor(surface: InkSurface) {
    this.#surface = surface;
  }

  get pointCount() {
    return countPoints(this.strokes) + (this.current?.points.length ?? 0);
  }

  get dirty() {
    return this.current !== undefined || this.#fingerprint !== this.#savedFingerprint;
  }

  begin(brush: Brush): boolean {
    if (
      this.strokes.length >= GRAFFITI_LIMITS.strokes ||
      this.pointCount >= GRAFFITI_LIMITS.points
    ) {
      this.limitReached = true;
      return false;
    }
    this.current = { ...brush, points: [] };
    this.#broken = false;
    return true;
  }

  /** Without a point the stroke is broken off, to go on where the pointer comes back. */
  add(point: InkPoint | undefined): boolean {
    const stroke = this.current;
    this.#broken ||= !point;
    if (!stroke || !point) return false;
    const { points } = stroke;
    if (
      points.length >= GRAFFITI_LIMITS.pointsPerStroke ||
      this.pointCount >= GRAFFITI_LIMITS.points
    ) {
      const isNews = !this.limitReached;
      this.limitReached = true;
      return isNews;
    }
    const [{ u, v }, last] = [point, points.at(-1)];
    if (last && !this.#broken && Math.hypot(u - last.u, v - last.v) < LEAST_STEP) return false;
    points.push(this.#broken ? { u, v, break: true } : { u, v });
    this.#broken = false;
    this.#surface.paintPoint(stroke, points.length - 1);
    this.revision += 1;
    return true;
  }

  end(keep: boolean): void {
    const stroke = this.current;
    this.current = undefined;
    if (keep && stroke) this.#commit([...this.strokes, stroke]);
    else {
      this.#surface.repaint(this.strokes);
      this.revision += 1;
    }
  }

  replace(strokes: InkStroke[]): void {
    this.#commit(strokes);
    this.limitReached = false;
    this.#surface.repaint(strokes);
  }

  markSaved(strokes: readonly InkStroke[]): void {
    this.#savedFingerprint = JSON.stringify(strokes);
  }

  #commit(strokes: InkStroke[]): void {
    this.strokes = strokes;
    this.#fingerprint = JSON.stringify(strokes);
    this.revision += 1;
  }
}
