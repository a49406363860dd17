import { expect, test, vi } from "vitest";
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
