import type { Mesh } from "three";
import { expect, it, vi } from "vitest";
import { createPresencePreparation, PREPARATION_GEOMETRY_CHANGED } from "./presence-preparation.ts";
import { block, boxRoom } from "./testing/box-room.ts";

it.each<[string, (chair: Mesh) => unknown]>([
  ["moves", (chair) => chair.translateX(0.001)],
  ["is carried", (chair) => chair.parent?.translateY(1)],
  ["goes", (chair) => chair.removeFromParent()],
  ["gets a part", (chair) => chair.add(chair.clone())],
  ["is reshaped", (chair) => chair.geometry.scale(2, 1, 1)],
])("ends when a mesh %s, but not when it is hidden", (_, change) => {
  const chair = block(0, [0, 0, 0], [1, 1, 1]);
  const { check } = createPresencePreparation(boxRoom([chair]));
  chair.visible = false;
  check();
  change(chair);
  expect(check).toThrow(PREPARATION_GEOMETRY_CHANGED);
});

it("gives way once a slice, and asks for its owner afterwards", async () => {
  let [time, isWanted] = [0, true];
  const yieldControl = vi.fn();
  const { checkpoint } = createPresencePreparation({
    ...boxRoom(),
    yieldControl,
    now: () => time,
    current: () => isWanted,
  });
  time = 2;
  await checkpoint();
  time = 3.9;
  expect(checkpoint()).toBeUndefined();
  expect(yieldControl).toHaveBeenCalledOnce();
  yieldControl.mockImplementation(() => (isWanted = false));
  time = 4;
  await expect(checkpoint()).rejects.toMatchObject({ name: "AbortError" });
});
