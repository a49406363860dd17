import { readdirSync, readFileSync } from "node:fs";
import { join, posix } from "node:path";

const opening = (...folders: string[]) => folders.map((folder) => `mobile-opening/${folder}`);

/**
 * The folders of `src/` from the top of the house down: each may import only from those after it,
 * types included. A file belongs to the longest of these paths that it lies in.
 */
export const floors = [
  "web-app",
  "roam",
  "integrations",
  ...opening("boot"),
  "mobile-opening",
  ...opening("home", "startup"),
  ...opening("plaza", "studies"),
  ...opening("ambience", "furniture"),
  ...opening("presence", "social"),
  ...opening("adaptive"),
  ...opening("published-floor", "grounded-navigation", "navigation", "legacy-human"),
  ...opening("room-model", "body"),
  ...opening("feed", "scene"),
  ...opening("geometry", "room-files", "reads"),
  "mobile",
  "ai-content-labels",
  "lib/game",
  "optional-assets",
  "scene-assets",
  "every-page",
  "localization",
  "distribution",
  "branding",
  "lib",
];

/** The folder of the list that this path below `src/` belongs to. */
function floorOf(path: string): string | undefined {
  // The opening page's own floor is its loose files only, so that a new folder must take its place.
  if (posix.dirname(path) === "mobile-opening") return "mobile-opening";
  return floors
    .filter((folder) => folder !== "mobile-opening" && path.startsWith(`${folder}/`))
    .sort((a, b) => b.length - a.length)[0];
}

/** What is wrong with the imports of the module at this path below `src/`, a sentence each. */
export function importFaults(path: string, source: string): string[] {
  const own = floorOf(path);
  if (!own) return [`src/${path} lies on no floor: add its folder to build/floors.ts`];
  const imports = source.matchAll(/(?:from |import |import\()"(\.[^"]*)"/g);
  return Array.from(imports, ([, to]) => posix.join(posix.dirname(path), to))
    .filter((target) => floors.indexOf(floorOf(target) ?? "") < floors.indexOf(own))
    .map((target) => `src/${path} imports ${posix.join("src", target)}, which stands above it`);
}

/** Tests, and what only tests import, may reach anywhere. */
export const FOR_TESTS = /\.(test|fixture|d)\.ts$|(^|\/)(testing\/|test-[^/]*$)/;

export function houseFaults(folder = join(import.meta.dirname, "../src")): string[] {
  return readdirSync(folder, { recursive: true, encoding: "utf8" })
    .map((path) => path.replaceAll("\\", "/"))
    .filter((path) => path.endsWith(".ts") && !FOR_TESTS.test(path))
    .flatMap((path) => importFaults(path, readFileSync(join(folder, path), "utf8")));
}
