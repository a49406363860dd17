import { bend, type Patch, place, type Vec3 } from "../mesh/patch.ts";
import { box, cushion } from "../mesh/solids.ts";
import { cloudy, smoothstep } from "../paint/noise.ts";
import type { Paint } from "../paint/paint.ts";
import { taperedLeg } from "./seating.ts";

export interface BedPlan {
  /** Mattress width and length. */
  width: number;
  length: number;
  frame: Paint;
  headboard: Paint;
  sheet: Paint;
  duvet: Paint;
  pillows: Paint;
  accent: Paint;
  throwOver: Paint;
}

const MATTRESS_TOP = 0.46;

/** A made bed, its head at −z. The duvet's folds stay shallow where somebody may lie. */
export function bed(plan: BedPlan): Patch[] {
  const { width, length } = plan;
  const frameLength = length + 0.1;
  const parts: Patch[] = [
    ...place(
      box({
        size: [width + 0.08, 0.16, frameLength],
        round: 0.025,
        roundSteps: 2,
        paint: plan.frame,
      }),
      { y: 0.12 },
    ),
    ...place(
      cushion({ size: [width, 0.22, length], power: [16, 5, 16], cells: 8, paint: plan.sheet }),
      { y: MATTRESS_TOP - 0.22 },
    ),
    ...place(
      [
        ...cover(width + 0.07, length * 0.7, length * 0.15 + 0.045, 0, plan.duvet),
        ...cover(width + 0.1, 0.5, length / 2 - 0.45, 0.012, plan.throwOver),
      ],
      { y: MATTRESS_TOP - 0.205 },
    ),
    ...headboard(width + 0.08, plan.headboard, -frameLength / 2),
  ];
  for (const side of [-1, 1]) {
    parts.push(
      ...place(sleepingPillow(width * 0.46, plan.pillows, side), {
        x: side * width * 0.245,
        y: MATTRESS_TOP + 0.1,
        z: -length / 2 + 0.24,
        pitch: 0.66,
      }),
      ...place(sleepingPillow(width * 0.4, plan.accent, side + 5), {
        x: side * width * 0.2,
        y: MATTRESS_TOP + 0.1,
        z: -length / 2 + 0.42,
        pitch: 0.6,
        turn: side * -0.08,
      }),
    );
    for (const end of [-1, 1]) {
      parts.push(
        ...place(taperedLeg(0.13, 0.028, plan.frame), {
          x: side * (width / 2 - 0.05),
          z: end * (length / 2 - 0.08),
        }),
      );
    }
  }
  return parts;
}

/**
 * A stuffed cover over the part of the bed around `z`, drawn into soft folds. Folds depend on the
 * place on the bed alone, so that covers lie on each other without piercing; its middle stays
 * nearly flat: somebody may lie there.
 */
function cover(width: number, length: number, z: number, above: number, paint: Paint): Patch[] {
  const thick = 0.25;
  const body = cushion({
    size: [width, thick, length],
    power: [11, 4.4, 11],
    cells: above > 0 ? 14 : 20,
    paint,
  });
  const folds = ([x, y, dz]: Vec3): Vec3 => {
    const at = z + dz;
    const lift = smoothstep(0.3, 0.9, y / thick);
    const edge = 0.25 + 0.75 * smoothstep(0.15, 0.62, Math.abs(x));
    const pull = cloudy(x * 1.6 + 3, at * 2.2, 2, 2) * 11;
    const crease = Math.sin(x * 5 + at * 3 + pull) * 0.32;
    const soft = cloudy(x * 3.4 + 7, at * 3.8, 2, 2) - 0.5;
    const hem = 1 + (cloudy(x * 4, at * 4, 5, 2) - 0.5) * 0.06;
    return [x * hem, y + (soft + crease) * 0.034 * edge * lift + above, at];
  };
  return bend(body, folds);
}

function sleepingPillow(width: number, paint: Paint, seed: number): Patch[] {
  const body = cushion({ size: [width, 0.15, 0.42], power: [4.5, 2.4, 4], cells: 10, paint, seed });
  return bend(body, ([x, y, z]) => [x, y + (cloudy(x * 5 + seed, z * 5, seed, 2) - 0.5) * 0.02, z]);
}

/** Upright padded channels beside each other. */
function headboard(width: number, paint: Paint, z: number): Patch[] {
  const count = 9;
  const channel = width / count;
  return Array.from({ length: count }, (_, i) =>
    place(
      cushion({
        size: [channel * 1.02, 0.86, 0.09],
        power: [3, 12, 3],
        cells: 6,
        paint,
        seed: i,
        hidden: ["back"],
      }),
      { x: -width / 2 + channel * (i + 0.5), y: 0.14, z: z - 0.03 },
    ),
  ).flat();
}
