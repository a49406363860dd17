import type { Page } from "playwright";
import { between, pick, type Random } from "../../sample-world/random.ts";
import type { Fault, FaultSwitches } from "../../sample-world/server/faults.ts";
import { moveFingers, touchAt } from "../harness/finger.ts";
import { chooseLanguage, setHidden } from "../harness/room-page.ts";

export interface Hands {
  page: Page;
  faults: FaultSwitches;
  /** How often each control was pressed. */
  presses: Record<string, number>;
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

/** One or more fingers, each from its first point to its second. */
async function stroke({ page }: Hands, fingers: [Point, Point][], isCancelled = false) {
  const touch = (type: "touchStart" | "touchMove", share: number) => {
    const touchPoints = fingers.map(([from, to], id) => ({
      id,
      x: from.x + (to.x - from.x) * share,
      y: from.y + (to.y - from.y) * share,
    }));
    return moveFingers(page, type, touchPoints);
  };
  await touch("touchStart", 0);
  for (const share of [0.2, 0.6, 1]) await touch("touchMove", share);
  const type = isCancelled ? "touchCancel" : "touchEnd";
  await moveFingers(page, type);
  const paths = fingers.map(([from, to]) => `${from.x},${from.y} to ${to.x},${to.y}`);
  return `${paths.join(" and ")} ${type}`;
}

/**
 * One of the controls that a finger can reach, of those that were pressed least: all doors get
 * opened sooner or later. Runs in the page.
 */
function newestControl({ share, presses }: { share: number; presses: Hands["presses"] }) {
  const controls = document.querySelectorAll("button:enabled, input, textarea, summary");
  const reachable = [...controls].flatMap((control) => {
    const { left, top, width, height } = control.getBoundingClientRect();
    const [x, y] = [left + width / 2, top + height / 2];
    const kind = control.getAttribute("data-control") ?? control.textContent;
    const name = control.id || control.className || kind || control.tagName;
    return control.contains(document.elementFromPoint(x, y)) ? { x, y, name } : [];
  });
  const pressed = ({ name }: { name: string }) => presses[name] ?? 0;
  const least = Math.min(...reachable.map(pressed));
  const newest = reachable.filter((control) => pressed(control) === least);
  return newest.at(Math.floor(share * newest.length));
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

const MISHAPS = {
  async tap({ page }, random) {
    const { x, y } = somewhere(page, random);
    await touchAt(page, x, y);
    return `${x},${y}`;
  },
  async press({ page, presses }, random) {
    const control = await page.evaluate(newestControl, { share: random(), presses });
    if (!control) return "nothing";
    presses[control.name] = (presses[control.name] ?? 0) + 1;
    await touchAt(page, control.x, control.y);
    return control.name;
  },
  async type({ page }) {
    const name = await page.evaluate(() => {
      const fields = document.querySelectorAll<HTMLElement>("input:not([type=range]), textarea");
      const field = [...fields].reverse().find((each) => each.checkVisibility());
      field?.focus();
      return field && (field.id || field.className || field.getAttribute("name") || "a field");
    });
    if (!name) return "nowhere";
    await page.keyboard.insertText("猫");
    await page.keyboard.press("Enter");
    return name;
  },
  async talk({ page }) {
    await page.evaluate(() => document.querySelector<HTMLElement>("#viewport")?.focus());
    await page.keyboard.press("Enter");
    return "";
  },
  /** Pets roam, so a finger rarely meets one. */
  async pet({ page }) {
    await page.evaluate(() => {
      const viewport = document.querySelector<HTMLElement>("#viewport")!;
      if (viewport.closest("[inert]")) return;
      const { pets = "{}" } = viewport.dataset;
      const detail = { kind: "pet", id: JSON.parse(pets).members?.[0]?.id };
      dispatchEvent(new CustomEvent("marquil:interact-companion", { detail }));
    });
    return "";
  },
  async planet({ page }) {
    await page.evaluate(() => document.querySelector<HTMLElement>("#homeNav")?.focus());
    await page.keyboard.press("Enter");
    await page.waitForTimeout(1500);
    return "";
  },
  drag(hands, random) {
    const path: [Point, Point] = [somewhere(hands.page, random), somewhere(hands.page, random)];
    return stroke(hands, [path], random() < 0.2);
  },
  pinch(hands, random) {
    const { width, height } = hands.page.viewportSize()!;
    const fingers = [-1, 1].map((side) =>
      [20, 100].map((reach) => ({ x: width / 2 + side * reach, y: height / 2 + side * reach })),
    );
    const isOut = random() < 0.4;
    const paths = fingers.map(([near, far]): [Point, Point] => (isOut ? [near, far] : [far, near]));
    return stroke(hands, paths, random() < 0.2);
  },
  swipe(hands, random) {
    const { width, height } = hands.page.viewportSize()!;
    const from = { x: Math.round(width * 0.64), y: Math.round(height * 0.72) };
    return stroke(hands, [[from, { ...from, y: from.y + pick(random, [-200, -200, 150]) }]]);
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
  /** As a phone's own button does. */
  async back({ page }) {
    await page.evaluate(() =>
      dispatchEvent(new Event("marquil:native-back", { cancelable: true })),
    );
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
    await chooseLanguage(page, locale);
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
  ...(["tap", "tap", "key", "key", "talk", "planet"] as const),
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
