import { preloadScripts } from "../../../lib/script-preloads.ts";

/** A link to a room gets the planet's scripts once that room stands. A wrong guess costs only time. */
const NAMES_ROOM = /[?&#](room|source|id|p|publication_id|marquil-share)=/;

if (!NAMES_ROOM.test(location.search + location.hash)) preloadScripts("planet");
