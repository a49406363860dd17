import { applyWebAppTheme } from "../page-theme.ts";

applyWebAppTheme(window);
