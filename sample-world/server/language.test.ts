import { expect, it } from "vitest";
import { buildRows } from "../catalogue/rows.ts";
import type { MadeRoom } from "../make-room.ts";
import { ROOM_KEYS } from "../rooms/index.ts";
import { inLanguageOf } from "./language.ts";

const rooms = ROOM_KEYS.map((key) => ({ room: { key, root: "/" } }) as MadeRoom);
// The page itself translates the stories of the official rooms.
const rows = buildRows(rooms, 300)
  .map(({ row }) => row)
  .filter(({ owner_story_source }) => owner_story_source !== "generated_seed");

async function answer(language: string) {
  const request = new Request("http://api.localhost", { headers: { "accept-language": language } });
  return (await inLanguageOf(request, Response.json(rows))).json();
}

it("answers in Chinese only who asks for it first, and leaves all others no Chinese", async () => {
  expect(await answer("zh-CN,en;q=0.8")).toEqual(rows);
  expect(JSON.stringify(await answer("de-DE,zh;q=0.5")).match(/\p{Script=Han}+/gu)).toBeNull();
});
