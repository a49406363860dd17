import type { CDPSession, Page } from "playwright";
import { between, pick, type Random } from "../../sample-world/random.ts";
import type { Fault, FaultSwitches } from "../../sample-world/server/faults.ts";
import { SHELL_LOCALE_KEY } from "../../src/localization/shell-display-locale.ts";
import { setHidden } from "../harness/room-page.ts";

export interface Hands {
  page: Page;
  devtools: CDPSession;
  faults: FaultSwitches;
}

/** Does one thing and says what. It draws the same numbers whatever the page shows. */
type Mishap = (hands: Hands, random: Random) => Promise<string>;

type Point = { x: number; y: number };

export const UPRIGHT = { width: 320, height: 568 };
const SIDEWAYS = { width: 568, height: 320 };
const KEYS = ["Tab", "Shift+Tab", "Enter", "Space", "Home", "End", "+", "-"].concat(
  ["Up", "Down", "Left", "Right"].map((way) => `Arrow${way}`),
);
const LOCALES = ["zh-CN", "en-US", "de-DE", "ja-JP", "th-TH"];
/** Scripts are left out: a browser never asks again for a module that it has failed to load. */
const REQUESTS = [/\.glb/, /atlas_/, /space-plaza/, /\.json/, /music|\.mp3/, /^POST/];
const FAULTS: Fault[] = [404, 500, "cut", "flip", "hotel"];

function somewhere(page: Page, random: Random): Point {
  const { width, height } = page.viewportSize()!;
  return { x: Math.round(random() * width), y: Math.round(random() * height) };
}

async function stroke({ devtools }: Hands, from: Point, to: Point, isCancelled = false) {
  await devtools.send("Input.dispatchTouchEvent", { type: "touchStart", touchPoints: [from] });
  for (const share of [0.2, 0.6, 1]) {
    const point = { x: from.x + (to.x - from.x) * share, y: from.y + (to.y - from.y) * share };
    await devtools.send("Input.dispatchTouchEvent", { type: "touchMove", touchPoints: [point] });
  }
  const type = isCancelled ? "touchCancel" : "touchEnd";
  await devtools.send("Input.dispatchTouchEvent", { type, touchPoints: [] });
  return `${from.x},${from.y} to ${to.x},${to.y} ${type}`;
}

/** One of the controls that a finger can reach. Runs in the page. */
function reachableControl(share: number) {
  const reachable = [...document.querySelectorAll("button:enabled, input, summary")].flatMap(
    (control) => {
      const { left, top, width, height } = control.getBoundingClientRect();
      const [x, y] = [left + width / 2, top + height / 2];
      const name = control.id || control.className || control.textContent;
      return control.contains(document.elementFromPoint(x, y)) ? { x, y, name } : [];
    },
  );
  return reachable.at(Math.floor(share * reachable.length));
}

type WithLostContexts = Window & { lostContexts?: WEBGL_lose_context[] };

function loseContexts() {
  const lost = ((window as WithLostContexts).lostContexts ??= []);
  const canvases = "#viewport canvas, .style-sphere-canvas";
  for (const canvas of document.querySelectorAll<HTMLCanvasElement>(canvases)) {
    const extension = canvas.getContext("webgl2")?.getExtension("WEBGL_lose_context");
    extension?.loseContext();
    if (extension) lost.push(extension);
  }
}

const restoreContexts = (page: Page) =>
  page.evaluate(async () => {
    // A context can't come back before the page has heard of its loss.
    await new Promise((resolve) => setTimeout(resolve, 50));
    for (const lost of (window as WithLostContexts).lostContexts?.splice(0) ?? [])
      lost.restoreContext();
  });

function chooseLanguage([key, locale]: string[]) {
  localStorage.setItem(key, locale);
  dispatchEvent(new StorageEvent("storage", { key, storageArea: localStorage }));
}

const MISHAPS = {
  async tap({ page }, random) {
    const { x, y } = somewhere(page, random);
    await page.touchscreen.tap(x, y);
    return `${x},${y}`;
  },
  async press({ page }, random) {
    const control = await page.evaluate(reachableControl, random());
    if (control) await page.touchscreen.tap(control.x, control.y);
    return control?.name ?? "nothing";
  },
  async talk({ page }) {
    await page.evaluate(() => document.querySelector<HTMLElement>("#viewport")?.focus());
    await page.keyboard.press("Enter");
    return "";
  },
  drag: (hands, random) =>
    stroke(hands, somewhere(hands.page, random), somewhere(hands.page, random), random() < 0.2),
  swipe(hands, random) {
    const { width, height } = hands.page.viewportSize()!;
    const from = { x: Math.round(width * 0.64), y: Math.round(height * 0.72) };
    return stroke(hands, from, { ...from, y: from.y + pick(random, [-200, -200, 150]) });
  },
  async key({ page }, random) {
    const key = pick(random, KEYS);
    await page.keyboard.press(key);
    return key;
  },
  async escape({ page }) {
    await page.keyboard.press("Escape");
    return "";
  },
  async hide({ page }, random) {
    await setHidden(page, true);
    await page.waitForTimeout(between(random, 0, 300));
    await setHidden(page, false);
    return "";
  },
  async turn({ page }) {
    const isUpright = page.viewportSize()!.width === UPRIGHT.width;
    await page.setViewportSize(isUpright ? SIDEWAYS : UPRIGHT);
    return isUpright ? "sideways" : "upright";
  },
  async language({ page }, random) {
    const locale = pick(random, LOCALES);
    await page.evaluate(chooseLanguage, [SHELL_LOCALE_KEY, locale]);
    return locale;
  },
  async gpu({ page }, random) {
    await page.evaluate(loseContexts);
    if (random() < 0.4) return "lost";
    await restoreContexts(page);
    return "lost and back";
  },
  async network({ faults }, random) {
    const [request, fault] = [pick(random, REQUESTS), pick(random, FAULTS)];
    faults.add(request, fault, 3);
    return `${request} ${fault}`;
  },
} satisfies Record<string, Mishap>;

type Name = keyof typeof MISHAPS;

/** Controls lead deepest into the page, so they are pressed most often. */
const DECK = [
  ...(Object.keys(MISHAPS) as Name[]),
  ...Array<Name>(9).fill("press"),
  ...(["tap", "tap", "key", "key", "talk"] as const),
];

/** Does something careless, and tells what it was. */
export async function blunder(hands: Hands, random: Random): Promise<string> {
  const name = pick(random, DECK);
  const mishap: Mishap = MISHAPS[name];
  const detail = await mishap(hands, random);
  await hands.page.waitForTimeout(pick(random, [0, 0, 50, 300]));
  return `${name} ${detail}`.trim();
}

/** The network and the GPU are well again. */
export async function relent({ page, faults }: Hands): Promise<void> {
  faults.clear();
  await restoreContexts(page);
}
