import { preloadScripts } from "../../../lib/script-preloads.ts";
import { namesRoom } from "../names-room.ts";

/** A link to a room gets the planet's scripts once that room stands. */
if (!namesRoom()) preloadScripts("planet");
