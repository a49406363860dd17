import { expect, test } from "vitest";
import { importFaults } from "./floors.ts";

test.each([
  ["down", "mobile-opening/home/room/a.ts", 'import { b } from "../../feed/b.ts";', 0],
  ["within a folder", "lib/game/a.ts", 'import { b } from "./pets/b.ts";', 0],
  ["a type from above", "mobile-opening/feed/a.ts", 'import type { B } from "../home/b.ts";', 1],
  ["later, from above", "lib/a.ts", 'await import("./game/b.ts");', 1],
  ["passed on from above", "localization/a.ts", 'export * from "../scene-assets/b.ts";', 1],
  ["past a door", "mobile-opening/presence/host/a.ts", 'import "../../adaptive/b.ts";', 1],
  ["behind it", "mobile-opening/presence/engines/a.ts", 'import "../../adaptive/b.ts";', 0],
  ["out of the sources", "lib/a.ts", 'import "../../sample-world/b.ts";', 1],
  ["in a folder without a floor", "mobile-opening/attic/a.ts", "", 1],
])("an import %s", (_, path, source, faults) => {
  expect(importFaults(path, source)).toHaveLength(faults);
});
