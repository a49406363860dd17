import assert from "node:assert/strict";
import sharp from "sharp";
import { type Driver, failOnErrors } from "./drivers.ts";
import { createVisitor, query, READY, ROOM, showTime } from "./visit.ts";

/** Steps of 255 by which the colour of a region may differ: a person breathes and looks around. */
const TOLERANCE = 8;
const REGION_PIXELS = 25;

type Portraits = Map<string, Buffer>;

/** Leaves nothing but what WebGL draws, on the same ground in each browser. */
const SHOW_CANVAS_ONLY = `document.head.append(
  Object.assign(document.createElement("style"), {
    textContent: \`
      :root { color-scheme: light; background: white !important }
      body * { visibility: hidden !important }
      #viewport canvas { visibility: visible !important }
    \`,
  }),
)`;

/** Whatever was asked for is drawn after so many. */
const TEN_FRAMES = `new Promise((resolve) => {
  let left = 10;
  const next = () => (left-- > 0 ? requestAnimationFrame(next) : resolve());
  next();
})`;

/** Pictures of a still room in which nobody lives, and of one person who stands there. */
export async function portray(name: string, browser: Driver, address: string): Promise<Portraits> {
  const visitor = createVisitor(name, browser);
  const portraits: Portraits = new Map();
  async function take(subject: string) {
    await browser.evaluate(TEN_FRAMES);
    portraits.set(subject, await visitor.photograph(subject));
  }
  const drawAs = (mode: string) =>
    browser.evaluate(`${query(`.avatar-study [name="mode"][value="${mode}"]`)}.click()`);

  await browser.open(`${address}?id=${ROOM.id}&study=avatar`);
  await visitor.see(READY);
  await visitor.see('.avatar-study[data-state="ready"]');
  await browser.evaluate(SHOW_CANVAS_ONLY);
  await drawAs("room");
  await showTime(visitor, 0);
  await take("room-by-day");
  await showTime(visitor, 2);
  await take("room-at-night");
  await drawAs("illustrated");
  await take("person");
  await failOnErrors(browser);
  return portraits;
}

/** The mean colour of each region. */
async function colours(picture: Buffer): Promise<Buffer> {
  const { width, height } = await sharp(picture).metadata();
  const size = { width: width / REGION_PIXELS, height: height / REGION_PIXELS };
  return sharp(picture)
    .removeAlpha()
    .resize({ ...size, fit: "fill" })
    .raw()
    .toBuffer();
}

/** Fails where a region has another colour than in Chromium. */
export async function compare(name: string, portraits: Portraits, chromium: Portraits) {
  for (const [subject, picture] of portraits) {
    const [seen, expected] = await Promise.all([colours(picture), colours(chromium.get(subject)!)]);
    const difference = Math.max(...seen.map((value, at) => Math.abs(value - expected[at]!)));
    const summary = `${name} draws "${subject}" unlike Chromium, by up to ${difference} of 255`;
    assert(difference <= TOLERANCE, summary);
  }
}
