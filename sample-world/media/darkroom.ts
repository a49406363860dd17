/** Develops pictures of the sample world's rooms, in a browser without a window. */
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { chromium, type Page } from "playwright";
import { build, type Rolldown } from "vite";
import { findChromium } from "../../build/chromium.ts";
import { localization } from "../../build/localization/plugin.ts";
import type { WorldIndex } from "../world-format.ts";
import type { Bounds } from "./landing.ts";
import type { PlanetPicture } from "./planet-view.ts";
import type { Picture, Stage } from "./stage.ts";

export interface Darkroom {
  /** Extent of each room in metres. */
  bounds: Record<string, Bounds>;
  /** These give PNG files. */
  picture(picture: Picture): Promise<Buffer>;
  planet(picture: PlanetPicture): Promise<Buffer>;
  /** Makes the planet around this picture of its first room. */
  settle(home: Picture): Promise<void>;
  close(): Promise<void>;
}

const ORIGIN = "http://darkroom.local";

export async function openDarkroom(worldDir: string): Promise<Darkroom> {
  const index: WorldIndex = JSON.parse(await readFile(join(worldDir, "index.json"), "utf8"));
  const folders = new Map(index.rooms.map(({ key, root }) => [key, join(worldDir, "store", root)]));
  const browser = await chromium.launch({
    executablePath: findChromium(),
    args: ["--use-angle=swiftshader", "--enable-unsafe-swiftshader"],
  });
  const page = await browser.newPage();
  page.on("pageerror", (error) => console.error(error));
  await serve(page, folders);
  await page.goto(ORIGIN);
  await page.addScriptTag({ type: "module", content: await bundleStage() });
  await page.waitForFunction(() => "stage" in globalThis);
  /** Calls one operation of the stage, whose results are plain data. */
  const call = <Name extends keyof Stage>(name: Name, ...[given]: Parameters<Stage[Name]>) =>
    page.evaluate(
      ([operation, value]) => {
        const { stage } = globalThis as unknown as {
          stage: Record<string, (value: unknown) => unknown>;
        };
        return stage[operation]!(value);
      },
      [name, given] as [string, unknown],
    ) as Promise<Awaited<ReturnType<Stage[Name]>>>;
  const bounds: Record<string, Bounds> = {};
  for (const key of folders.keys()) bounds[key] = await call("load", key);
  return {
    bounds,
    picture: async (picture) => Buffer.from(await call("picture", picture), "base64"),
    settle: (home) => call("settle", home),
    planet: async (picture) => Buffer.from(await call("planet", picture), "base64"),
    close: () => browser.close(),
  };
}

function serve(page: Page, folders: Map<string, string>) {
  return page.route(`${ORIGIN}/**`, async (route) => {
    const { pathname } = new URL(route.request().url());
    const [, key = "", file = ""] = pathname.split("/");
    const folder = folders.get(key);
    if (!folder) return route.fulfill({ contentType: "text/html", body: "<!doctype html>" });
    return route.fulfill({ body: await readFile(join(folder, file)) });
  });
}

async function bundleStage(): Promise<string> {
  const result = await build({
    configFile: false,
    logLevel: "warn",
    plugins: [localization()],
    build: {
      write: false,
      rolldownOptions: { input: join(import.meta.dirname, "stage.ts"), output: { format: "iife" } },
    },
  });
  const [script] = (result as Rolldown.RolldownOutput).output;
  return script.code;
}
