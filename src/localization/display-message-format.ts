import { IntlMessageFormat } from "intl-messageformat";

export {
  CatalogReleaseError,
  copyDefinitions,
  validateCatalogCompatibility,
  validateCatalogManifest,
  validateMessage,
} from "./catalog-format.ts";

const MAX_FORMATTERS = 200;
/** The oldest formatter goes first, however often it is used. */
const formatters = new Map<string, IntlMessageFormat>();

function formatterFor(locale: string, text: string): IntlMessageFormat {
  const key = JSON.stringify([locale, text]);
  let formatter = formatters.get(key);
  if (!formatter) {
    formatter = new IntlMessageFormat(text, locale);
    formatters.set(key, formatter);
    if (formatters.size > MAX_FORMATTERS) formatters.delete(formatters.keys().next().value!);
  }
  return formatter;
}

/** The message for display, or null when it cannot be formatted; never throws. */
export function format(locale: string, text: unknown, values?: unknown): string | null {
  if (typeof text !== "string") return null;
  try {
    const copy: Record<string, string | number> = Object.create(null);
    for (const [name, value] of Object.entries(values ?? {})) {
      if (typeof value !== "string" && !Number.isFinite(value)) return null;
      copy[name] = value as string | number;
    }
    const formatted = formatterFor(locale, text).format(copy);
    return typeof formatted === "string" ? formatted : null;
  } catch {
    return null;
  }
}
