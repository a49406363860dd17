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

export function findChromium(): string {
  const path = process.env.CHROMIUM ?? usual.find(existsSync);
  if (path && existsSync(path)) return path;
  throw new MissingChromium();
}

class MissingChromium extends Error {
  readonly code = "ENOCHROMIUM";
}
