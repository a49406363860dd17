import assert from "node:assert/strict";
import { mkdir, writeFile } from "node:fs/promises";
import sharp from "sharp";
import { type Driver, eventually } from "./drivers.ts";

const READY = '#viewport[data-load-state="ready"][data-lighting-ready="true"]';

/** A newcomer's short visit; its pictures are kept in `test-results/`. */
export async function visit(name: string, browser: Driver, address: string): Promise<void> {
  const query = (selector: string) => `document.querySelector(${JSON.stringify(selector)})`;
  const see = (selector: string) =>
    eventually(async () => assert(await browser.evaluate(`!!${query(selector)}`), selector));
  const press = (selector: string) => eventually(() => browser.click(selector));

  /** The middle of the screen, where the room stands: its mean brightness and its contrast. */
  async function look(step: string) {
    const picture = await browser.screenshot();
    await mkdir("test-results", { recursive: true });
    await writeFile(`test-results/${name}-${step}.png`, picture);
    const { width, height } = await sharp(picture).metadata();
    const middle = { left: (width >> 1) - 100, top: (height >> 1) - 100, width: 200, height: 200 };
    const grey = await sharp(picture).extract(middle).greyscale().toBuffer();
    const [{ mean, stdev }] = (await sharp(grey).stats()).channels;
    assert(stdev > 12, `nothing is drawn at "${step}"`);
    return mean;
  }

  async function showTime(position: 0 | 2) {
    await browser.evaluate(`${query(`.time-end[data-time="${position}"]`)}.click()`);
    await see(`${READY}[data-lighting-position="${position}"]`);
  }

  await browser.open(address);
  await see(".dravenly-startup");
  await press("dialog.mobile-login-sheet[open] button:last-of-type");
  await see(".plaza-active:not(:has(.dravenly-startup-landing)) .hex-tile");
  await eventually(() => look("planet"));
  await press(".hex-back");
  await see(READY);
  await showTime(0);
  const day = await eventually(() => look("day"));
  await showTime(2);
  await eventually(async () => assert((await look("night")) < day * 0.8, "the night isn't dark"));

  const first = await browser.evaluate(`${query("#viewport")}.dataset.roomId`);
  await press("#next");
  await see(`${READY}:not([data-room-id="${first}"])`);
  await eventually(() => look("next-room"));
}
