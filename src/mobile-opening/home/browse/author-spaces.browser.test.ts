import { expect, test, vi } from "vitest";
import { createAuthorSpaceScope } from "../../social/authors/author-space-scope.ts";
import { publishedRoom } from "../../social/test-rooms.ts";
import { createTestHome } from "../test-home.ts";
import { createCameraView } from "../view/camera-view.ts";
import { createAuthorSpaces } from "./author-spaces.ts";

test("leaving an author's space brings back the view and the plaza's origin as they were", async () => {
  const { home, ops } = createTestHome(createAuthorSpaces, createCameraView);
  const { state, peers, elements } = home;
  const [room, theirs] = [publishedRoom("a"), publishedRoom("b", { ownerUserId: "ann" })];
  const view = { roomId: room.id, yaw: 0.3, pitch: 0.5, zoom: 1.1, panX: 0, panY: 0, time: 2 };
  const held = { ...view, focusReturnView: { ...view, zoom: 0.8 } };
  Object.assign(state.list, { rooms: [room], filtered: [room], current: room });
  Object.assign(state.attached, { root: {}, roomId: room.id });
  Object.assign(state.lighting, { preparation: Promise.resolve(true) });
  Object.assign(state.page, { productRoomView: held });
  Object.assign(state.plaza, { origin: { ...view, yaw: 0.9 } });
  elements.viewport.dataset.loadState = "ready";
  ops.setRoomList.mockImplementation((list) => Object.assign(state.list, list));
  ops.presentTime.mockResolvedValue(true);
  vi.spyOn(home.make, "createAuthorSpaceScope").mockImplementation((hooks) =>
    createAuthorSpaceScope({ ...hooks, prepare: async () => ({ ...theirs, community: {} }) }),
  );
  ops.startAuthorSpaces();

  const request = { token: "t", userId: "ann", selectedRoomId: theirs.id, rooms: [theirs] };
  expect(await peers.authorSpace.open(request)).toBe(true);
  expect(state.list.filtered).toMatchObject([{ id: theirs.id }]);
  expect(elements.roomCapture.disabled).toBe(true);
  held.yaw = held.focusReturnView.zoom = 2;
  Object.assign(state.plaza.origin!, { roomId: theirs.id });

  expect(await peers.authorSpace.leave()).toBe(true);
  expect(state.list.current).toBe(room);
  expect(state.view).toMatchObject({ yaw: 0.3, zoom: 1.1, focusReturnView: { zoom: 0.8 } });
  expect(state.plaza.origin).toEqual({ ...view, yaw: 0.9 });
  expect(ops.presentTime).toHaveBeenCalledWith(2);
  expect(elements.roomCapture.disabled).toBe(false);
});
