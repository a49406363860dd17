import { expect, test, vi } from "vitest";
import {
  DEFAULT_ROOM_VIEW,
  initialRoomView,
  plazaDisplayTitle,
  publicationCommunity,
  roomDisplayTitle,
} from "./room-presentation.ts";
import type { SceneRecord } from "./scene-records.ts";

vi.mock("./order/editorial-tables.ts", () => ({
  reviewedViews: new Map([["https://m.example/a.glb", { yaw: 1, pitch: 0.5 }]]),
  reviewedTitles: new Map([["a", "Loft·result_0"]]),
}));

test("only generated titles get their variant counted from one", () => {
  expect(roomDisplayTitle("Loft·result_12", true)).toBe("Loft · 方案 13");
  expect(roomDisplayTitle("Loft · result_0 x", true)).toBe("Loft · result_0 x");
  expect(roomDisplayTitle("Loft·result_0")).toBe("Loft·result_0");
  expect(plazaDisplayTitle("Loft·result_0", "a")).toBe("Loft · 方案 1");
  expect(plazaDisplayTitle("Loft·result_0", "b")).toBe("Loft·result_0");
  expect(plazaDisplayTitle("Mine·result_0", "a")).toBe("Mine·result_0");
});

test("a room opens with its reviewed view, else with a copy of the usual one", () => {
  expect(initialRoomView("https://m.example/a.glb")).toEqual({ yaw: 1, pitch: 0.5 });
  const view = initialRoomView("https://m.example/b.glb");
  view.yaw = 9;
  expect(initialRoomView("https://m.example/b.glb")).toEqual(DEFAULT_ROOM_VIEW);
});

const share = (members: Partial<SceneRecord>) =>
  publicationCommunity({ id: "a", state: "ready", ...members } as SceneRecord);

test("shows what the author of a shared room wrote, within its limits", () => {
  expect(share({ state: "running" })).toBeUndefined();
  const description = ` ${"🏠".repeat(20)} `;
  expect(share({ description, presentation: {} })?.description).toBe("🏠".repeat(15));
  expect(share({ description })?.description).toBe("🏠".repeat(20));
  const long = "字".repeat(3000);
  const own = share({ presentation: { location: long, introduction: long } });
  expect([own?.location?.label?.length, own?.owner_story.text.length]).toEqual([100, 2000]);
  const plain = share({ description: long, bgm_url: "https://music.example/a", bgm_name: long });
  expect([plain?.description.length, plain?.music.day?.name.length]).toEqual([150, 100]);

  const presentation = {
    location: " 杭州 ",
    introduction: "欢迎",
    day_bgm_url: "https://music.example/day.mp3",
    night_bgm_url: " https://music.example/night.mp3",
  };
  expect(share({ presentation, bgm_url: "https://music.example/old.mp3" })).toMatchObject({
    location: { source: "not_provided", label: "杭州" },
    owner_story: { source: "authored", text: "欢迎" },
    music: { day: { name: "背景音乐", period: "day" }, night: null },
  });
  const old = share({ bgm_url: "https://music.example/old.mp3", bgm_name: "旧歌" });
  expect(old?.music.day).toEqual(old?.music.night);
  expect(old?.music.day).toMatchObject({ name: "旧歌", period: "all" });
  for (const bgm_url of ["ftp://music.example/a.mp3", "https://me@music.example/a.mp3", "a.mp3"])
    expect(share({ bgm_url })?.music.day).toBeNull();
});
