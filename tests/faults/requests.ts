import type { Page } from "playwright";
import { touch } from "../harness/finger.ts";

/** Three pets, of which one wears a coat, live in this room. */
const HOME = "a5bd9d6368034bd4a8a243cab9548f1c";
/** One cat, which is there sooner. */
const SMALL_HOME = "/app/?room=27c5c62adc93488dbaaa2ae057adec95";

/** What a visit asks for, and how one sees that it has come. */
export interface Wanted {
  name: string;
  /** Part of its address. */
  pattern: string | RegExp;
  path?: string;
  onPlanet?: true;
  /** Needs the room's resident and pets. */
  hasCast?: true;
  /** Says in the page that nothing is missing, or nothing that a visitor would miss. */
  isThere: string;
  /** Nobody is told that it is missing: a later press brings it. */
  isQuiet?: true;
  /** Visitors who save data don't read a failed song a second time. */
  spendsData?: true;
  /** Wants it, once the room is shown, and also once more after it failed. */
  ask?(page: Page): Promise<unknown>;
}

const viewport = (attributes: string) =>
  `document.querySelector('#viewport${attributes}') !== null`;
const PETS = "JSON.parse(document.querySelector('#viewport').dataset.pets ?? '{}')";
const ROOM = viewport('[data-load-state="ready"][data-lighting-ready="true"]');
/** People come after the room, and a request for somebody who isn't there is dropped. */
const RESIDENT = `${ROOM} && ${viewport('[data-presence="ready"]')}`;
const COMPANY = `${RESIDENT} && ${viewport('[data-presence-pets-reveal="prepared"]')}`;
const NIGHT = `${ROOM} && ${viewport('[data-lighting-position="2"]')}`;
const BIRDS = `${ROOM} && ${viewport('[data-sound-environment]:not([data-sound-environment="quiet"])')}`;
const CLICKS = `${ROOM} && shortSounds > 0`;
const MUSIC_OF_SPHERES = `taps.some((tap) => {
  const samples = new Float32Array(tap.fftSize);
  tap.getFloatTimeDomainData(samples);
  return tap.context.state === "running" && samples.some((sample) => Math.abs(sample) > 0.001);
})`;

const press = (page: Page) => page.keyboard.press("x");
const pressDay = (page: Page) => page.locator('.time-end[data-time="0"]').press("Enter");
const night = (page: Page) => page.locator("#timeSlider").press("End");

async function openCard(page: Page, detail: object): Promise<void> {
  await page.keyboard.press("Escape");
  await page.evaluate(
    (detail) => dispatchEvent(new CustomEvent("marquil:interact-companion", { detail })),
    detail,
  );
}

async function groom(page: Page): Promise<void> {
  await page.waitForFunction(COMPANY);
  const id = await page.evaluate(`${PETS}.selectedIds.find((id) => id.startsWith("cat-"))`);
  await openCard(page, { kind: "pet", id });
  await touch(page.locator('.npc-card [data-control="actions"]'));
  await touch(page.locator('.npc-drawer [data-ui-text="舔舔毛"]'));
}

async function dance(page: Page): Promise<void> {
  await page.waitForFunction(RESIDENT);
  await openCard(page, { kind: "human" });
  await touch(page.locator('.npc-card [data-control="dances"]'));
  await touch(page.locator(".home-dance-songs button:enabled").first());
}

async function playMusic(page: Page): Promise<void> {
  const failed = page.locator('#musicToggle[data-state="error"]');
  if (!(await failed.count())) return press(page);
  const again = page.locator(".music-sheet-toggle");
  if (!(await again.isVisible())) await touch(page.locator("#musicToggle"));
  // It may have come back by itself, and the press would end it.
  if (await failed.count()) await touch(again);
}

const room = (name: string, pattern: Wanted["pattern"], isThere = ROOM): Wanted => ({
  name,
  pattern,
  isThere,
});
const cast = (name: string, pattern: Wanted["pattern"], isThere = RESIDENT): Wanted => ({
  name,
  pattern,
  isThere,
  hasCast: true,
});

export const REQUESTS: readonly Wanted[] = [
  { ...room("list", "/space-plaza/list"), path: "/app/" },
  room("detail", /space-plaza\/[0-9a-f]{8}-/),
  room("share", "/space-shares/"),
  room("results", "results.json"),
  room("manifest", "manifest.json"),
  room("bindings", "bindings.json"),
  room("model", "scene.glb"),
  room("atlas", /day_\w+_atlas/),
  { ...room("night atlas", /(evening|night)_\w+_atlas/, NIGHT), ask: night },
  cast("lighting", "lighting.json"),
  cast("objects", "objects.json"),
  cast("sidecar", "/.derived/navigation/"),
  cast("character", "/RiggedModel/"),
  cast("locomotion", "-locomotion.glb"),
  cast("pet model", "user-cat/cat.glb", COMPANY),
  cast("coat", "user-cat/coats/", COMPANY),
  {
    ...cast(
      "motion pack",
      "user-cat/motions/",
      `${PETS}.members?.some(({ motionId }) => motionId === "Lick")`,
    ),
    path: SMALL_HOME,
    ask: groom,
  },
  {
    ...cast(
      "dance",
      /\/assets\/motions\/[^ ]+\.json/,
      viewport('[data-presence-dance*="playing"]'),
    ),
    path: SMALL_HOME,
    ask: dance,
  },
  {
    ...room(
      "music",
      "/music/",
      `document.querySelector('#musicToggle[data-state="playing"]') !== null`,
    ),
    ask: playMusic,
    spendsData: true,
  },
  { ...room("interface sound", "/approved-v1/", CLICKS), ask: pressDay, isQuiet: true },
  { ...room("room sound", "/audio/beds/", BIRDS), ask: press, isQuiet: true },
  {
    ...room("planet sound", "/audio/planet-", MUSIC_OF_SPHERES),
    path: "/app/",
    onPlanet: true,
    ask: press,
    isQuiet: true,
    spendsData: true,
  },
  room(
    "texts",
    /de-DE-[\w-]+\.js/,
    `${ROOM} && !/[一-鿿]/.test(document.querySelector(".bottom-nav").textContent)`,
  ),
];

export const pathOf = ({ path = `/app/?room=${HOME}` }: Wanted) => path;
