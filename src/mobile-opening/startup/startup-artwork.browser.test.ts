import { afterEach, expect, test } from "vitest";
import { mountStartupArtwork } from "./startup-artwork.ts";

// Browsers refuse this port at once; a made-up name would wait for the machine's resolver.
const library = "https://127.0.0.1:1";
const manifestUrl = `${library}/manifest.json`;
const item = { id: "sea", theme: "any", order: 0, focus_x: 0.25 };
const manifest = {
  schema_version: 1,
  product: "tolvane",
  revision: "r-1",
  selection: "first",
  items: [{ ...item, image_url: `${library}/sea.webp` }],
};
const fetcher = async () => Response.json(manifest);

afterEach(() => document.body.replaceChildren());

function pictureOf(width: number, height: number): string {
  const canvas = Object.assign(document.createElement("canvas"), { width, height });
  canvas.getContext("2d")!.fillRect(0, 0, width, height);
  return canvas.toDataURL();
}

/** Loads this picture whatever address it is given, as no server stands behind the library's. */
function detachedImage(picture: string): HTMLImageElement {
  const image = new Image();
  const load = () => image.setAttribute("src", picture);
  return Object.defineProperty(image, "src", { set: load });
}

function mount(picture: string, canReplace = () => true) {
  document.body.innerHTML = `<section><img class="auth-art" src="${pictureOf(2, 3)}"></section>`;
  const layer = document.querySelector("section")!;
  const image = layer.querySelector("img")!;
  const createImage = () => detachedImage(picture);
  const patience = { manifestTimeoutMs: 60_000, imageTimeoutMs: 60_000 };
  const options = { fetcher, manifestUrl, createImage, canReplace, ...patience };
  const artwork = mountStartupArtwork(layer, options);
  return { layer, image, artwork, builtIn: image.src };
}

test("a library photograph that fails later gives the built-in one back as it was", async () => {
  const { layer, image, artwork, builtIn } = mount(pictureOf(320, 320));
  expect(layer.dataset).toMatchObject({ artSource: "bundled", artLibraryState: "loading" });
  expect(await artwork.settled).toBe(true);
  expect(layer.dataset).toMatchObject({ artSource: "remote", artId: "sea", artRevision: "r-1" });
  expect(layer.style.getPropertyValue("--startup-art-focus-x")).toBe("25%");
  // Its address leads nowhere, so that the browser reports the failure by itself.
  await expect.poll(() => image.src).toBe(builtIn);
  expect({ ...layer.dataset }).toEqual({ artSource: "bundled", artLibraryState: "fallback" });
  expect(layer.style).toHaveLength(0);
});

test("a small or a late photograph is never shown", async () => {
  const small = mount(pictureOf(319, 2000));
  expect(await small.artwork.settled).toBe(false);
  expect([small.image.src, small.layer.dataset.artLibraryState]).toEqual([
    small.builtIn,
    "fallback",
  ]);
  const times = [true, false];
  const late = mount(pictureOf(320, 320), () => times.shift()!);
  expect(await late.artwork.settled).toBe(false);
  expect(late.image.src).toBe(late.builtIn);
});
