import { expect, test } from "vitest";
import { supportedLocales } from "../../localization/locales.ts";
import { officialOwnerStoryText } from "./owner-stories.ts";
import { ownerStoryData } from "./owner-story-data.ts";

test("official example stories come in every display language, all other stories as written", () => {
  const paragraphs = ownerStoryData.stories[0]!.map((index) => ownerStoryData.paragraphs[index]!);
  const story = paragraphs.map((paragraph) => paragraph.source).join("\n");
  const shown = (locale: string, members = {}) =>
    officialOwnerStoryText({ text: story, source: "generated_seed", ...members }, locale);
  expect(shown("fr-FR")).toBe(
    paragraphs.map(({ translations }) => translations["fr-FR"]).join("\n"),
  );
  expect(new Set(supportedLocales.map((locale) => shown(locale))).size).toBe(12);
  expect(shown("xx")).toBe(shown("en-US"));
  expect(shown("fr-FR", { text: `${story} ` })).toBe(`${story} `);
  expect(shown("fr-FR", { source: "authored" })).toBe(story);
  expect(officialOwnerStoryText(undefined, "fr-FR")).toBe("");
});
