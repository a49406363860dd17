import { expect, test } from "vitest";
import { matchesElements, normalizeElementSelection, roomElementIds } from "./room-elements.ts";

const community = (elements: { element_ids: string[]; primary_element?: string }) => ({
  description: "",
  location: null,
  elements,
  music: { day: null, night: null },
  comments: [],
  owner_story: { text: "", source: "unknown" as const },
});

test("a room matches a selection when it carries every element of it", () => {
  const room = {
    community: community({ element_ids: ["wind", "urban"], primary_element: "urban" }),
  };
  expect(roomElementIds(room)).toEqual(["urban", "wind"]);
  expect(matchesElements(room, [])).toBe(true);
  expect(matchesElements(room, ["urban", "wind"])).toBe(true);
  expect(matchesElements(room, ["urban", "dream"])).toBe(false);
  expect(roomElementIds("5f0c1d2e3a4b5c6d7e8f90a1b2c3d4e5")).toEqual([]);
});

test.each([
  [undefined, []],
  ["all", []],
  ["wind", ["wind"]],
  [["wind", "gone", "wind"], ["wind"]],
])("the selection %o means %o", (value, ids) => {
  expect(normalizeElementSelection(value)).toEqual(ids);
});
