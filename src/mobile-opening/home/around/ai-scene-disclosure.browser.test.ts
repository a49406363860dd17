import { expect, test } from "vitest";
import { attachAiSceneDisclosure } from "./ai-scene-disclosure.ts";

test("the caption shows in mainland China only, and only under a room that is shown", async () => {
  const [host, viewport] = [document.createElement("div"), document.createElement("div")];
  attachAiSceneDisclosure(host, viewport, "GLOBAL");
  expect(host.children).toHaveLength(0);

  const detach = attachAiSceneDisclosure(host, viewport, "CN");
  const shownWith = async (state: DOMStringMap) => {
    await Object.assign(viewport.dataset, state);
    return !host.querySelector("span")!.hidden;
  };
  expect(await shownWith({ loadState: "ready" })).toBe(false);
  expect(await shownWith({ roomId: "a" })).toBe(true);
  expect(await shownWith({ loadState: "loading" })).toBe(false);
  detach();
  expect(host.children).toHaveLength(0);
});
