import { canonicalLocale } from "../../localization/locales.ts";
import { resolvedShellLocale } from "../../localization/shell-display-locale.ts";
import { ownerStoryData } from "./owner-story-data.ts";
import type { OwnerStory } from "./plaza-rooms.ts";

const officialStories = new Map(
  ownerStoryData.stories.map((indices) => {
    const paragraphs = indices.map((index) => ownerStoryData.paragraphs[index]!);
    return [paragraphs.map(({ source }) => source).join("\n"), paragraphs] as const;
  }),
);

/** The text of an owner's story; official example stories come in the display language. */
export function officialOwnerStoryText(
  story: Partial<OwnerStory> | null | undefined,
  locale: string = resolvedShellLocale(),
): string {
  const text = typeof story?.text === "string" ? story.text : "";
  const paragraphs = story?.source === "generated_seed" ? officialStories.get(text) : undefined;
  const language = canonicalLocale(locale) ?? "en-US";
  if (!paragraphs || language === "zh-CN") return text;
  return paragraphs
    .map(({ source, translations }) => translations[language] ?? translations["en-US"] ?? source)
    .join("\n");
}
