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

const chromiumPath = (): string | undefined =>
  [process.env.CHROMIUM ?? usual].flat().find(existsSync);

/** For tests, if it is there: without a window of its own around each page it needs half the processor time. */
export const testBrowserPath = (): string | undefined =>
  process.env.CHROMIUM ?? ["/usr/bin/chromium-headless-shell"].find(existsSync) ?? chromiumPath();

export function findChromium(): string {
  const path = chromiumPath();
  if (!path) throw new MissingChromium();
  return path;
}

class MissingChromium extends Error {
  readonly code = "ENOCHROMIUM";
}
