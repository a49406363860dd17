import type { RoomView } from "./room-presentation.ts";

/** Editors' decisions about single rooms. Everything here is data; the rules stand in its readers. */

/** Reviewed first views by model URL. */
export const reviewedViews: ReadonlyMap<string, RoomView> = new Map();

/** Reviewed titles of rooms whose titles were generated, by share id. */
export const reviewedTitles: ReadonlyMap<string, string> = new Map();
