import { AnimationClip, AnimationMixer, Object3D } from "three";
import { expect, test } from "vitest";
import { ActionBlend } from "./action-blend.ts";

test("a fade is smooth, turns round from where it stands, and stops what has faded out", () => {
  const mixer = new AnimationMixer(new Object3D());
  const [a, b] = ["a", "b"].map((name) => mixer.clipAction(new AnimationClip(name, 1, [])).play());
  const weights = () => [a, b].map((action) => Number(action.getEffectiveWeight().toFixed(5)));
  const blend = new ActionBlend();
  blend.to(a, 5);
  expect(a.getEffectiveWeight()).toBe(1);

  blend.to(b, 2);
  blend.update(0.5);
  expect(weights()).toEqual([0.84375, 0.15625]);
  blend.to(b, 100);
  blend.update(-3);
  blend.update(0.5);
  expect(weights()).toEqual([0.5, 0.5]);

  blend.to(a, 2);
  blend.update(1);
  expect(weights()).toEqual([0.75, 0.25]);
  expect(blend.has(b)).toBe(true);
  blend.update(1);
  expect([blend.has(b), b.isRunning(), a.getEffectiveWeight()]).toEqual([false, false, 1]);
  blend.clear();
  expect([blend.has(a), a.isRunning()]).toEqual([false, false]);
});
