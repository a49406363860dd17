/**
 * Pictures of the generated rooms as the home screen shows them, for looking at with one's own
 * eyes: `npx tsx sample-world/look.ts [world folder] [room,room] [name=value …]` writes PNG files to
 * /tmp/look. Settings: `states=0,2`, `sizes=phone,desktop`, `yaw`, `pitch`, `zoom`, `x`, `y`, `z`.
 */

import { mkdir, readFile } from "node:fs/promises";
import { dirname, join, resolve } from "node:path";
import { fileURLToPath } from "node:url";
import { type Browser, chromium } from "playwright";
import { findChromium } from "../build/chromium.ts";
import { LIGHTS } from "../src/lib/lights.ts";
import type { WorldIndex, WorldRoom } from "./world-format.ts";

const HERE = dirname(fileURLToPath(import.meta.url));
const THREE = resolve(HERE, "../node_modules/three");
const SIZES = { phone: [390, 844, 2], desktop: [1440, 900, 1] } as const;
const ORIGIN = "http://look.local";
const OUT = "/tmp/look";

const words = process.argv.slice(2);
const settings = Object.fromEntries(
  words.filter((word) => word.includes("=")).map((word) => word.split("=") as [string, string]),
);
const [world = resolve(HERE, "../.cache/world"), wanted] = words.filter((w) => !w.includes("="));
const index: WorldIndex = JSON.parse(await readFile(join(world, "index.json"), "utf8"));
const rooms = index.rooms.filter((room) => !wanted || wanted.split(",").includes(room.key));

await mkdir(OUT, { recursive: true });
const browser = await chromium.launch({
  executablePath: findChromium(),
  args: ["--use-angle=swiftshader", "--enable-unsafe-swiftshader"],
});
try {
  for (const name of (settings.sizes ?? "phone,desktop").split(",") as (keyof typeof SIZES)[]) {
    for (const room of rooms) await photograph(browser, room, name);
  }
} finally {
  await browser.close();
}

async function photograph(browser: Browser, room: WorldRoom, sizeName: keyof typeof SIZES) {
  const [width, height, deviceScaleFactor] = SIZES[sizeName];
  const page = await browser.newPage({ viewport: { width, height }, deviceScaleFactor });
  page.on("pageerror", (error) => console.error(error));
  page.on("console", (message) => console.log(message.text()));
  await page.route(`${ORIGIN}/**`, async (route) => {
    const path = new URL(route.request().url()).pathname;
    if (path === "/")
      return route.fulfill({ contentType: "text/html", path: join(HERE, "look.html") });
    const file = path.startsWith("/three/")
      ? join(THREE, path.slice(7))
      : join(world, "store", room.root, path);
    const contentType = path.endsWith(".js") ? "text/javascript" : "application/octet-stream";
    return route.fulfill({ contentType, body: await readFile(file) });
  });
  await page.goto(`${ORIGIN}/`);
  const states = (settings.states ?? "0,1,2").split(",").map(Number);
  for (const state of states) {
    await page.evaluate(
      (view) => (window as unknown as { show(view: unknown): Promise<void> }).show(view),
      { state, ...Object.fromEntries(Object.entries(settings).map(([k, v]) => [k, Number(v)])) },
    );
    const name = `${room.key}-${LIGHTS[state]}-${sizeName}${settings.as ?? ""}`;
    await page.screenshot({ path: join(OUT, `${name}.png`) });
    console.log(join(OUT, `${name}.png`));
  }
  await page.close();
}
