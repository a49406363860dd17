import { createElement, type IconNode } from "lucide";
import { localizeStatic } from "./ui-text.ts";

/** The markup of an icon in the page's own stroke. */
export function icon(drawing: IconNode, className = ""): string {
  return createElement(drawing, { class: `icon ${className}`.trim(), "aria-hidden": "true" })
    .outerHTML;
}

/** The element that our own markup describes, its marked texts following the display locale. */
export function build<T extends HTMLElement = HTMLElement>(markup: string, owner = document): T {
  const holder = owner.createElement("div");
  holder.innerHTML = markup;
  localizeStatic(holder);
  return holder.firstElementChild as T;
}
