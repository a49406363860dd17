import { expect, test } from "vitest";
import { authSceneMarkup, startupArtLayout } from "./auth-scene.ts";

test("the photograph and its edge fit a phone and a desktop", () => {
  const phone = Object.values(startupArtLayout(390, 844)!).map((value) => value.toFixed(3));
  expect(phone.join(" ")).toBe("390.000 532.480 -135.200 -169.200 489.141 276.201");
  const desktop = startupArtLayout(1440, 900, true)!;
  expect(desktop).toMatchObject({ frameWidth: 810, top: -522 });
  expect(desktop.edgeRight).toBeCloseTo(403.0632, 4);
  expect(startupArtLayout(0, 844)).toBeUndefined();
});

test("two artworks of one page share no ids, and only night has the night photograph", () => {
  const markup = authSceneMarkup("night", "my wall!");
  expect(markup.match(/id="([^"]+)"/g)).toEqual(['id="mywall-hex"', 'id="mywall-rooms"']);
  expect(markup.match(/<image /g)).toHaveLength(48);
  expect(markup).toContain("home-night-rest-soft-v4.webp");
  const plain = authSceneMarkup("dusk", "other", false, false);
  expect(plain).toMatch(/^<div class="auth-veil">.*home-day-bed-landing-v5\.webp/);
});
