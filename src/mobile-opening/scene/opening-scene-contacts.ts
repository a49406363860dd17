import type { ModelGestures } from "./input/scene-gestures.ts";

export interface SceneContacts {
  /** True while the fingers on the page belong to no single gesture; gestures stay blocked until all lift. */
  readonly mixed: boolean;
  clear(): void;
  dispose(): void;
}

export interface SceneContactsOptions {
  document: Document;
  /** The room, where one finger orbits and two pinch. */
  surface: Element;
  /** The strip where a swipe changes the room. */
  navigation: Element;
  getOrbit(): Pick<ModelGestures, "cancelTap" | "reset" | "adoptContacts"> | null | undefined;
  getFeed(): { reset(): void } | null | undefined;
  resetGestures?(): void;
  onMixedChange?(mixed: boolean): void;
  now?(): number;
}

type ContactOwner = "model" | "feed" | "other";

interface SceneContact {
  id: number;
  x: number;
  y: number;
  time: number;
  owner: ContactOwner;
}

const CONTROLS = "button, a, input, select, textarea, summary, [role='button'], [data-own-input]";
/** How long clicks stay dead after the fingers of an adopted pinch have moved or lifted, in ms. */
const CLICK_SUPPRESSION_MS = 500;

/**
 * Decides, before any element sees a touch, who owns several fingers at once. A second finger always
 * belongs to the camera: it can neither commit a room swipe nor make a tap. Two fingers that are not
 * both on the room become one pinch there; any other mixture blocks all gestures until it ends.
 */
export function bindOpeningSceneContacts({
  document,
  surface,
  navigation,
  getOrbit,
  getFeed,
  resetGestures,
  onMixedChange,
  now = () => performance.now(),
}: SceneContactsOptions): SceneContacts {
  const contacts = new Map<number, SceneContact>();
  const listeners = new AbortController();
  let adopted = false;
  let mixed = false;
  let suppressedUntil = 0;

  function setMixed(next: boolean) {
    if (mixed === next) return;
    mixed = next;
    onMixedChange?.(next);
  }

  function clear() {
    contacts.clear();
    adopted = false;
    setMixed(false);
  }

  function suppressClicks() {
    suppressedUntil = now() + CLICK_SUPPRESSION_MS;
  }

  function ownerOf(target: EventTarget | null): ContactOwner {
    if (!(target instanceof Element)) return "other";
    if (surface.contains(target)) {
      const control = target.closest(CONTROLS);
      return !control || control.classList.contains("home-affordance") ? "model" : "other";
    }
    return navigation.contains(target) ? "feed" : "other";
  }

  /** Hands two scene fingers to the orbit as one pinch. */
  function adopt(event: PointerEvent): boolean {
    getFeed()?.reset();
    getOrbit()?.reset();
    setMixed(false);
    if (!getOrbit()?.adoptContacts([...contacts.values()])) return false;
    adopted = true;
    suppressClicks();
    event.preventDefault();
    event.stopPropagation();
    return true;
  }

  function down(event: PointerEvent) {
    if (event.pointerType === "mouse") return;
    if (event.isPrimary) clear();
    const { pointerId: id, clientX: x, clientY: y, timeStamp: time } = event;
    const owner = ownerOf(event.target);
    contacts.set(id, { id, x, y, time, owner });
    if (owner !== "model") getOrbit()?.cancelTap();
    if (contacts.size < 2) return;
    const owners = new Set([...contacts.values()].map((contact) => contact.owner));
    if (contacts.size === 2 && !owners.has("other")) {
      // The orbit makes its own pinch of two fingers on the room.
      if (!owners.has("feed") || adopt(event)) return;
    }
    if (adopted || owners.size > 1 || contacts.size > 2) {
      setMixed(true);
      resetGestures?.();
    }
  }

  function move(event: PointerEvent) {
    const contact = contacts.get(event.pointerId);
    if (!contact) return;
    contact.x = event.clientX;
    contact.y = event.clientY;
    contact.time = event.timeStamp;
    if (adopted) suppressClicks();
  }

  function end(event: PointerEvent) {
    if (!contacts.delete(event.pointerId)) return;
    if (adopted) suppressClicks();
    if (contacts.size === 0) clear();
  }

  function click(event: MouseEvent) {
    if (event.detail === 0 || now() >= suppressedUntil || ownerOf(event.target) === "other") return;
    event.preventDefault();
    event.stopImmediatePropagation();
  }

  const { signal } = listeners;
  const capture = { capture: true, passive: false, signal };
  document.addEventListener("pointerdown", down, capture);
  document.addEventListener("pointermove", move, capture);
  document.addEventListener("pointerup", end, capture);
  document.addEventListener("pointercancel", end, capture);
  document.addEventListener("click", click, capture);
  document.addEventListener("visibilitychange", () => document.hidden && clear(), { signal });
  document.defaultView?.addEventListener("blur", clear, { signal });
  document.defaultView?.addEventListener("pagehide", clear, { signal });

  return {
    get mixed() {
      return mixed;
    },
    clear,
    dispose() {
      listeners.abort();
      clear();
    },
  };
}
