import type { PerspectiveCamera, Vector3 } from "three";
import { sameItems } from "../../../lib/same-items.ts";
import type { FurnitureAction } from "../world/furniture-action.ts";
import { createDotButtons } from "./dot-buttons.ts";
import { createDotEntrance, createDotIntros } from "./dot-entrance.ts";
import { type DotEntry, type DotPlacement, hideDot, keepOwnInput, placeDot } from "./dot-entry.ts";
import {
  type DotWorld,
  faceInLayer,
  type MarkerCandidate,
  projectDot,
  watchArea,
} from "./dot-projection.ts";
import { type HotspotMode, isHotspotMode } from "./hotspot-mode.ts";
import { selectHomeMarkerCandidates } from "./marker-density.ts";

export interface HomeAffordancesOptions {
  container: HTMLElement;
  /** The canvas, where it doesn't fill the container. */
  surface?: HTMLElement;
  camera: PerspectiveCamera;
  getWorld(): DotWorld | undefined;
  canInteract?(): boolean;
  onAction(kind: string, target: FurnitureAction | undefined): void;
  /** The resident's, in the world; the vector is overwritten. */
  getFace?(): Vector3 | undefined;
  /** Asked only of furniture whose dot would lie on that face. */
  usesFurniture?(target: FurnitureAction): boolean;
  /** Milliseconds. */
  now?(): number;
  /** No dot stands on the catalogue's word alone. */
  requireTargets?: boolean;
}

/** True for each kind that is on offer. */
export interface DotAvailability {
  /** Narrows the offer to these binding ids or action ids. */
  actions?: Readonly<Record<string, unknown>>;
  chairLabel?: string;
  plantState?: string;
  [kind: string]: unknown;
}

interface Offer {
  world: DotWorld | undefined;
  kinds: ReadonlySet<string>;
  actions?: ReadonlySet<string>;
}

export type HomeAffordances = ReturnType<typeof createHomeAffordances>;

/** Two dots closer than this are never shown together; CSS pixels. */
const CROWDING = 14;

const overlaps = (a: MarkerCandidate, b: MarkerCandidate) =>
  Math.hypot(a.x - b.x, a.y - b.y) < CROWDING;

const isSameMarker = (a: MarkerCandidate, b: MarkerCandidate) =>
  a.entry === b.entry &&
  a.key === b.key &&
  a.x === b.x &&
  a.y === b.y &&
  sameItems(a.worldPosition, b.worldPosition);

/** Who is shown of the dots that fit. While the view and the room rest, the answer is the last one. */
function createSelection() {
  let last: { candidates: MarkerCandidate[]; selected: MarkerCandidate[] } | undefined;
  return (candidates: MarkerCandidate[]) => {
    const isSame =
      last?.candidates.length === candidates.length &&
      last.candidates.every((before, at) => isSameMarker(before, candidates[at]));
    if (!last || !isSame)
      last = { candidates, selected: selectHomeMarkerCandidates(candidates, { overlaps }) };
    return last.selected;
  };
}

const trueKeys = (record: Readonly<Record<string, unknown>>) =>
  new Set(Object.keys(record).filter((key) => record[key] === true));

/** Neighbouring buttons overlap where their dots don't, so a pointer belongs to the nearest dot. */
function nearestDot(layer: HTMLElement, entries: readonly DotEntry[], click: MouseEvent) {
  const box = layer.getBoundingClientRect();
  const x = ((click.clientX - box.left) * layer.clientWidth) / box.width;
  const y = ((click.clientY - box.top) * layer.clientHeight) / box.height;
  const hits = entries.flatMap((entry) => {
    const { placement: at } = entry;
    const isHit = at && Math.abs(at.x - x) <= at.width / 2 && Math.abs(at.y - y) <= at.height / 2;
    return isHit ? [{ entry, distance: Math.hypot(at.x - x, at.y - y) }] : [];
  });
  return hits.sort((a, b) => a.distance - b.distance).at(0)?.entry;
}

/** The dots over the room: real buttons, projected anew for every drawn frame. */
export function createHomeAffordances(options: HomeAffordancesOptions) {
  const { container: layer, camera, getWorld, canInteract = () => true } = options;
  const page = layer.ownerDocument;
  const life = new AbortController();
  const { signal } = life;
  const buttons = createDotButtons(layer, activate);
  const entrance = createDotEntrance(layer, options.now ?? (() => performance.now()));
  const intros = createDotIntros(page.defaultView);
  const select = createSelection();
  let mode: HotspotMode = "dots";
  let offer: Offer = { world: undefined, kinds: new Set() };
  let targetsWorld: DotWorld | undefined;
  let returning: { id: string; from: Element | null } | undefined;
  const currentArea = watchArea(layer, options.surface, signal);

  const isOpen = () => getWorld() === offer.world && !page.hidden && canInteract();

  function candidatesIn(world: DotWorld): MarkerCandidate[] {
    let area = currentArea();
    if (!area) {
      // A hidden layer has no size.
      setLayerShown(true);
      area = currentArea();
    }
    if (!area) return [];
    camera.updateMatrixWorld();
    const face = faceInLayer(options.getFace?.(), camera, area);
    const view = { world, camera, area, face, usesFurniture: options.usesFurniture };
    const candidates = buttons.entries.map((entry) => {
      const target = world === targetsWorld ? entry.target : undefined;
      const needsTarget = options.requireTargets || entry.legacyInstance === undefined;
      if (!offer.kinds.has(entry.kind) || (needsTarget && !target)) return undefined;
      if (offer.actions && !offer.actions.has(target?.bindingId ?? target?.id ?? ""))
        return undefined;
      return projectDot(entry, target, view);
    });
    return candidates.filter((candidate) => candidate !== undefined);
  }

  function setLayerShown(isShown: boolean) {
    if (layer.inert === isShown) layer.hidden = layer.inert = !isShown;
  }

  function show(selected: readonly MarkerCandidate[], world: DotWorld | undefined) {
    for (const entry of buttons.entries) {
      if (entry.placement && !selected.some((chosen) => chosen.entry === entry)) hideDot(entry);
    }
    for (const candidate of selected) {
      placeDot(candidate.entry, candidate);
      if (mode === "dots") intros.play(candidate.entry);
    }
    setLayerShown(selected.length > 0);
    entrance.sample(world, selected.length > 0);
    if (selected.length) endReturn();
  }

  function endReturn() {
    if (!returning) return;
    const { id, from } = returning;
    returning = undefined;
    const dot = buttons.entries.find(({ placement, target }) => placement && target?.id === id);
    // The visitor may have gone on meanwhile.
    if (page.activeElement === from) dot?.button.focus({ preventScroll: true });
  }

  function update() {
    if (signal.aborted) return;
    const world = getWorld();
    intros.follow(world, buttons.entries);
    const isOffered = world && mode !== "hidden" && offer.kinds.size > 0 && isOpen();
    const isReachable = isOffered && !layer.parentElement?.closest("[inert]");
    // Asked without candidates too, or it would keep the last ones, and with them their room.
    show(select(isReachable ? candidatesIn(world) : []), world);
  }

  function activate(clicked: DotEntry, click: MouseEvent) {
    // Something may have covered the room between the press and the click.
    update();
    if (signal.aborted || !clicked.placement) return;
    const { kind, target } =
      (click.detail > 0 && nearestDot(layer, buttons.entries, click)) || clicked;
    options.onAction(kind, target);
  }

  layer.classList.add("home-affordances");
  layer.dataset.displayMode = mode;
  keepOwnInput(layer);
  page.addEventListener("visibilitychange", update, { signal });
  show([], undefined);

  return {
    /** Holds for the present world only, as do the targets. */
    setAvailable(next: DotAvailability = {}) {
      if (signal.aborted) return;
      const [world, kinds] = [getWorld(), trueKeys(next)];
      if (world !== offer.world || !kinds.size) show([], world);
      offer = { world, kinds, actions: next.actions && trueKeys(next.actions) };
      for (const entry of buttons.entries) if (!kinds.has(entry.kind)) hideDot(entry);
      if (next.chairLabel !== undefined) buttons.nameChairs(next.chairLabel);
      buttons.namePlants(kinds.has("plant") && next.plantState === "watering");
    },
    setChairLabel: buttons.nameChairs,
    beginEntrance(sceneKey: unknown): boolean {
      const world = getWorld();
      if (signal.aborted || sceneKey === undefined || !world) return false;
      if (!entrance.begin(sceneKey, world)) return false;
      update();
      return true;
    },
    update,
    get displayMode() {
      return mode;
    },
    setDisplayMode(next: unknown): boolean {
      if (signal.aborted || !isHotspotMode(next)) return false;
      layer.dataset.displayMode = mode = next;
      update();
      return true;
    },
    setTargets(actions: readonly FurnitureAction[] = []) {
      if (signal.aborted) return;
      targetsWorld = getWorld();
      buttons.assign(actions);
      update();
    },
    /** The keyboard goes to this action's dot, if that is among the next ones to be shown. */
    takeFocusBack(id: string) {
      returning = { id, from: page.activeElement };
    },
    /** Where a dot stands, while it is shown. */
    anchor(kind: string, id?: string): DotPlacement | undefined {
      const isAsked = ({ key, target }: DotEntry) =>
        id === undefined || [key, target?.id].includes(id);
      const placement = buttons.entries.find(
        (entry) => entry.kind === kind && isAsked(entry),
      )?.placement;
      return placement && isOpen() ? { ...placement } : undefined;
    },
    dispose() {
      life.abort();
      show([], undefined);
      intros.follow(undefined, []);
      buttons.dispose();
      offer = { world: undefined, kinds: new Set() };
      targetsWorld = undefined;
    },
  };
}
