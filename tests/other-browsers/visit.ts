import assert from "node:assert/strict";
import { mkdir, writeFile } from "node:fs/promises";
import { setTimeout as wait } from "node:timers/promises";
import sharp from "sharp";
import { officialRooms } from "../../src/mobile-opening/feed/official-rooms.ts";
import { type Driver, eventually, failOnErrors } from "./drivers.ts";

export const READY = '#viewport[data-load-state="ready"][data-lighting-ready="true"]';
/** It has a sofa and a dog. */
export const [ROOM] = officialRooms;
const DOG = "red-deer-husky";

export const query = (selector: string) => `document.querySelector(${JSON.stringify(selector)})`;
const told = (name: string) => `JSON.parse(${query("#viewport")}.dataset.${name} ?? "{}")`;

export function createVisitor(name: string, browser: Driver) {
  const until = (expression: string) =>
    eventually(async () => assert(await browser.evaluate(`!!(${expression})`), expression));
  async function photograph(step: string) {
    const picture = Buffer.from(await browser.screenshot());
    await mkdir("test-results", { recursive: true });
    await writeFile(`test-results/${name}-${step}.png`, picture);
    return picture;
  }
  return {
    browser,
    until,
    photograph,
    see: (selector: string) => until(query(selector)),
    press: (selector: string) => eventually(() => browser.click(selector)),
    /** For what moves away under the press, or takes none while it moves. */
    pressUntil: (button: string, outcome: string) =>
      eventually(async () => {
        if (await browser.evaluate(`!!${query(outcome)}`)) return;
        await browser.click(button);
        assert.fail(`${button} never led to ${outcome}`);
      }),
    /** The mean brightness in the middle of the screen, where something must be drawn. */
    async look(step: string) {
      const picture = await photograph(step);
      const { width, height } = await sharp(picture).metadata();
      const middle = {
        left: (width >> 1) - 100,
        top: (height >> 1) - 100,
        width: 200,
        height: 200,
      };
      const grey = await sharp(picture).extract(middle).greyscale().toBuffer();
      const [{ mean, stdev }] = (await sharp(grey).stats()).channels;
      assert(stdev > 12, `nothing is drawn at "${step}"`);
      return mean;
    },
  };
}

type Visitor = ReturnType<typeof createVisitor>;

async function findRoom({ browser, see, press, pressUntil, look }: Visitor) {
  await see(".dravenly-startup");
  await press("dialog.mobile-login-sheet[open] button:last-of-type");
  const landed = ".plaza-active:not(:has(.dravenly-startup-landing))";
  await see(`${landed} .hex-plaza:not([data-visible-tiles="0"])`);
  await eventually(() => look("planet"));
  await pressUntil(".hex-search", '.hex-plaza[data-search-open="true"]');
  const isChinese = await browser.evaluate('document.documentElement.lang === "zh-CN"');
  await eventually(() =>
    browser.type(".hex-search-box input", isChinese ? ROOM.source : ROOM.text),
  );
  // Sooner, the page takes it for the other half of the press that opened the search: both lie at one place.
  await wait(500);
  await press(".hex-search-submit");
  const found = `.hex-search-result[data-room-id="${ROOM.id}"]`;
  await pressUntil(found, '.hex-plaza[data-search-open="false"]');
  await pressUntil(".hex-enter", '.hex-plaza:is([data-entering="true"], [hidden])');
  await see(".hex-plaza[hidden]");
  await see(`${READY}[data-presence="ready"]`);
}

export async function showTime({ browser, see }: Visitor, position: 0 | 2) {
  await browser.evaluate(`${query(`.time-end[data-time="${position}"]`)}.click()`);
  await see(`${READY}[data-lighting-position="${position}"]`);
}

/** A driver's press may last seconds where all cores are busy, and what is held is no tap. */
const TAP_ON_FLOOR = `(() => {
  const clientX = innerWidth * 0.525;
  const clientY = innerHeight / 2 + innerWidth * 0.21;
  const touch = { bubbles: true, clientX, clientY, isPrimary: true, pointerType: "touch" };
  const events = ["pointerdown", "pointerup"].map((type) => new PointerEvent(type, touch));
  for (const event of events) document.elementFromPoint(clientX, clientY).dispatchEvent(event);
})()`;

async function walkAndSit({ browser, see, press, look }: Visitor) {
  await eventually(async () => {
    await browser.evaluate(TAP_ON_FLOOR);
    // Sooner, the next try would make it a double tap.
    await wait(2000);
    assert(await browser.evaluate(`!!${query("#viewport[data-presence-last-tap]")}`), "no tap");
  });
  await see('#viewport[data-presence-tap-result*="arrived"]');
  await press(".home-affordance--sofa:not([hidden])");
  await see('.furniture-panel-label[data-ui-text="放松中"]');
  await eventually(() => look("seated"));
  await press(".furniture-panel-back");
  await see('.phone[data-furniture-active="false"]');
}

async function askDogToSit({ browser, until, press }: Visitor) {
  const dog = `${told("pets")}.members?.find(({ id }) => id === "${DOG}")`;
  await until(dog);
  const detail = JSON.stringify({ kind: "pet", id: DOG });
  await browser.evaluate(
    `dispatchEvent(new CustomEvent("marquil:interact-companion", { detail: ${detail} }))`,
  );
  await press('.npc-card [data-control="actions"]');
  await press('.npc-drawer [data-ui-text="坐下"]');
  await until(`${dog}.clip === "sit"`);
  await press(".npc-close");
}

/** Nothing here plays sound, which must not keep the resident from dancing. */
async function dance({ browser, see, press, pressUntil, look }: Visitor) {
  const pressKey = (key: string) =>
    browser.evaluate(
      `${query("#viewport")}.dispatchEvent(new KeyboardEvent("keydown", { key: "${key}", bubbles: true }))`,
    );
  await pressKey("Enter");
  await press('.npc-card [data-control="dances"]');
  const playing = '.screensaver-active [data-presence-dance*="playing"]';
  await pressUntil(".home-dance-songs button:enabled", `.home-dance-songs .is-chosen, ${playing}`);
  await see(playing);
  await eventually(() => look("dance"));
  await pressKey("Escape");
  await see(".phone:not(.screensaver-active)");
}

/** Listens to each audio element that goes through the engine, as the rooms' songs do. */
const LISTEN_TO_SONGS = `(() => {
  const { prototype } = AudioContext;
  const makeSource = prototype.createMediaElementSource;
  window.songs = [];
  prototype.createMediaElementSource = function (element) {
    const source = makeSource.call(this, element);
    const ear = this.createAnalyser();
    const { connect } = source;
    // A later song may use the element again, whose source is then connected anew.
    source.connect = (output) => {
      connect.call(source, ear);
      return connect.call(source, output);
    };
    songs.push({ element, ear });
    return source;
  };
})()`;

const SONG_HEARD = `songs.some(({ element, ear }) => {
  const samples = new Float32Array(ear.fftSize);
  ear.getFloatTimeDomainData(samples);
  return !element.paused && !element.muted && samples.some((sample) => Math.abs(sample) > 0.001);
})`;

/** Whether Chinese in a box as wide as five signs begins a line with its second comma. */
const LOSES_COMMA = `(() => {
  document.documentElement.lang = "zh-CN";
  const box = document.body.appendChild(document.createElement("p"));
  box.style.cssText = "position: absolute; width: 5em";
  box.append("晨光，沙发，窗");
  const [sign, comma] = [4, 5].map((start) => {
    const range = document.createRange();
    range.setStart(box.firstChild, start);
    range.setEnd(box.firstChild, start + 1);
    return range.getBoundingClientRect().bottom;
  });
  return comma > sign;
})()`;

/** The first half of the long visit, then night and the next room. Pictures go to `test-results/`. */
export async function visit(name: string, browser: Driver, address: string): Promise<void> {
  const visitor = createVisitor(name, browser);
  const { until, see, press, look } = visitor;
  /** Firefox starts no audio engine on a machine without a loudspeaker. */
  const hearSong = async () => name !== "firefox" && until(SONG_HEARD);
  await browser.open(address);
  await browser.evaluate(LISTEN_TO_SONGS);
  await findRoom(visitor);
  await hearSong();
  await showTime(visitor, 0);
  const day = await eventually(() => look("day"));
  await walkAndSit(visitor);
  await askDogToSit(visitor);
  await dance(visitor);

  await showTime(visitor, 2);
  await eventually(async () => assert((await look("night")) < day * 0.8, "the night isn't dark"));
  const first = await browser.evaluate(`${query("#viewport")}.dataset.roomId`);
  await press("#next");
  await see(`${READY}:not([data-room-id="${first}"])`);
  await eventually(() => look("next-room"));
  await hearSong();
  assert.equal(await browser.evaluate(LOSES_COMMA), false);
  await failOnErrors(browser);
}
