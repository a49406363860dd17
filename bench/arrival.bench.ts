/** What the arrival in a room asks of a phone, by a link and by a swipe, until its resident is there. */
import type { Page } from "playwright";
import { data } from "../tests/harness/room-page.ts";
import { buildBenchSite } from "./bench-site.ts";
import { type BenchLine, median } from "./compare.ts";
import { traceTasks } from "./phone-time.ts";

const VISITS = 3;
const INHABITED = '[data-load-state="ready"][data-presence="ready"]';
/** What follows the resident's first picture belongs to the arrival. */
const AFTERWARDS_MS = 1500;

const built = await buildBenchSite();
const site = await built.serve({ residents: true, pets: true });
export const close = built.close;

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

async function swipe(page: Page) {
  const devtools = await page.context().newCDPSession(page);
  const touch = (type: "touchStart" | "touchMove" | "touchEnd", y?: number) =>
    devtools.send("Input.dispatchTouchEvent", {
      type,
      touchPoints: y === undefined ? [] : [{ x: 250, y }],
    });
  await touch("touchStart", 650);
  for (let y = 630; y >= 450; y -= 45) await touch("touchMove", y);
  await touch("touchEnd");
}

async function visit() {
  let stop!: Awaited<ReturnType<typeof traceTasks>>;
  const page = await site.visit(built.home, {
    savesData: true,
    async before(page) {
      await page.addInitScript(countLinks);
      stop = await traceTasks(page);
    },
  });
  await page.locator(`#viewport${INHABITED}`).waitFor();
  await page.waitForTimeout(AFTERWARDS_MS);
  const link = await stop();

  const first = await data(page, "roomId");
  stop = await traceTasks(page);
  await swipe(page);
  await page.locator(`#viewport${INHABITED}:not([data-room-id="${first}"])`).waitFor();
  await page.waitForTimeout(AFTERWARDS_MS);
  const next = await stop();
  const { programs } = await page.evaluate(
    () => (window as unknown as { counted: { programs: number } }).counted,
  );
  await page.context().close();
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
