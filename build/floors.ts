import { readFileSync } from "node:fs";
import { join, posix } from "node:path";
import { filesBelow } from "./files-below.ts";

const opening = (...folders: string[]) => folders.map((folder) => `mobile-opening/${folder}`);

/** The resident's two engines, which the rest of `presence/` reaches through its `engines/` only. */
const engines = opening(
  "adaptive",
  "published-floor",
  "grounded-navigation",
  "navigation",
  "legacy-human",
);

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
  ...engines,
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

function faultOf(path: string, target: string): string | undefined {
  const [own, its] = [floorOf(path) ?? "", floorOf(target) ?? ""];
  if (floors.indexOf(its) < floors.indexOf(own)) return "which stands above it";
  const [presence, door] = opening("presence", "presence/engines");
  const isPastDoor = own === presence && !path.startsWith(`${door}/`) && engines.includes(its);
  return isPastDoor ? `past src/${door}` : undefined;
}

/** What is wrong with the imports of the module at this path below `src/`, a sentence each. */
export function importFaults(path: string, source: string): string[] {
  if (!floorOf(path)) return [`src/${path} lies on no floor: add its folder to build/floors.ts`];
  const imports = source.matchAll(/(?:from |import |import\(\s*)"(\.[^"]*)"/g);
  return Array.from(imports).flatMap(([, to]) => {
    const target = posix.join(posix.dirname(path), to);
    const fault = faultOf(path, target);
    return fault ? `src/${path} imports ${posix.join("src", target)}, ${fault}` : [];
  });
}

/** Tests, and what only tests import, may reach anywhere. */
export const FOR_TESTS = /\.(test|fixture|d)\.ts$|(^|\/)(testing\/|test-[^/]*$)/;

export function houseFaults(folder = join(import.meta.dirname, "../src")): string[] {
  return filesBelow(folder)
    .filter((path) => path.endsWith(".ts") && !FOR_TESTS.test(path))
    .flatMap((path) => importFaults(path, readFileSync(join(folder, path), "utf8")));
}
