import { preloadFilmStill } from "../film-still.ts";
import { startOpeningRead } from "../immediate-opening.ts";
import { startOpeningStyles } from "../opening-styles.ts";

/** Address of the opening stylesheet, seen from the page; the build supplies it. */
declare const __OPENING_CSS__: string | undefined;

startOpeningRead(window);
if (typeof __OPENING_CSS__ === "string") startOpeningStyles(window, __OPENING_CSS__);
preloadFilmStill(document);
