import { readStaticDisplayError, resolvedShellLocale } from "../shell-display-locale.ts";
import type { DisplayLocale } from "./locales.ts";
import { ui } from "./ui-text.ts";

/** What keeps a node up to date: its text under "", an attribute under its name. */
type NodeBindings = Map<string, () => void>;

const bindings = new WeakMap<Element, NodeBindings>();
/** Weak, so that a bound node that has left the page can go. */
const boundNodes = new Set<WeakRef<Element>>();

globalThis.window?.addEventListener("marquil:display-locale-changed", () => {
  for (const reference of boundNodes) {
    const node = reference.deref();
    if (!node) boundNodes.delete(reference);
    else for (const write of bindings.get(node)!.values()) write();
  }
});

function bind(node: Element, slot: string, write: () => void): void {
  let slots = bindings.get(node);
  if (!slots) {
    slots = new Map();
    bindings.set(node, slots);
    boundNodes.add(new WeakRef(node));
  }
  slots.set(slot, write);
  write();
}

/** Writes `render()` as the node's text, now and at every change of the display locale. */
export function bindText(node: Element, render: () => string): void {
  node.removeAttribute("data-ui-text");
  bind(node, "", () => {
    node.textContent = render();
  });
}

/** The same for an attribute. */
export function bindAttribute(node: Element, attribute: string, render: () => string): void {
  node.removeAttribute(`data-ui-${attribute}`);
  bind(node, attribute, () => node.setAttribute(attribute, render()));
}

/** Writes text that is never translated, and ends what else wrote the node's text. */
export function literalText(node: Element, text: string): void {
  bindings.get(node)?.delete("");
  node.removeAttribute("data-ui-text");
  node.textContent = text;
}

/** The display locale, for dates, numbers and place names. */
export function displayLocale(): DisplayLocale {
  return resolvedShellLocale();
}

/** Shows the translated message that the error is marked with, or else `text`. */
export function bindStaticDisplayError(node: Element, error: unknown, text: string): void {
  const authored = readStaticDisplayError(error);
  if (authored) bindText(node, () => ui(authored.source, authored.values));
  else bindText(node, () => ui(text));
}
