import { readStaticDisplayError } from "./display-errors.ts";
import { keepInLanguage, releaseFromLanguage } from "./display-language.ts";
import type { DisplayLocale } from "./locales.ts";
import { resolvedShellLocale } from "./shell-display-locale.ts";
import { ui } from "./ui-text.ts";

/** Writes `render()` as the node's text, now and at every change of the display locale. */
export function bindText(node: Element, render: () => string): void {
  node.removeAttribute("data-ui-text");
  keepInLanguage(node, "", () => {
    node.textContent = render();
  });
}

/** The same for an attribute. */
export function bindAttribute(node: Element, attribute: string, render: () => string): void {
  node.removeAttribute(`data-ui-${attribute}`);
  keepInLanguage(node, attribute, () => node.setAttribute(attribute, render()));
}

/** Writes text that is never translated, and ends what else wrote the node's text. */
export function literalText(node: Element, text: string): void {
  releaseFromLanguage(node, "");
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
