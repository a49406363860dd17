/** Linear red, green, blue; reflectance 0..1, or light in the room's own units. */
export type Rgb = [number, number, number];

/** Where on a surface a paint is asked for its colour. One object is reused for all points. */
export interface SurfacePoint {
  /** Texture space in metres; wood runs along the first axis. */
  gx: number;
  gy: number;
  gz: number;
  /** Place in the patch, 0..1 each way, and in metres. */
  s: number;
  t: number;
  u: number;
  v: number;
  seed: number;
}

export interface Paint {
  /** Reflectance, written into `out`. */
  color(point: SurfacePoint, out: Rgb): void;
  /**
   * Light that the eye sees coming off the surface itself, by lighting state (0 day … 2 night), as
   * a linear colour of the finished picture.
   */
  glow?(point: SurfacePoint, state: number, out: Rgb): void;
  /** Share of light that a thin sheet lets through: sheer cloth, lamp shades, leaves. */
  through?: number;
  /** Share of lamp light that shows on the surface: little on a lamp's own cover. */
  shade?: number;
  /** Light passes as if nothing were there: window panes. */
  clear?: boolean;
  /** Gives off the room's soft light from above: the ceiling. */
  fills?: boolean;
}

/** Linear colour of an sRGB hexadecimal such as "#e8dcc8". */
export function hex(code: string): Rgb {
  const value = Number.parseInt(code.slice(1), 16);
  return [linear((value >> 16) & 255), linear((value >> 8) & 255), linear(value & 255)];
}

function linear(byte: number): number {
  const share = byte / 255;
  return share <= 0.04045 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4;
}

export function plain(code: string): Paint {
  const [r, g, b] = hex(code);
  return {
    color(_, out) {
      out[0] = r;
      out[1] = g;
      out[2] = b;
    },
  };
}
