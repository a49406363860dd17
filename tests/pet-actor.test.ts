/** The pet actor with real graphics. `PET_SHOTS=<folder>` keeps the pictures that the tests take. */
import { join } from "node:path";
import { type Browser, chromium, type Page } from "playwright";
import { build } from "vite";
import { afterAll, afterEach, beforeAll, expect, it } from "vitest";
import { findChromium } from "../build/chromium.ts";
import { localization } from "../build/localization/plugin.ts";
import { samplePetFile } from "../sample-world/testing/sample-pet.ts";
import { openSampleRoom } from "../sample-world/testing/sample-room.ts";
import { petCatalog } from "../src/lib/game/pets/catalog/pet-catalog.ts";
import { optionalAssetRegistry } from "../src/optional-assets/optional-asset-registry.ts";
import type { PetStage } from "./harness/pet-stage.ts";

declare const stage: PetStage;

const ADDRESS = "https://pets.test/marquil-roam/";
const faults: string[] = [];
let browser: Browser;
let page: Page;

async function stageScript(): Promise<string> {
  const entry = join(import.meta.dirname, "harness/pet-stage.ts");
  const built = await build({
    configFile: false,
    logLevel: "error",
    plugins: [localization()],
    build: { write: false, minify: false, lib: { entry, formats: ["iife"], name: "petStage" } },
  });
  const [result] = [built].flat();
  if (!("output" in result)) throw new Error("The stage was not built");
  return result.output[0].code;
}

beforeAll(async () => {
  browser = await chromium.launch({ executablePath: findChromium() });
  page = await browser.newPage({ viewport: { width: 1820, height: 300 } });
  page.on("pageerror", (error) => faults.push(String(error)));
  page.on(
    "console",
    (line) => /THREE\.|WebGL: |GL_INVALID/.test(line.text()) && faults.push(line.text()),
  );
  await page.route("https://pets.test/**", async (route) => {
    const file = await samplePetFile(route.request().url());
    await route.fulfill(
      file
        ? { body: Buffer.from(file) }
        : { contentType: "text/html", body: "<!doctype html><body>" },
    );
  });
  await page.route("**/optional-asset-policy.json", (route) =>
    route.fulfill({
      json: {
        schema: 1,
        enabled: false,
        registryVersion: optionalAssetRegistry.version,
        region: "CN",
      },
    }),
  );
  await page.goto(ADDRESS);
  await page.addScriptTag({ content: await stageScript() });
  const room = JSON.stringify(openSampleRoom("living").root.toJSON());
  await page.evaluate(`openPetStage(${room}).then((opened) => { window.stage = opened; })`);
});

afterEach(async ({ task }) => {
  const folder = process.env.PET_SHOTS;
  if (folder)
    await page.screenshot({
      path: join(folder, `${task.name.split(" ", 2).join("-")}.png`),
      fullPage: true,
    });
  await page.evaluate(() => document.body.replaceChildren());
  expect(faults.splice(0)).toEqual([]);
});

afterAll(() => browser.close());

it("walks a cat round a corner, sits it down, and jumps it onto the sofa", async () => {
  const { walked, jumped, seat } = await page.evaluate(async () => {
    const { pet, anchor, ground, film } = stage;
    const on = (x: number, z: number) => ({ x, y: ground(x, z, 0)!, z });
    anchor.set(-1.3, 0, -0.5);
    await pet.select("cat-tabby");
    pet.movePath([on(-0.5, 0.35), on(-0.5, -0.8)]);
    const walked = await film(({ travel }) => travel.status !== "moving", 14);
    pet.setBehavior("sit");
    await film(({ clip }) => clip === "sit", 10);
    pet.setBehavior("stay");
    await film(({ clip }) => clip === "idle", 14);
    const seat = on(-0.4, -1.6);
    const canOccupy = ({ x, y, z }: typeof seat) => y >= (ground(x, z, y) ?? 0) - 0.01;
    await pet.jumpTo({
      launch: on(-0.5, -0.8),
      landing: seat,
      apex: seat.y + 0.2,
      airDuration: 0.55,
      validated: true,
      canOccupy,
    });
    return { walked, seat, jumped: await film(({ travel }) => travel.status !== "moving", 5) };
  });
  expect(walked.arrived).toBe(true);
  expect(seat.y).toBeGreaterThan(0.3);
  expect(jumped).toMatchObject({ arrived: true, position: [seat.x, seat.y, seat.z] });
});

it("draws every pet outlined and in the light of the hour, and frees it", async () => {
  const ids = petCatalog.map(({ id }) => id);
  const { looks, left } = await page.evaluate(async (ids) => {
    const { pet, anchor, look, scene, memory } = stage;
    const hulls = () => scene.children.filter(({ userData }) => userData.scCharacterOutline).length;
    await pet.select(null);
    anchor.set(0, 0, 0.3);
    const looks = [];
    for (const id of ids) {
      await pet.select(id);
      const [day, night] = [0, 2].map((atmosphere) => {
        pet.update(0.05, atmosphere);
        return look();
      });
      looks.push({ id: pet.getState().selectedId, day, night, hulls: hulls() });
    }
    pet.dispose();
    look();
    // No frame may show the outline of a pet that has gone; its memory may follow.
    const left = { hulls: hulls(), textures: 0 };
    await new Promise((resolve) => setTimeout(resolve));
    left.textures = memory.textures;
    return { looks, left };
  }, ids);
  expect(looks.map(({ id }) => id)).toEqual(ids);
  expect(looks.filter(({ hulls }) => hulls !== 1)).toEqual([]);
  const [white, black] = ["cat-white", "cat-black"].map((id) => looks[ids.indexOf(id)]);
  expect(white.day).toBeGreaterThan(white.night + 10);
  expect(white.night).toBeGreaterThan(black.day + 10);
  // The renderer keeps a lookup table of its own.
  expect(left).toEqual({ hulls: 0, textures: 1 });
});
