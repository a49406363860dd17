import { createElement, type IconNode } from "lucide";
import { holdInert } from "../../lib/inert-holds.ts";
import { focusQuietly } from "../../lib/quiet-focus.ts";
import { setUiAttribute, setUiText } from "../../localization/ui-text.ts";

/** Attributes by name; `text` and `label` are source texts, kept in the display locale. */
type Description = Record<string, string | number | boolean | undefined> & {
  text?: string;
  label?: string;
};

export function el<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  className: string,
  { text, label, ...attributes }: Description = {},
  ...children: (Node | string)[]
): HTMLElementTagNameMap[Tag] {
  const element = document.createElement(tag);
  if (className) element.className = className;
  if (tag === "button") element.setAttribute("type", "button");
  for (const [name, value] of Object.entries(attributes)) {
    if (value !== undefined) element.setAttribute(name, String(value));
  }
  if (text) setUiText(element, text);
  if (label) setUiAttribute(element, "aria-label", label);
  element.append(...children);
  return element;
}

export const icon = (shape: IconNode) =>
  createElement(shape, { class: "icon", "aria-hidden": "true" });

/** Writes those data attributes that differ: every write restyles, and observers hear it. */
export function mark(element: HTMLElement, data: Record<string, string | number | boolean>): void {
  for (const [name, value] of Object.entries(data)) {
    if (element.dataset[name] !== String(value)) element.dataset[name] = String(value);
  }
}

/** What stands for a person without a portrait. */
export const initialOf = (name: string) => [...name][0] ?? "";

export const focusInPlace = (element: HTMLElement | null | undefined) =>
  element && focusQuietly(element);

/** Makes the dialog's siblings inert. Returns what gives each the state that it had. */
export function isolate(dialog: HTMLElement): () => void {
  const siblings = [...dialog.parentElement!.children] as HTMLElement[];
  return holdInert(siblings.filter((sibling) => sibling !== dialog));
}
