import { expect, test, vi } from "vitest";
import type { RoomEntry } from "../../feed/plaza-rooms.ts";
import { createTestHome } from "../test-home.ts";
import { createObservations } from "./observations.ts";

test("a room counts as seen once the layer over it is gone", async () => {
  const { home, ops } = createTestHome(createObservations);
  const observe = vi.spyOn(home.make, "observeSocial");
  const seen = () =>
    observe.mock.calls.findLast(([name]) => name === "space_foreground")?.[1].visible;
  const room = { id: "a", title: "", source: { kind: "catalog" } };
  Object.assign(home.state.list, { current: room, recommendationIdentityReady: true });
  Object.assign(home.state.attached, { root: {}, roomId: "a" });
  const film = document.createElement("section");
  film.className = "dravenly-startup";
  home.elements.phone.append(film);
  ops.startExposure();
  Object.assign(home.elements.viewport.dataset, { loadState: "ready", entryLoadStatus: "ready" });
  await expect.poll(seen).toBe(0);
  film.remove();
  await expect.poll(seen).toBe(1);
});

test("a room that was loaded beneath the plaza counts as entered once the plaza shows it", () => {
  const { home, ops } = createTestHome(createObservations);
  const observe = vi.spyOn(home.make, "observeSocial");
  const outcomes = () =>
    observe.mock.calls
      .filter(([name]) => name === "space_enter_result")
      .map(([, { outcome }]) => outcome);
  const room = { id: "a", title: "", source: { kind: "catalog" } } as RoomEntry;
  const plaza = { active: true };
  Object.assign(home.state.list, { current: room });
  Object.assign(home.state.attached, { root: {}, roomId: "a" });
  Object.assign(home.peers, { plaza });
  Object.assign(home.elements.viewport.dataset, { loadState: "ready", entryLoadStatus: "ready" });
  ops.beginVisit(room, home.state.load.requestId).end();
  expect(outcomes()).toEqual([]);
  plaza.active = false;
  ops.socialForeground();
  ops.socialForeground();
  expect(outcomes()).toEqual(["presented"]);
});
