import type { Rgb } from "../paint/paint.ts";
import { type Room, STATES } from "../rooms/room.ts";
import { type Chart, PADDING } from "./atlas-layout.ts";
import { createSurface, readSurface } from "./surface.ts";

/** Finished pictures, three bytes a texel: `images[state][atlas]`. */
export type AtlasImages = Uint8Array[][];

export async function bakeRoom(room: Room, charts: readonly Chart[], scale: number) {
  const images: AtlasImages = STATES.map(() =>
    room.atlases.map(({ size }) => new Uint8Array((size * scale) ** 2 * 3)),
  );
  const surface = createSurface();
  const color: Rgb = [0, 0, 0];
  for (const chart of charts) {
    for (let y = -PADDING; y < chart.height + PADDING; y++) {
      for (let x = -PADDING; x < chart.width + PADDING; x++) {
        const s = Math.min(1, Math.max(0, (x + 0.5) / chart.width));
        const t = Math.min(1, Math.max(0, (y + 0.5) / chart.height));
        readSurface(chart.patch, s, t, surface);
        chart.patch.paint.color(surface, color);
        const shade = 0.7 + 0.25 * surface.ny - 0.1 * surface.nx;
        const at = ((chart.y + y) * chart.atlasSize + chart.x + x) * 3;
        room.lights.forEach((light, state) => {
          for (let channel = 0; channel < 3; channel++) {
            const lit = color[channel]! * shade * light.exposure * light.balance[channel]!;
            images[state]![chart.atlas]![at + channel] = 255 * Math.min(1, lit) ** (1 / 2.2);
          }
        });
      }
    }
  }
  return images;
}
