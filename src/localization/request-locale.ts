import { buildDistribution } from "../distribution/build-distribution.ts";
import { canonicalMobileLocale } from "./catalog-locales.ts";
import type { DisplayLocale } from "./locales.ts";
import { committedShellLocale } from "./shell-display-locale.ts";

/**
 * The locale of requests and native notices: what the shell has committed, else the distribution's
 * language. The device's own language doesn't count until the shell commits it.
 */
export function committedRequestLocale(): DisplayLocale {
  return (
    canonicalMobileLocale(committedShellLocale()?.ui_locale) ??
    canonicalMobileLocale(buildDistribution.language) ??
    "en-US"
  );
}
