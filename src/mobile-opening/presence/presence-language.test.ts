import { expect, test } from "vitest";
import { elementDefinitions } from "../feed/room-elements.ts";
import {
  createPresenceLanguage,
  PRESENCE_LANGUAGE_TAG_IDS,
  presenceLanguagePeriod,
} from "./presence-language.ts";

test("periods begin on their hour, and the day wraps", () => {
  const periods = [420, 719.5, 720, 1080, 1320, 1860, -600, "600"].map(presenceLanguagePeriod);
  expect(periods.join()).toBe("morning,morning,afternoon,evening,night,morning,afternoon,");
});

test("every room element has a line", () => {
  expect(PRESENCE_LANGUAGE_TAG_IDS).toEqual(elementDefinitions.map(({ id }) => id));
});

test.each([Number.NaN, 1])(
  "kinds take turns, and a line returns last of all (random %d)",
  (value) => {
    const language = createPresenceLanguage({ random: () => value });
    const moment = { activity: "relax", minutes: 600, elementIds: ["wind", "constructor", "wind"] };
    const lines = Array.from({ length: 10 }, () => language.select(moment)!);
    expect(lines.slice(0, 4).map(({ kind }) => kind)).toEqual([
      "tag",
      "activity",
      "period",
      "general",
    ]);
    expect(new Set(lines.map(({ id }) => id)).size).toBe(9);
    expect(lines[9]).toMatchObject({ id: lines[0].id, matchedTags: ["wind"] });
  },
);

test("walking says nothing, and only somebody asleep talks in their sleep", () => {
  const { select } = createPresenceLanguage();
  expect([select({ activity: "walk" }), select({ activity: "sleep" })]).toEqual([null, null]);
  for (let turn = 0; turn < 5; turn++)
    expect(select({ activity: "sleep", sleeping: true, minutes: 0 })?.id).toMatch(
      /^activity:sleep:/,
    );
});
