import { applyCreditsTheme } from "../page-theme.ts";

applyCreditsTheme(window);
