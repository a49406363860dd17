import { afterEach, expect, test, vi } from "vitest";
import { tabStorage } from "../../../lib/storage.ts";
import { weatherDescription } from "./weather-labels.ts";
import { createWeatherPanel } from "./weather-panel.ts";
import { createWeatherService, weatherEndpointFor } from "./weather-service.ts";

afterEach(() => {
  vi.useRealTimers();
  sessionStorage.clear();
});

test("codes are numbers, and only the clear sky knows the night", () => {
  const labels = [0, 3, "3", 95, undefined].map((code) => weatherDescription(code, false).label);
  expect(labels).toEqual(["晴夜", "阴天", "天气未知", "雷雨", "天气未知"]);
});

test("a public page asks no service without https", () => {
  const endpoints = ["a.example", "localhost"].map((host) =>
    weatherEndpointFor(host, "http://w.example/"),
  );
  expect(endpoints).toEqual([undefined, "http://w.example/"]);
});

test("the panel shows the last city asked for, keeps answers, and gives up on a stalled one", async () => {
  const fetcher = vi.fn<typeof fetch>(async (url, { signal } = {}) => {
    if (/city=wet/.test(String(url))) return Response.json({ code: 63, temperature: 14.6 });
    return new Promise((_, reject) => signal?.addEventListener("abort", reject));
  });
  const board = document.createElement("div");
  const service = createWeatherService({
    endpoint: "https://w.example/",
    storage: tabStorage,
    fetcher,
  });
  const panel = createWeatherPanel(board, { service, onChange() {} });
  const shown = () => [board.querySelector("summary")!.textContent, panel.state().code];
  await Promise.all([panel.show({ city: "silent" }), panel.show({ city: "wet" })]);
  expect(shown()).toEqual(["有雨15°", 63]);

  vi.useFakeTimers();
  void panel.show({ city: "silent" });
  expect(shown()).toEqual(["天气…", undefined]);
  await vi.advanceTimersByTimeAsync(8000);
  expect(shown()).toEqual(["天气未知", undefined]);
  await panel.show({ city: "wet" });
  expect([panel.state().code, fetcher.mock.calls.length]).toEqual([63, 3]);
});
