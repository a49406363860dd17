/*
 * Checks that writeFragment leaves a route alone: deleting an absent key changes no pair, so
 * "#/room/1" is not re-encoded.
 */
import { expect, test, vi } from "vitest";
import { writeFragment } from "./page-address.ts";

test("a fragment that is a route stays one, and an address that stays is not written", () => {
  const history = { state: null, replaceState: vi.fn() };
  const page = { href: "https://page.example/#/room/1" };
  expect(writeFragment({ page, history }, { card: undefined })).toBe(true);
  expect(history.replaceState).not.toHaveBeenCalled();
});
