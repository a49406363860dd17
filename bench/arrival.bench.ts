/** What the arrival in a room asks of a phone, by a link and by a swipe, until its resident is there. */
import type { Page } from "puppeteer-core";
import { showEverywhere } from "../sample-world/server/world.ts";
import { buildBenchSite } from "./bench-site.ts";
import { type BenchLine, median } from "./compare.ts";
import { type DevTools, traceTasks } from "./phone-time.ts";
import { openUnwatchedBrowser } from "./unwatched-visit.ts";

const VISITS = 5;
/** What follows the resident's first picture belongs to the arrival. */
const AFTERWARDS_MS = 1500;

const built = await buildBenchSite();
const site = await built.serve({ residents: true, pets: true });
// A swipe leads to any room.
showEverywhere(site.world, site.world.rows[1]);
const browser = await openUnwatchedBrowser(site);
export async function close() {
  await browser.close();
  await built.close();
}

/** Counts the programs that a frame in sight waits for: those that are linked in the task that uses them. */
function countLinks() {
  const counted = { programs: 0 };
  Object.assign(window, { counted });
  const fresh = new Set<WebGLProgram>();
  const { linkProgram, useProgram } = WebGL2RenderingContext.prototype;
  WebGL2RenderingContext.prototype.linkProgram = function (program) {
    fresh.add(program);
    setTimeout(() => fresh.delete(program));
    linkProgram.call(this, program);
  };
  WebGL2RenderingContext.prototype.useProgram = function (program) {
    const viewport = document.querySelector<HTMLElement>("#viewport");
    const isSeen = viewport?.dataset.loadState === "ready";
    if (program && fresh.delete(program) && isSeen) counted.programs += 1;
    useProgram.call(this, program);
  };
}

/**
 * This machine looks for each family of the page's fonts that it lacks, anew in every process: a single
 * line of text takes it half of what the whole page's layout does.
 */
async function findFonts(page: Page) {
  await page.goto(new URL("/marquil-roam/credits-zh-CN.html", site.origins.productWeb).href);
  // Under an address of its own: the arrival has yet to read the page's styles.
  await page.evaluate(async () => {
    const markup = await (await fetch("/app/")).text();
    const href = `/mobile-opening/${markup.match(/hashed\/opening-delivery-[^"]+/)}?fonts`;
    const link = Object.assign(document.createElement("link"), { rel: "stylesheet", href });
    document.head.append(link);
    await new Promise((resolve) => link.addEventListener("load", resolve));
    document.documentElement.lang = "zh-CN";
    for (const weight of ["400", "500", "600", "700"]) {
      const line = Object.assign(document.createElement("p"), { textContent: "中文 text 12:00" });
      line.style.fontWeight = weight;
      document.body.append(line);
    }
    document.body.getBoundingClientRect();
  });
}

async function swipe(tools: DevTools) {
  const touch = (type: "touchStart" | "touchMove" | "touchEnd", y?: number) =>
    tools.send("Input.dispatchTouchEvent", {
      type,
      touchPoints: y === undefined ? [] : [{ x: 250, y }],
    });
  await touch("touchStart", 650);
  for (let y = 630; y >= 450; y -= 45) await touch("touchMove", y);
  await touch("touchEnd");
}

/** Until the resident of another room than this one is there. */
async function arrive(page: Page, from = "") {
  const inhabited = '[data-load-state="ready"][data-presence="ready"]';
  const options = { timeout: 60_000 };
  await page.waitForSelector(`#viewport${inhabited}:not([data-room-id="${from}"])`, options);
  await new Promise((resolve) => setTimeout(resolve, AFTERWARDS_MS));
}

async function visit() {
  // Drawn in software, pictures would slow the page's own thread down.
  const { page, tools } = await browser.newPage({ savesData: true, unseen: true });
  await page.evaluateOnNewDocument(countLinks);
  await findFonts(page);
  let stop = await traceTasks(tools);
  await page.goto(new URL(built.home, site.origins.productWeb).href);
  await arrive(page);
  const link = await stop();

  stop = await traceTasks(tools);
  await swipe(tools);
  await arrive(page, site.world.rows[0].public_share_id);
  const next = await stop();
  const programs = await page.evaluate(
    () => (window as unknown as { counted: { programs: number } }).counted.programs,
  );
  await page.browserContext().close();
  return { link, next, programs };
}

const visits: Awaited<ReturnType<typeof visit>>[] = [];
for (let round = 0; round < VISITS; round++) visits.push(await visit());

const line = (name: string, atMost: number, read: (one: (typeof visits)[number]) => number) => {
  return { name, atMost, rounds: 1, ratio: () => median(visits.map(read)) };
};

export default [
  line("arrival-blocked-ms", 600, ({ link }) => link.blockedMs),
  line("arrival-longest-task-ms", 150, ({ link }) => link.longestMs),
  line("arrival-swipe-blocked-ms", 200, ({ next }) => next.blockedMs),
  line("arrival-swipe-longest-task-ms", 150, ({ next }) => next.longestMs),
  line("arrival-programs-in-sight", 0, ({ programs }) => programs),
] satisfies BenchLine[];
