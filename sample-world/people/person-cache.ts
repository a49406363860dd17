import { keptResult } from "../kept-files.ts";
import { callInWorker } from "../worker-call.ts";
import type { PersonFiles } from "./person-files.ts";
import type { PersonKey } from "./roster.ts";

/** Sources that shape a person's files. */
const SOURCES = [
  "figures",
  "people/sculpt",
  ...["clips", "local-rigging", "looks", "person-files", "roster", "skeleton"].map(
    (name) => `people/${name}.ts`,
  ),
  "random.ts",
  "../src/distribution/local-characters.ts",
];

/** Sculpts the person in a thread of its own, unless the same sources have already done so. */
export function personFiles(key: PersonKey): Promise<PersonFiles> {
  return keptResult("people", SOURCES, key, () =>
    callInWorker<PersonFiles>("people/person-files.ts", "makePersonFiles", key),
  );
}
