import { readFileSync } from "node:fs";
import { join } from "node:path";
import { parseAst } from "vite";
import { filesBelow } from "../files-below.ts";
import { FOR_TESTS } from "../floors.ts";

const SOURCES = join(import.meta.dirname, "../../src");
const HAN = /\p{Script=Han}/u;
/** Stays as it is in every language. */
const BRAND = "曜汀";

/**
 * Modules whose Chinese is content or data, not interface text: names of rooms and people, words
 * that other systems use, and the boot, which carries its own translations.
 */
const CONTENT = [
  "localization/catalogs/",
  "localization/catalog-locales.ts",
  "ai-content-labels/",
  "branding/",
  "distribution/",
  "every-page/mobile-display-format.ts",
  // Answers to other pages, which translate them.
  "integrations/native-app/media/",
  "lib/game/motion/motion-catalog.ts",
  "lib/game/motion/studio-dances.ts",
  "lib/game/local-character-shared/",
  "lib/game/pets/habitat/activity-words.ts",
  "mobile-opening/body/furniture-categories.ts",
  "mobile-opening/boot/",
  "mobile-opening/feed/official-rooms.ts",
  "mobile-opening/feed/owner-story-data.ts",
  "mobile-opening/feed/room-presentation.ts",
  "mobile-opening/furniture/dots/hotspot-mode-labels.ts",
  "mobile-opening/furniture/world/calibrated-studio.ts",
  "mobile-opening/furniture/props/reviewed-objects.ts",
  // Why a flight, a room's furniture or a request failed: for diagnostics, and never shown.
  ...[
    "camera/",
    "service/social-error.ts",
    "world/baked-interactions.ts",
    "world/room-targets.ts",
  ].map((name) => `mobile-opening/furniture/${name}`),
  "mobile-opening/plaza/places/location-presentation.ts",
  // Why an answer about places was refused; the visitor reads one general sentence instead.
  ...["discovery-records", "location-feed", "shell-request", "viewer-location", "wire-fields"].map(
    (name) => `mobile-opening/plaza/places/${name}.ts`,
  ),
  "mobile-opening/feed/work-place.ts",
  "mobile-opening/scene/coplanar-floor-layers.ts",
  "mobile-opening/social/authors/author-catalog.ts",
  "mobile-opening/social/comments/community.ts",
  "web-app/",
];

export interface SourceText {
  text: string;
  /** File and line, for people. */
  place: string;
}

/** Every string of the page's code and markup that may be interface text or a message key. */
export function readSourceTexts(folder = SOURCES): {
  texts: SourceText[];
  strings: Set<string>;
} {
  const texts: SourceText[] = [];
  const strings = new Set<string>();
  const files = filesBelow(folder)
    .filter((file) => /\.(ts|html)$/.test(file) && !FOR_TESTS.test(file))
    .filter((file) => !CONTENT.some((start) => file.startsWith(start)));
  for (const file of files.sort()) {
    const source = readFileSync(join(folder, file), "utf8");
    const found = file.endsWith(".html") ? markupTexts(source) : codeTexts(source);
    for (const { text, at } of found) {
      strings.add(text);
      if (!HAN.test(text.replaceAll(BRAND, ""))) continue;
      const line = source.slice(0, at).split("\n").length;
      texts.push({ text, place: `src/${file}:${line}` });
    }
  }
  return { texts, strings };
}

interface Found {
  text: string;
  at: number;
}

function markupTexts(source: string): Found[] {
  const marks = source.matchAll(/data-ui-(?:text|aria-label|title|placeholder)="([^"]*)"/g);
  return Array.from(marks, (match) => ({ text: unescapeMarkup(match[1]), at: match.index }));
}

const unescapeMarkup = (text: string) =>
  text.replaceAll("&quot;", '"').replaceAll("&lt;", "<").replaceAll("&amp;", "&");

function codeTexts(source: string): Found[] {
  const found: Found[] = [];
  const visit = (node: unknown): void => {
    if (Array.isArray(node)) {
      for (const item of node) visit(item);
      return;
    }
    if (typeof node !== "object" || node === null) return;
    const { type, value, start } = node as { type?: string; value?: unknown; start: number };
    if (type === "Literal" && typeof value === "string") found.push({ text: value, at: start });
    if (type === "TemplateElement") {
      found.push({ text: (value as { cooked: string }).cooked, at: start });
    }
    Object.values(node).forEach(visit);
  };
  visit(parseAst(source, { lang: "ts" }));
  return found;
}
