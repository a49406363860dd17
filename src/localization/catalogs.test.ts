import { createHash } from "node:crypto";
import { describe, expect, test } from "vitest";
import { readCatalogs, releaseFiles, releaseManifest } from "../../build/localization/catalogs.ts";
import { readSourceTexts } from "../../build/localization/source-texts.ts";
import { createCatalogReleaseLoader } from "./catalog-release.ts";
import { supportedLocales } from "./locales.ts";

const catalogs = readCatalogs();
const files = releaseFiles(catalogs);

describe("the release that is part of the app", () => {
  const loader = createCatalogReleaseLoader({
    baselineManifest: releaseManifest(catalogs),
    definitions: catalogs.definitions,
    clientContractVersion: 1,
    loadBaselineResource: ({ path }) => new TextEncoder().encode(files.get(path)),
  });

  test.each(supportedLocales)("is whole and sound in %s", async (locale) => {
    const messages = await loader.loadMessages(locale);
    expect(Object.keys(messages)).toHaveLength(catalogs.owner.size);
  });
});

test("every namespace keeps one order of keys in all locales", () => {
  for (const namespace of catalogs.namespaces) {
    const order = digestOfKeys(namespace, "zh-CN");
    for (const locale of supportedLocales) {
      expect(digestOfKeys(namespace, locale), `${namespace} in ${locale}`).toBe(order);
    }
  }
});

function digestOfKeys(namespace: string, locale: string): string {
  const keys = Object.keys(catalogs.messages(namespace, locale));
  return createHash("sha256").update(keys.join("\n")).digest("hex");
}

test("a translation ends with an ellipsis exactly when its source does", () => {
  const differing = catalogs.namespaces.flatMap((namespace) =>
    supportedLocales.flatMap((locale) =>
      Object.entries(catalogs.messages(namespace, "zh-CN"))
        .filter(
          ([key, text]) =>
            text.endsWith("…") !== catalogs.messages(namespace, locale)[key].endsWith("…"),
        )
        .map(([key]) => `${locale} ${key}`),
    ),
  );
  expect(differing).toEqual([]);
});

test("a text that several screens share has the message of the one that it was written for", () => {
  const owners = {
    重试: "web.common.retry",
    宽: "image_media.width",
    更换: "publication_profile.change",
    更换图片: "house_create.change_image",
    地点: "plaza_roam.location_253ac66f",
  };
  for (const [text, key] of Object.entries(owners)) {
    expect(catalogs.aliases.get(text), text).toBe(key);
  }
});

test("every text that the page's code shows has a message", () => {
  const missing = readSourceTexts()
    .texts.filter(({ text }) => !catalogs.aliases.has(text) && !catalogs.owner.has(text))
    .map(({ text, place }) => `${place} ${text}`);
  expect(missing).toEqual([]);
});
