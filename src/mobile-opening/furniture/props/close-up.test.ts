import { PerspectiveCamera, Vector3 } from "three";
import { expect, test, vi } from "vitest";
import { type CloseUp, closeUpShots } from "./close-up.ts";

test.each([
  ["above its panel", 0.46, false, [0, 0.3]],
  ["left of it on a phone on its side", 2.16, true, [-0.35, 0]],
])("a prop stands %s, from wherever it is seen", (_, aspect, isOnItsSide, place) => {
  vi.stubGlobal("matchMedia", () => ({ matches: isOnItsSide }));
  const prop: CloseUp = { center: [1, 0.8, -2], radius: 0.2, side: [0, 0, 1], elevation: 40 };
  const shots = closeUpShots(prop, aspect);
  vi.unstubAllGlobals();
  const places = shots.map(({ eye, target, fov }) => {
    const camera = new PerspectiveCamera(fov, aspect);
    camera.position.copy(eye as Vector3);
    camera.lookAt(target as Vector3);
    camera.updateMatrixWorld();
    const { x, y } = new Vector3(...prop.center).project(camera);
    return [x, y];
  });
  expect(places).toEqual(shots.map(() => place.map((share) => expect.closeTo(share))));
});
