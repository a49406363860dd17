/**
 * The text port of the page: code names every text by its zh-CN source and leaves lookup,
 * formatting and following the display locale to this module.
 */
import type { MessageValues } from "./compiled-message.ts";
import { keepInLanguage, releaseFromLanguage, translate } from "./display-language.ts";

export type UiValues = MessageValues;

const MARKED_ATTRIBUTES = ["aria-label", "title", "placeholder"];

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
  const mark = `data-ui-${attribute}`;
  element.setAttribute(mark, source);
  keepInLanguage(element, attribute, () => {
    if (element.getAttribute(mark) === source) element.setAttribute(attribute, ui(source, values));
  });
}

/** Translates the marked texts and attributes below `root` and keeps them in the display locale. */
export function localizeStatic(root: ParentNode): void {
  for (const element of root.querySelectorAll("[data-ui-text]")) {
    setUiText(element, element.getAttribute("data-ui-text")!);
  }
  for (const attribute of MARKED_ATTRIBUTES) {
    for (const element of root.querySelectorAll(`[data-ui-${attribute}]`)) {
      setUiAttribute(element, attribute, element.getAttribute(`data-ui-${attribute}`)!);
    }
  }
}

/**
 * The markup with its marked texts and attributes in the display locale. The browser's own parser
 * and serialiser write them, so that no translation can become markup.
 */
export function uiMarkup(markup: string): string {
  const template = document.createElement("template");
  template.innerHTML = markup;
  for (const element of template.content.querySelectorAll("*")) {
    const source = element.getAttribute("data-ui-text");
    if (source) element.textContent = ui(source);
    for (const attribute of MARKED_ATTRIBUTES) {
      const text = element.getAttribute(`data-ui-${attribute}`);
      if (text) element.setAttribute(attribute, ui(text));
    }
  }
  return template.innerHTML;
}
