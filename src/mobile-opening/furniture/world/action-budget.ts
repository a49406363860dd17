import type { Object3D } from "three";
import { englishOrder } from "../../../lib/english-order.ts";
import type { FurnitureAction, FurnitureActionCapability } from "./furniture-action.ts";

export type CapabilityFor = (action: FurnitureAction) => FurnitureActionCapability | undefined;
type Order = (a: FurnitureAction, b: FurnitureAction) => number;

export const HOME_FURNITURE_LIMIT = 10;
export const HOME_PLANT_LIMIT = 2;
const OPTIONAL_LIMIT = 5;

const REST_KINDS = ["bed", "sofa", "chair"];
const PLANT_KINDS = ["plant", "watering"];
export const BASIC_FURNITURE_KINDS: readonly string[] = ["chair", "sofa", "bed", ...PLANT_KINDS];

/** Family, use and kinds, the families in their order. A room shows one prop for each use. */
const USES: readonly (readonly [family: string, use: string, ...kinds: string[]])[] = [
  ["rest", "sit", "sofa", "chair"],
  ["rest", "sleep", "bed"],
  ["photos", "photos", "album", "digital-album"],
  ["music", "audio", "gramophone", "cd-player", "radio"],
  ["music", "computer", "computer"],
  ["creative", "board", "original-board"],
  ["creative", "guestbook", "guestbook"],
  ["creative", "drawing", "graffiti"],
  ["care", "care", "watering", "plant"],
  ["reading", "reading", "existing-reader", "reading-book"],
  ["focus", "focus", "existing-focus", "focus-clock"],
  ["atmosphere", "lamp", "lamp"],
  ["atmosphere", "curtain", "curtain"],
];

function useOf({ kind }: FurnitureAction) {
  const [family, use] = USES.find((row) => row.includes(kind, 2)) ?? [`other:${kind}`, kind];
  const rank = USES.findIndex(([name]) => name === family);
  return { family, use, rank: rank < 0 ? USES.length : rank };
}

const stableKey = ({ kind, bindingId, id, sourceInstance }: FurnitureAction) =>
  JSON.stringify([kind, bindingId || id, sourceInstance]);
export const byStableKey: Order = (a, b) => englishOrder(stableKey(a), stableKey(b));

const pieceOf = (action: FurnitureAction) =>
  String(action.sourceInstance ?? action.anchorKey ?? action.id);
const byPiece: Order = (a, b) => englishOrder(pieceOf(a), pieceOf(b)) || byStableKey(a, b);

const isHidden = (node?: Object3D | null): boolean =>
  Boolean(node) && (!node?.visible || isHidden(node.parent));

function rankOptional(candidates: readonly FurnitureAction[], capabilityFor?: CapabilityFor) {
  const rows = candidates.map((action) => {
    const { state, operation, content } = capabilityFor?.(action) ?? {};
    const quality = action.command || state === "ready" ? 2 : Number(operation === true);
    const hidden = Number(isHidden(action.anchorNode));
    return { action, quality, hidden, content: Number(content === true), ...useOf(action) };
  });
  return rows.sort(
    (a, b) =>
      b.quality - a.quality ||
      a.rank - b.rank ||
      a.hidden - b.hidden ||
      b.content - a.content ||
      byStableKey(a.action, b.action),
  );
}

/** What the home shows, in order: a rest of each kind, five props, two plants, then more rests. */
export function selectHomeFurnitureActionBudget(
  candidates: readonly FurnitureAction[],
  { capabilityFor }: { capabilityFor?: CapabilityFor } = {},
): FurnitureAction[] {
  const chosen = new Set<FurnitureAction>();
  const [families, uses] = [new Set<string>(), new Set<string>()];
  function add(action: FurnitureAction | undefined) {
    if (!action || chosen.size >= HOME_FURNITURE_LIMIT) return;
    const { family, use } = useOf(action);
    chosen.add(action);
    families.add(family);
    uses.add(use);
  }
  const ofKinds = (...kinds: string[]) =>
    candidates.filter(({ kind }) => kinds.includes(kind)).sort(byPiece);

  const rests = REST_KINDS.map((kind) => ofKinds(kind));
  for (const [first] of rests) add(first);

  const optional = candidates.filter(({ kind }) => !BASIC_FURNITURE_KINDS.includes(kind));
  const ranked = rankOptional(optional, capabilityFor);
  const limit = chosen.size + OPTIONAL_LIMIT;
  for (const tier of [2, 1, 0]) {
    for (const needsNewFamily of [true, false]) {
      for (const { action, quality, family, use } of ranked) {
        const isNew = !uses.has(use) && !(needsNewFamily && families.has(family));
        if (quality === tier && isNew && chosen.size < limit) add(action);
      }
    }
  }

  const plants = ofKinds(...PLANT_KINDS).filter(
    (action, at, all) => all.findIndex((other) => pieceOf(other) === pieceOf(action)) === at,
  );
  for (const action of [...plants.slice(0, HOME_PLANT_LIMIT), ...rests.flat()]) add(action);
  return [...chosen];
}
