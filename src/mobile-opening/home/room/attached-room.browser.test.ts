import { BoxGeometry, Group, Mesh } from "three";
import { expect, test } from "vitest";
import type { SceneResult } from "../../room-files/scene-result.ts";
import { emptyAttachedRoom } from "../state.ts";
import { createTestHome } from "../test-home.ts";
import { createAttachedRoom } from "./attached-room.ts";

test.each([
  [1, true],
  [Infinity, false],
])("a room %s m wide is framed, or has failed: no camera could see it", (width, isShown) => {
  const { ops } = createTestHome(createAttachedRoom);
  const root = new Group().add(new Mesh(new BoxGeometry(width, 3, 4)));
  const result = { model_url: "https://rooms.test/scene.glb" } as SceneResult;
  const attach = () => ops.attachRoom({ ...emptyAttachedRoom(), root, result });
  if (isShown) attach();
  else expect(attach).toThrow("空间暂时无法加载");
  expect(ops.frameRoom).toHaveBeenCalledTimes(Number(isShown));
});
