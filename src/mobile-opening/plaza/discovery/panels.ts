/** The panels that a press opens over the plaza. */
export { createPlazaSearch } from "../search/plaza-search.ts";
export { createNearby } from "./nearby.ts";
