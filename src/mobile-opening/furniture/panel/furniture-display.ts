import { releaseFromLanguage } from "../../../localization/display-language.ts";
import { setUiAttribute, setUiText } from "../../../localization/ui-text.ts";

export type FurnitureDisplay = ReturnType<typeof createFurnitureDisplay>;

/** Writes source texts and keeps them in the display locale. A text that stands is not written again. */
export function createFurnitureDisplay() {
  /** By element and attribute; "" is the element's text. */
  const written = new Map<Element, Map<string, string>>();
  let disposed = false;

  function isNew(element: Element, slot: string, text: string): boolean {
    const slots = written.get(element) ?? new Map<string, string>();
    if (disposed || slots.get(slot) === text) return false;
    written.set(element, slots.set(slot, text));
    return true;
  }

  function forget(element: Element) {
    for (const slot of written.get(element)?.keys() ?? []) releaseFromLanguage(element, slot);
    written.delete(element);
  }

  return {
    sourceText(element: Element, text: string) {
      if (isNew(element, "", text)) setUiText(element, text);
    },
    sourceAttribute(element: Element, attribute: string, text: string) {
      if (isNew(element, attribute, text)) setUiAttribute(element, attribute, text);
    },
    forget,
    dispose() {
      disposed = true;
      for (const element of written.keys()) forget(element);
    },
  };
}
