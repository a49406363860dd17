import { tabStorage } from "../lib/storage.ts";

/** Per-tab: the light in which the visitor last saw the home screen. */
const OPENING_THEME_KEY = "marquil-opening-theme";
const NIGHT_COLOR = "#0c0d10";

const queryTheme = (window: Window) => new URLSearchParams(window.location.search).get("theme");

function setTheme(document: Document, theme: string | null): void {
  document.documentElement.setAttribute("data-theme", theme === "night" ? "night" : "day");
}

/** The web app page opens in the light that its address names, else in that of the home screen. */
export function applyWebAppTheme(window: Window): void {
  const { document } = window;
  const theme = queryTheme(window) || tabStorage.get(OPENING_THEME_KEY);
  setTheme(document, theme);
  if (theme !== "night") return;
  document.querySelector('meta[name="theme-color"]')?.setAttribute("content", NIGHT_COLOR);
}

/** The credits pages know their address only. */
export function applyCreditsTheme(window: Window): void {
  setTheme(window.document, queryTheme(window));
}
