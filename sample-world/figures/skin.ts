import type { Field } from "./fields.ts";

/** How much each bone moves a point; the shares add up to 1. */
export type Weights = Map<string, number>;
export type Skin = (x: number, y: number, z: number) => Weights;

/** A bone takes a share, from 0 to 1, of the weight that another one holds. */
export type Handover = readonly [from: string, to: string, share: Field];

/** Shares below this are not worth one of a vertex's four places. */
const NEGLIGIBLE = 1e-4;

/** All weight starts at one bone and flows down the skeleton, handover by handover. */
export function flowingSkin(first: string, handovers: readonly Handover[] = []): Skin {
  return (x, y, z) => {
    const weights: Weights = new Map([[first, 1]]);
    for (const [from, to, share] of handovers) {
      const held = weights.get(from);
      const given = held ? held * share(x, y, z) : 0;
      if (!held || given < NEGLIGIBLE) continue;
      weights.set(from, held - given).set(to, given + (weights.get(to) ?? 0));
    }
    return weights;
  };
}

/** The four largest weights, largest first and adding up to 1 again. */
export function strongest(weights: Weights): [bone: string, weight: number][] {
  const kept = [...weights]
    .filter(([, weight]) => weight >= NEGLIGIBLE)
    .sort((a, b) => b[1] - a[1])
    .slice(0, 4);
  const sum = kept.reduce((total, [, weight]) => total + weight, 0);
  return kept.map(([bone, weight]) => [bone, weight / sum]);
}
