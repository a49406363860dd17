import type { WebGLRenderer } from "three";
import { expect, test } from "vitest";
import { createPanels } from "./around/panels.ts";
import { createRoam } from "./around/roam.ts";
import { createLifecycle } from "./lifecycle.ts";
import { createStatus } from "./room/status.ts";
import { createTestHome } from "./test-home.ts";

/** A visitor who is on the way back from the roaming view, to a room that doesn't load yet. */
function returnFromRoaming() {
  const { home, ops } = createTestHome(createLifecycle, createStatus, createRoam, createPanels);
  const canvas = document.createElement("canvas");
  const renderer = { domElement: canvas } as WebGLRenderer;
  Object.assign(home.stage, { renderer });
  Object.assign(home.state.list, { current: { id: "a" } });
  ops.captureRoomView.mockReturnValue({ roomId: "a", time: 0 });
  ops.presentTime.mockResolvedValue(true);
  ops.startAtlasResidency();
  ops.startRetryButton();
  ops.startRoam();
  home.peers.roam!.open({ action: "roam", roomId: "a" });
  const loseContext = () => {
    canvas.dispatchEvent(new Event("webglcontextlost"));
    canvas.dispatchEvent(new Event("webglcontextrestored"));
  };
  const letRoomLoad = () =>
    ops.loadRoom.mockImplementation(async () => {
      if (!ops.admitLoad()) return;
      Object.assign(home.state.attached, { root: {}, roomId: "a" });
      Object.assign(home.state.lighting, { preparation: Promise.resolve(true) });
      ops.showRoomReady();
    });
  const isBack = () => !home.peers.roam!.pending && !home.peers.roam!.restoring;
  return { home, ops, loseContext, letRoomLoad, isBack };
}

test("a press on retry brings back a room that lost its context twice, also after roaming", async () => {
  const { home, ops, loseContext, letRoomLoad, isBack } = returnFromRoaming();
  letRoomLoad();
  for (const _ of "12") loseContext();
  expect(await ops.resumeOpeningRoom()).toBe(false);
  home.elements.retryRoom.click();
  await expect.poll(isBack).toBe(true);
  expect(home.elements.viewport.dataset.loadState).toBe("ready");
});

test("a context that comes back goes on with the return, not with the room alone", async () => {
  const { ops, loseContext, letRoomLoad, isBack } = returnFromRoaming();
  expect(await ops.resumeOpeningRoom()).toBe(false);
  letRoomLoad();
  loseContext();
  await expect.poll(isBack).toBe(true);
});

test("a return that was cut short and is still ending begins anew for whoever waits for it", async () => {
  const { home, ops, letRoomLoad, isBack } = returnFromRoaming();
  const active = new AbortController();
  Object.assign(home.state.load, { active });
  let endLoad = () => {};
  ops.loadRoom.mockReturnValue(new Promise<void>((done) => (endLoad = done)));
  ops.resumeOpeningRoom();
  await expect.poll(() => ops.loadRoom.mock.calls.length).toBe(1);
  ops.setProductPanelActive(true);
  active.abort();
  ops.setProductPanelActive(false);
  letRoomLoad();
  endLoad();
  await expect.poll(isBack).toBe(true);
});
