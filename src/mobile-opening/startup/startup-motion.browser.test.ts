import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { mountStartupMotion } from "./startup-motion.ts";

const root = document.documentElement;

beforeEach(() => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  root.dataset.tolvaneNativeFilm = "true";
});
afterEach(() => {
  vi.useRealTimers();
  delete root.dataset.tolvaneNativeFilm;
  document.body.replaceChildren();
});

function mount(startAt = 0) {
  const clock = { ms: startAt };
  const layer = document.createElement("section");
  document.body.append(layer);
  const film = mountStartupMotion(layer, { elapsed: () => clock.ms });
  onTestFinished(() => film.dispose());
  const shown = <Tag extends "video" | "img">(tag: Tag) => layer.querySelector(tag);
  return { clock, layer, film, shown };
}

const hear = (element: HTMLElement, name: string) =>
  new Promise((heard) => element.addEventListener(name, heard, { once: true }));

test("a film that starts late joins the clock, and gives its decoder back at its time", async () => {
  const { layer, shown } = mount(2000);
  const video = shown("video")!;
  await hear(video, "playing");
  expect(layer.dataset.motion).toBe("playing");
  expect(video.currentTime).toBeGreaterThanOrEqual(1.9);
  vi.advanceTimersByTime(2550);
  expect([layer.dataset.motion, video.getAttribute("src")]).toEqual(["settled", null]);
});

test("a film that may not start becomes images, unless its time is nearly over", async () => {
  const refusal = new DOMException("Gesture needed", "NotAllowedError");
  const play = vi.spyOn(HTMLVideoElement.prototype, "play").mockRejectedValue(refusal);
  onTestFinished(() => play.mockRestore());
  const early = mount(1000);
  // The image isn't there yet; its load passes the layer before the film hears of it.
  await new Promise((done) => {
    early.layer.addEventListener("load", () => requestAnimationFrame(done), { capture: true });
  });
  expect(early.shown("img")).not.toBeNull();
  expect([early.layer.dataset.motion, early.shown("video")]).toEqual(["playing", null]);
  vi.advanceTimersByTime(3550);
  expect([early.layer.dataset.motion, early.shown("img")]).toEqual(["settled", null]);

  const late = mount(4400);
  expect([late.layer.dataset.motion, late.shown("img")]).toEqual(["fallback", null]);
});

test("a hidden page pauses the film; coming back too late ends it", async () => {
  const { clock, layer, film, shown } = mount();
  const video = shown("video")!;
  // A start that a pause overtakes isn't refused.
  film.visibility(true);
  film.visibility(false);
  await hear(video, "playing");
  film.visibility(true);
  expect(video.paused).toBe(true);
  clock.ms = 3000;
  film.visibility(false);
  await hear(video, "seeked");
  expect(video.currentTime).toBeGreaterThanOrEqual(2.9);
  clock.ms = 4400;
  film.visibility(false);
  expect(layer.dataset.motion).toBe("settled");
});
