import { expect, test } from "vitest";
import {
  chooseStartupArtwork,
  loadStartupArtwork,
  validateStartupArtworkManifest,
} from "./startup-art-manifest.ts";

const manifestUrl = "https://content.example/manifest.json";
const item = (more: object = {}) => ({
  id: "a",
  image_url: "https://content.example/art/a.JPG",
  theme: "any",
  order: 0,
  ...more,
});
const manifest = (items: unknown[], more: object = {}) => ({
  schema_version: 1,
  product: "tolvane",
  revision: "r-1",
  selection: "first",
  items,
  ...more,
});
const withImage = (image_url: string) => manifest([item({ image_url })]);
const transform = { scale: 3, rotation: -180, offset_x: 1, offset_y: 0 };

test("items come back complete and in their order", () => {
  const items = [item({ id: "b", order: 2 }), item({ id: "c", order: 1, focus_x: 1, transform })];
  const valid = validateStartupArtworkManifest(manifest(items), manifestUrl);
  expect(valid.items).toMatchObject([
    { id: "c", focus_x: 1, focus_y: 0.5, transform },
    { id: "b", transform: { scale: 1, rotation: 0, offset_x: 0, offset_y: 0 } },
  ]);
});

test.each([
  ["another version", manifest([], { schema_version: 2 })],
  ["an unknown member", manifest([], { note: "" })],
  ["too many items", manifest(Array.from({ length: 101 }, (_, id) => item({ id: `${id}` })))],
  ["an id twice", manifest([item(), item()])],
  ["a broken order", manifest([item({ order: 1.5 })])],
  ["an order out of range", manifest([item({ order: 100_001 })])],
  ["a null focus", manifest([item({ focus_x: null })])],
  ["half a transform", manifest([item({ transform: { scale: 1, rotation: 0 } })])],
  ["a null transform", manifest([item({ transform: null })])],
  ["a plain http image", withImage("http://content.example/a.jpg")],
  ["a foreign image", withImage("https://other.example/a.jpg")],
  ["an image without an origin", withImage("/a.jpg")],
  ["a user name", withImage("https://me@content.example/a.jpg")],
  ["a query", withImage("https://content.example/a.jpg?v=2")],
  ["a fragment", withImage("https://content.example/a.jpg#x")],
  ["another kind of file", withImage("https://content.example/a.gif")],
])("refuses a manifest with %s", (_, value) => {
  expect(() => validateStartupArtworkManifest(value, manifestUrl)).toThrow(
    new TypeError("invalid_startup_art_manifest"),
  );
});

test("the theme and the draw decide which photograph is taken", () => {
  const items = ["night", "day", "any"].map((theme) => item({ id: theme, theme }));
  const drawn = validateStartupArtworkManifest(
    manifest(items, { selection: "random" }),
    manifestUrl,
  );
  const choose = (theme: string, random: number) =>
    chooseStartupArtwork(drawn, theme, () => random)?.id;
  expect([choose("night", 0.999), choose("night", 0), choose("day", Number.NaN)]).toEqual([
    "night",
    "any",
    "any",
  ]);
  expect(chooseStartupArtwork({ ...drawn, items: drawn.items.slice(2) }, "day")).toBeUndefined();
});

const json = { "content-type": "application/json; charset=utf-8" };
const body = JSON.stringify(manifest([item()]));
/** Right but for a letter that isn't UTF-8. */
const damaged = Buffer.from(body.replace("a.JPG", "é.JPG"), "latin1");
const padded = body + " ".repeat(65_537 - body.length);

test.each([
  [new Response(body, { headers: json }), undefined],
  [new Response(body, { headers: { "content-type": "application/jsonx" } }), /unavailable/],
  [new Response(body, { status: 404, headers: json }), /unavailable/],
  [new Response("{}", { headers: { ...json, "content-length": "70000" } }), /too_large/],
  [new Response(padded, { headers: json }), /too_large/],
  [new Response(damaged, { headers: json }), TypeError],
])("reads a library's answer %#", async (response, failure) => {
  const loading = loadStartupArtwork({ fetcher: async () => response, manifestUrl });
  if (failure) await expect(loading).rejects.toThrow(failure);
  else expect(await loading).toMatchObject({ item: { id: "a" }, revision: "r-1" });
});

test("an answer that comes too late, or after its caller left, counts for nothing", async () => {
  const never = () => new Promise<Response>(() => {});
  const late = loadStartupArtwork({ fetcher: never, manifestUrl, timeoutMs: 5 });
  await expect(late).rejects.toThrow("startup_art_cancelled");
  const signal = AbortSignal.abort();
  const left = loadStartupArtwork({ fetcher: never, manifestUrl, signal });
  await expect(left).rejects.toThrow("startup_art_cancelled");
});
