/*
 * Checks the logic of the time of day without a renderer, from states to stops, to a sample, to
 * its commit. The cache tests use a fake loader and watch texture disposal. The presenter tests
 * replace the residency with jobs that are finished or failed by hand, which fixes the order in
 * which samples arrive and activations end.
 */
import { Texture } from "three";
import { describe, expect, test, vi } from "vitest";
import {
  type AtlasMapSet,
  advanceLighting,
  createLightingCache,
  sampleLighting,
} from "./lighting.ts";
import { createLightingPresenter } from "./lighting-presenter.ts";
import { lightingStops } from "./lighting-stops.ts";

function atlases(): AtlasMapSet {
  return new Map([["atlas_0", new Texture()]]);
}

describe("time of day", () => {
  // The input order doesn't matter, and `day_other` is dropped because an earlier name already
  // stands for the day.
  const stops = lightingStops(["night_open_on", "day_open_off", "day_other"]);

  test("stops keep their place when a state is missing", () => {
    expect(stops).toEqual([
      { state: "day_open_off", position: 0 },
      { state: "night_open_on", position: 2 },
    ]);
    expect(lightingStops(["evening"])).toEqual([{ state: "evening", position: 1 }]);
  });

  // The stops lie at 0 and 2, so 1 gives a mix of (1 - 0) / (2 - 0) = 0.5. At 2 both searches find
  // the night, hence mix 0, and -3 is clamped to 0.
  test.each([
    [1, ["day_open_off", "night_open_on", 1, 0.5]],
    [2, ["night_open_on", "night_open_on", 2, 0]],
    [-3, ["day_open_off", "day_open_off", 0, 0]],
  ])("position %d lies between its states", (value, expected) => {
    const { from, to, position, mix } = sampleLighting(stops, value);
    expect([from, to, position, mix]).toEqual(expected);
  });

  test("easing ends exactly and doesn't leap after a pause", () => {
    // Elapsed time is capped at 0.1 s, so a pause of 5 s moves no further than that: about 0.59 of
    // the way. In the next line the rest is below 0.0001, so the target itself is returned.
    expect(advanceLighting(0, 1, 5)).toBe(advanceLighting(0, 1, 0.1));
    expect(advanceLighting(0.99995, 1, 0.016)).toBe(1);
  });
});

describe("atlas cache", () => {
  test("loads a state once for everybody, and again after a failure", async () => {
    const load = vi.fn(async () => atlases());
    load.mockRejectedValueOnce(new Error("offline"));
    const cache = createLightingCache("day", atlases(), load);
    await expect(cache.prepare(["day", "night"])).rejects.toThrow("offline");
    // Both calls want the night while it loads, and the second joins the first. With the failed
    // attempt that makes two loads; the day was there from the start.
    await Promise.all([cache.prepare(["night"]), cache.prepare(["night", "day"])]);
    expect(load).toHaveBeenCalledTimes(2);
    expect([...cache.maps.keys()]).toEqual(["day", "night"]);
  });

  test("releases what it holds, and what arrives too late", async () => {
    const sets = [atlases(), atlases()];
    const disposals = sets.map((set) => vi.spyOn(set.get("atlas_0")!, "dispose"));
    const cache = createLightingCache("day", sets[0], async () => sets[1]);
    // The cache is disposed before this load delivers. The set that then arrives is never stored,
    // so `store` has to release it itself.
    const late = cache.prepare(["night"]);
    cache.dispose();
    await expect(late).rejects.toThrow("Aborted");
    for (const disposed of disposals) expect(disposed).toHaveBeenCalledOnce();
    expect(cache.maps.size).toBe(0);
    // The signal is checked before the disposed flag, so the caller gets its own reason and not
    // the general abort error.
    await expect(cache.prepare(["day"], AbortSignal.abort("left"))).rejects.toBe("left");
  });
});

describe("presenter", () => {
  const day = atlases();
  const night = atlases();
  // The position identifies a sample in `shown`; `toMaps` decides whether it needs textures beyond
  // those of the day.
  const sample = (position: number, toMaps = day) => ({
    ...{ from: "day", to: "night", position, mix: position },
    ...{ fromMaps: day, toMaps },
  });

  /** A residency whose activations the test finishes by hand. */
  function setUp(status = "current") {
    const jobs: { finish(): void; fail(error: Error): void }[] = [];
    const activate = vi.fn((_: unknown, apply: () => void) => {
      return new Promise<true>((resolve, fail) => {
        jobs.push({
          fail,
          // Applies before it resolves, so the commit happens inside the activation and before
          // `present` resolves.
          finish() {
            apply();
            resolve(true);
          },
        });
      });
    });
    const shown: number[] = [];
    const hooks = { onError: vi.fn(), onSettled: vi.fn() };
    const presenter = createLightingPresenter({
      residency: { activate, activationStatus: () => status as "current" },
      commit: ({ position }) => void shown.push(position),
      ...hooks,
    });
    return { presenter, jobs, activate, shown, ...hooks };
  }

  test("of all samples that come while one is made ready, only the last is shown", async () => {
    const { presenter, jobs, activate, shown } = setUp();
    const first = presenter.present(sample(0.1));
    // 0.3 replaces 0.2 in the single waiting place. It needs the night's textures, which the
    // running activation doesn't bring, so 0.1 is still committed first.
    for (const position of [0.2, 0.3]) void presenter.present(sample(position, night));
    jobs[0].finish();
    expect(await first).toBe(true);
    // The next activation starts in a later microtask, once the first result has settled, so its
    // job has to be awaited.
    await expect.poll(() => jobs).toHaveLength(2);
    void presenter.present(sample(0.4, night));
    jobs[1].finish();
    expect(await presenter.settled()).toBe(true);
    // 0.4 needed no texture that 0.3 hadn't brought.
    expect(shown).toEqual([0.1, 0.4]);
    expect(activate).toHaveBeenCalledTimes(2);
  });

  test.each([
    ["current", 1],
    ["retired", 0],
  ])("a failure of a %s activation is told %d times", async (status, times) => {
    const { presenter, jobs, onError, onSettled } = setUp(status);
    const result = presenter.present(sample(0));
    // An abort error on purpose: where the residency reports a status, that decides and not the
    // kind of error.
    jobs[0].fail(new DOMException("Atlas suspended", "AbortError"));
    expect(await result).toBe(false);
    await presenter.settled();
    expect(onError).toHaveBeenCalledTimes(times);
    expect(onSettled).toHaveBeenCalledOnce();
  });

  test("a disposed presenter shows nothing more", async () => {
    const { presenter, jobs, shown, onSettled } = setUp();
    const running = presenter.present(sample(0));
    presenter.dispose();
    jobs[0].finish();
    await running;
    expect(await presenter.present(sample(1))).toBe(false);
    expect(await presenter.settled()).toBe(false);
    expect([shown, onSettled.mock.calls]).toEqual([[], []]);
  });

  // Nothing is awaited, since the commit happens within the call to `present`.
  test("without a residency every sample shows at once", () => {
    const commit = vi.fn();
    void createLightingPresenter({ commit }).present(sample(0.5));
    expect(commit).toHaveBeenCalledOnce();
  });
});
