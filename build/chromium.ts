import { existsSync } from "node:fs";

/** Where the system keeps Chromium or a close relative; the variable CHROMIUM names another one. */
const usual = [
  "/usr/bin/chromium",
  "/usr/bin/chromium-browser",
  "/usr/bin/google-chrome",
  "/Applications/Google Chrome.app/Contents/MacOS/Google Chrome",
  "/Applications/Chromium.app/Contents/MacOS/Chromium",
  "C:\\Program Files\\Google\\Chrome\\Application\\chrome.exe",
];

export const chromiumPath = (): string | undefined =>
  [process.env.CHROMIUM ?? usual].flat().find(existsSync);

export function findChromium(): string {
  const path = chromiumPath();
  if (!path) throw new MissingChromium();
  return path;
}

class MissingChromium extends Error {
  readonly code = "ENOCHROMIUM";
}
