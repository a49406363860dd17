import type { SampleBasicCatalog } from "./sample-basic-interactions.ts";

/** Official rooms that were baked without the categories that a resident needs. None is known. */
const catalog: SampleBasicCatalog = {
  schema: "tolvane-sample-basic-interactions",
  version: 1,
  rooms: {},
};

export default catalog;
