import { expect, test } from "vitest";
import { holdInert } from "./inert-holds.ts";

test.each([
  ["in the order in which they came", [0, 1]],
  ["the other way round", [1, 0]],
])("elements come back when the last of two has let go, %s", (_, order) => {
  const [header, retired] = [{ inert: false }, { inert: true }] as HTMLElement[];
  const reach = () => [header.inert, retired.inert];
  const releases = [holdInert([header, retired]), holdInert([header])];
  releases[order[0]]();
  releases[order[0]]();
  expect(reach()).toEqual([true, true]);
  releases[order[1]]();
  expect(reach()).toEqual([false, true]);
});
