import { expect, onTestFinished, test, vi } from "vitest";
import { buildDistribution } from "../distribution/build-distribution.ts";
import { canonicalLocale, resolveDisplayPreference } from "./locales.ts";
import { committedRequestLocale } from "./request-locale.ts";

test.each([
  [" EN_us ", "en-US"],
  ["in", "id-ID"],
  ["in-Latn-ID", "id-ID"],
  ["zh-Hant-TW", "zh-CN"],
  ["de-CH-1996", "de-DE"],
  ["english", null],
  ["fil-PH", null],
  ["", null],
  [7, null],
])("the tag %j stands for %s", (tag, locale) => {
  expect(canonicalLocale(tag)).toBe(locale);
});

test.each([
  ["fr", "fr-FR"],
  ["xx", "en-US"],
  ["system", "pt-BR"],
  [null, "pt-BR"],
])("the preference %j gives %s on a Portuguese device", (preference, locale) => {
  const device = { languages: ["gl-ES", "pt-PT", "en-GB"], language: "es" };
  expect(resolveDisplayPreference(preference, device)).toBe(locale);
});

test("requests speak the distribution's language, not the device's, until the shell commits one", () => {
  onTestFinished(() => void vi.unstubAllGlobals());
  vi.stubGlobal("window", { navigator: { language: "th" } });
  expect(committedRequestLocale()).toBe(buildDistribution.language);
  vi.stubGlobal("window", { __MARQUIL_DISPLAY_COMMIT__: { locale: "ko", mode: "system" } });
  expect(committedRequestLocale()).toBe("ko-KR");
});
