import { englishOrder } from "../../../lib/english-order.ts";
import type { Triple } from "../../../lib/numbers.ts";
import { sameItems } from "../../../lib/same-items.ts";
import { HOME_FURNITURE_LIMIT } from "../world/action-budget.ts";

export interface Marker {
  kind: string;
  key: string;
  worldPosition: Triple;
}

/** As many as the room's actions that are offered at all. */
export const HOME_MARKER_LIMIT = HOME_FURNITURE_LIMIT;
const INSPECT_LIMIT = 4;
const PRIMARY_KINDS = ["bed", "sofa", "chair"];

const isPlant = ({ kind }: Marker) => kind === "plant" || kind === "watering";

function squaredGap({ worldPosition: a }: Marker, { worldPosition: b }: Marker): number {
  return (a[0] - b[0]) ** 2 + (a[1] - b[1]) ** 2 + (a[2] - b[2]) ** 2;
}

/** Frame after frame has the same dots, and collating them is most of the work. */
let last = { kinds: [] as string[], keys: [] as string[], order: [] as number[] };

function inStableOrder<Candidate extends Marker>(candidates: readonly Candidate[]): Candidate[] {
  const kinds = candidates.map(({ kind }) => kind);
  const keys = candidates.map(({ key }) => key);
  if (!sameItems(kinds, last.kinds) || !sameItems(keys, last.keys)) {
    const identities = candidates.map(({ kind, key }) => JSON.stringify([kind, key]));
    const order = [...candidates.keys()].sort((a, b) => englishOrder(identities[a], identities[b]));
    last = { kinds, keys, order };
  }
  return last.order.map((at) => candidates[at]);
}

/**
 * At most ten dots: one of each kind first, then the others, and plants in what places are left, as
 * far apart in the room as they can be.
 */
export function selectHomeMarkerCandidates<Candidate extends Marker>(
  candidates: readonly Candidate[],
  { overlaps }: { overlaps?(a: Candidate, b: Candidate): boolean } = {},
): Candidate[] {
  const sorted = inStableOrder(candidates);
  const selected: Candidate[] = [];
  function add(marker: Candidate): boolean {
    const inspected =
      marker.kind === "inspect" ? selected.filter(({ kind }) => kind === "inspect") : [];
    if (selected.length >= HOME_MARKER_LIMIT || inspected.length >= INSPECT_LIMIT) return false;
    if (selected.some((other) => other === marker || overlaps?.(marker, other))) return false;
    selected.push(marker);
    return true;
  }

  const others = sorted.filter((marker) => !isPlant(marker));
  const kinds = new Set([...PRIMARY_KINDS, ...others.map(({ kind }) => kind).sort()]);
  const groups = [...kinds].map((kind) => others.filter((marker) => marker.kind === kind));
  for (const group of groups) group.some(add);
  for (const group of groups) group.forEach(add);

  const plants = sorted.filter(isPlant).sort((a, b) => a.worldPosition[1] - b.worldPosition[1]);
  const added: Candidate[] = [];
  while (plants.length && selected.length < HOME_MARKER_LIMIT) {
    const gaps = plants.map((plant) => Math.min(...added.map((other) => squaredGap(plant, other))));
    const [farthest] = plants.splice(gaps.indexOf(Math.max(...gaps)), 1);
    if (add(farthest)) added.push(farthest);
  }
  return selected;
}
