import { resolvedShellLocale } from "../../src/localization/shell-display-locale.ts";
import texts from "./texts.json" with { type: "json" };

/** The stand-in's own few texts; the page's catalogues know nothing of it. */
export const shellTexts = () => texts[resolvedShellLocale()];
