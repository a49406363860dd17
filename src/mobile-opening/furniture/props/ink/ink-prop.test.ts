import { expect, test, vi } from "vitest";
import type { PropHost } from "../../controller/room-prop.ts";
import { reviewedWorld } from "../testing/reviewed-world.ts";
import { createInkProp } from "./ink-prop.ts";

test("whoever lets nothing be stored isn't told of a drawing that couldn't be read", async () => {
  const toast = vi.fn();
  const host = { world: await reviewedWorld("studio"), hooks: { storage: undefined, toast } };
  expect(createInkProp(host as unknown as PropHost)).toBeUndefined();
  expect(toast).not.toHaveBeenCalled();
});
