/**
 * The text port of the page: code names every text by its zh-CN source and leaves lookup,
 * formatting and following the display locale to this module.
 */
export type UiValues = Record<string, string | number>;

/** The text for a zh-CN source in the display locale, with `{name}` placeholders filled in. */
export function ui(source: string, values: UiValues = {}): string {
  return source.replace(/\{(\w+)\}/g, (whole, name: string) => String(values[name] ?? whole));
}

/** Writes `ui(source, values)` as the element's text and keeps it in the display locale. */
export function setUiText(element: Element, source: string, values?: UiValues): void {
  element.textContent = ui(source, values);
  if (source) element.setAttribute("data-ui-text", source);
  else element.removeAttribute("data-ui-text");
}

/** The same for an attribute, mostly `aria-label` or `title`. */
export function setUiAttribute(
  element: Element,
  attribute: string,
  source: string,
  values?: UiValues,
): void {
  element.setAttribute(attribute, ui(source, values));
  element.setAttribute(`data-ui-${attribute}`, source);
}
