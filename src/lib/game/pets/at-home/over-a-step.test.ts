import { Group, Vector3 } from "three";
import { expect, test, vi } from "vitest";
import { block } from "../../../../mobile-opening/room-model/testing/box-room.ts";
import { servePetFiles } from "../actor/test-pet.ts";
import { moveIn } from "../testing/pets-at-home.ts";

// The first test to ask for a pet may have to wait for its sculpting.
vi.setConfig({ testTimeout: 120_000 });

servePetFiles();

/** A room and, behind a doorway, a small one whose floor lies higher or lower. */
function homeWithStep(step: number) {
  const floors = [block(-1, [-3, -0.5, -2], [0, 0, 2]), block(-1, [0, -0.5, -2], [2.5, step, 2])];
  const walls = [-2, 0.5].map((z) => block(-2, [-0.1, -0.5, z], [0, 2, z + 1.5]));
  return new Group().add(...floors, ...walls);
}

test.each([
  ["cat-orange", 0.15],
  ["cat-tabby", -0.2],
  ["red-deer-husky", 0.27],
  ["free-shiba_inu", -0.12],
])("%s climbs a step of %f m, front paws first, and comes back", async (id, step) => {
  const home = await moveIn(homeWithStep(step), [id], { at: new Vector3(-1.5, 0, 0) });
  for (const [x, y] of [
    [1.3, step],
    [-1.5, 0],
  ]) {
    let height = home.squad.getState().members[0].position![1];
    let [tilt, isRefused] = [0, false];
    void home.squad.moveTo(id, { x, y, z: 0.1 }).then((sets) => {
      isRefused = !sets;
    });
    const isThere = await home.live(60, ([{ position }]) => {
      const [across, next] = position!;
      expect(Math.abs(next - height)).toBeLessThan(0.08);
      height = next;
      const { rotation } = home.scene.children[0];
      if (Math.abs(rotation.x) > Math.abs(tilt)) tilt = rotation.x;
      return isRefused || Math.abs(across - x) < 0.01;
    });
    expect([isThere, isRefused]).toEqual([true, false]);
    expect(height).toBeCloseTo(y);
    // Nose up is a turn to the left about the body's own left.
    expect(Math.sign(tilt)).toBe(x > 0 ? -Math.sign(step) : Math.sign(step));
  }
});

test("left to itself, a cat stays on the floor that it came to: beyond the step may be the garden", async () => {
  const { squad, live } = await moveIn(homeWithStep(-0.2), ["cat-orange"], {
    at: new Vector3(-1.5, 0, 0),
  });
  expect(await live(300, ([{ position }]) => position![1] < -0.15)).toBe(false);
  expect(squad.getState().members[0].distance).toBeGreaterThan(8);
});
