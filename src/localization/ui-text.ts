/**
 * The text port of the page: code names every text by its zh-CN source and leaves lookup,
 * formatting and following the display locale to this module.
 */
import type { MessageValues } from "./compiled-message.ts";
import {
  hasMessage,
  isKeptInLanguage,
  keepInLanguage,
  releaseFromLanguage,
  translate,
} from "./display-language.ts";

export type UiValues = MessageValues;

/** What markup can mark: "" is the element's text, the others are attributes. */
const MARKED_SLOTS = ["", "aria-label", "title", "placeholder"];

const markOf = (slot: string) => `data-ui-${slot || "text"}`;

function* marksBelow(root: ParentNode): Generator<[element: Element, slot: string]> {
  for (const slot of MARKED_SLOTS) {
    for (const element of root.querySelectorAll(`[${markOf(slot)}]`)) yield [element, slot];
  }
}

function write(element: Element, slot: string, text: string): void {
  if (slot) element.setAttribute(slot, text);
  else element.textContent = text;
}

/** The text for a zh-CN source in the display locale, with `{name}` placeholders filled in. */
export function ui(source: string, values?: UiValues): string {
  return source && translate(source, values);
}

/** Writes `ui(source, values)` as the element's text and keeps it in the display locale. */
export function setUiText(element: Element, source: string, values?: UiValues): void {
  if (!source) {
    releaseFromLanguage(element, "");
    element.removeAttribute("data-ui-text");
    element.textContent = "";
    return;
  }
  element.setAttribute("data-ui-text", source);
  keepInLanguage(element, "", () => {
    // Code that writes a literal over a marked text first removes its mark.
    if (element.getAttribute("data-ui-text") === source) element.textContent = ui(source, values);
  });
}

/** The same for an attribute, mostly `aria-label` or `title`. */
export function setUiAttribute(
  element: Element,
  attribute: string,
  source: string,
  values?: UiValues,
): void {
  const mark = markOf(attribute);
  element.setAttribute(mark, source);
  keepInLanguage(element, attribute, () => {
    if (element.getAttribute(mark) === source) element.setAttribute(attribute, ui(source, values));
  });
}

/**
 * Keeps the marked texts and attributes below `root` in the display locale, unless code already
 * does. A mark without a message leaves what stands there, which the boot may have translated.
 */
export function localizeStatic(root: ParentNode): void {
  for (const [element, slot] of marksBelow(root)) {
    if (isKeptInLanguage(element, slot)) continue;
    keepInLanguage(element, slot, () => {
      const source = element.getAttribute(markOf(slot));
      if (source && hasMessage(source)) write(element, slot, ui(source));
    });
  }
}

/**
 * The markup with its marked texts and attributes in the display locale. The browser's own parser
 * and serialiser write them, so that no translation can become markup.
 */
export function uiMarkup(markup: string): string {
  const template = document.createElement("template");
  template.innerHTML = markup;
  for (const [element, slot] of marksBelow(template.content)) {
    const source = element.getAttribute(markOf(slot));
    if (source) write(element, slot, ui(source));
  }
  return template.innerHTML;
}
