/*
 * Tests the public catalog port together with the functions that build choices and appearances. No
 * network is used: a `Serve` function answers by page number, and the clock is a number that the
 * test moves. The remaining tests pass records straight to the pure functions.
 */
import { expect, test } from "vitest";
import { characterAppearance } from "./accountProfile.ts";
import { characterAssetURL, combineCharacterCatalog } from "./catalog.ts";
import { createPublicCharacterCatalogPort } from "./publicApi.ts";

const model = (name: unknown) => `https://store.example/${name}.glb`;
const packages = (from: number, count: number) =>
  Array.from({ length: count }, (_, at) => ({ id: `p${from + at}`, glb_url: model(from + at) }));
const page = (items: unknown[], total?: number) =>
  Response.json({ code: 200, data: { items, total } });
const { signal } = new AbortController();

type Serve = (page: number, signal: AbortSignal) => Response | Promise<Response>;

/**
 * `state` is shared with the port: tests set `now` to age the cache and read `pages` to see which
 * requests were made.
 */
function openPort(serve: Serve, timeoutMs?: number) {
  const state = { now: 0, pages: [] as number[] };
  const port = createPublicCharacterCatalogPort({
    timeoutMs,
    now: () => state.now,
    async fetchImpl(_, init) {
      state.pages.push(JSON.parse(String(init!.body)).page);
      return serve(state.pages.at(-1)!, init!.signal!);
    },
  });
  return { port, state };
}

/**
 * Answers only by rejecting once the request's signal aborts, which is how the timeout case ends.
 */
const stall: Serve = (_, signal) =>
  new Promise((_, reject) => signal.addEventListener("abort", () => reject(signal.reason)));

test("callers share one paged read, get their own copies, and it is kept for five minutes", async () => {
  // Pages 1 and 2 are full and page 3 has one item. No total is given, so the short page ends the
  // read at 201 choices.
  const { port, state } = openPort((number) => page(packages(number * 100, number < 3 ? 100 : 1)));
  const leaving = new AbortController();
  const loads = [port.load(leaving.signal), port.load(signal), port.load(signal)];
  // One caller leaves while the read is running; the other two must still get their result from
  // it.
  leaving.abort();
  await expect(loads[0]).rejects.toThrow("角色读取已取消");
  const [first, second] = await Promise.all(loads.slice(1));
  expect(first.choices).toHaveLength(201);
  expect(second).toEqual(first);
  // A change to one caller's choice must not show up in another's.
  first.choices[0].name = "changed";
  expect(second.choices[0].name).toBe("未命名角色");
  // The read finished at time 0, so its result expires at 300,000. One millisecond earlier it
  // still comes from the cache, and at that moment three more pages are requested.
  state.now = 299_999;
  expect(await port.load(signal)).toEqual(second);
  expect(state.pages).toEqual([1, 2, 3]);
  state.now += 1;
  await port.load(signal);
  expect(state.pages).toHaveLength(6);
});

// Each row pairs an error text with a server that causes it. Two items repeated against a total of
// 9 count as a page that didn't move on, and one new item per page against 5000 uses up all 1000
// pages.
test.each<[string, Serve]>([
  ["角色库暂时无法读取，请重试", () => new Response("", { status: 503 })],
  ["角色库连接超时，请重试", stall],
  ["无法连接角色库，请检查网络后重试", () => Promise.reject(new TypeError("Failed to fetch"))],
  ["角色库响应异常，请重试", () => Response.json({ code: "500", data: { items: [] } })],
  ["角色列表分页未更新，请重试", () => page(packages(0, 2), 9)],
  ["角色列表尚未读完，请重试", () => page([], 9)],
  ["角色数量超过本次读取范围，请重试", (number) => page(packages(number, 1), 5000)],
])("the failure %s is a result, and isn't kept", async (error, serve) => {
  // Only the stalled server gets a timeout of 1 ms; undefined leaves the default in place for the
  // others.
  const { port, state } = openPort(serve, serve === stall ? 1 : undefined);
  expect(await port.load(signal)).toEqual({ status: "error", scope: "public", choices: [], error });
  state.pages = [];
  await port.load(signal);
  // A request for page 1 shows that the second load read again instead of returning a kept error.
  expect(state.pages[0]).toBe(1);
});

test("only files on public https hosts are models", () => {
  const refused = [
    "http://a.example/a",
    "https://me@a.example/a",
    "https://LOCALHOST/a",
    "https://[::1]/a",
    "https://0x7f.1/a",
    "/a",
    null,
  ];
  // The filter keeps values that yield an address, so an empty list means that each one was
  // refused.
  expect(refused.filter(characterAssetURL)).toEqual([]);
  expect(characterAssetURL("https://A.example/x/../a.glb")).toBe("https://a.example/a.glb");
});

test("an account's characters come first, one choice has each model, and the active one wins", () => {
  // The first package shares its model with the owned character, the second has an id with a dot,
  // and null is no record. None of the three may appear.
  const market = [
    { id: "same-model", glb_url: model("mine") },
    { id: "a.b", glb_url: model("bad-id") },
    {
      id: " bare ",
      gender: " Female ",
      avatar_url: "http://a.example/a",
      image_url: model("image"),
    },
    { id: "worn", gender: "女士", glb_url: model("worn") },
    null,
  ];
  const owned = [{ character_id: "mine", name: "Mine", gender: "男", glb_url: model("mine") }];
  expect(combineCharacterCatalog(market, owned, { virtual_character_uuid: "mine" })).toMatchObject({
    activeId: "owned:mine",
    choices: [
      { id: "owned:mine", ownedId: "mine", gender: "boy", available: true },
      {
        id: "try:bare",
        name: "未命名角色",
        gender: "girl",
        thumbnail: undefined,
        reason: "角色模型尚未就绪",
      },
      { id: "try:worn", gender: "unknown" },
    ],
  });
  const active = { user_character: { character_id: "now", glb_url: model("worn") } };
  const { choices, activeId } = combineCharacterCatalog(market, owned, active);
  // The last entry is `activeId`, which is why "owned:now" stands twice. "try:worn" is gone
  // because the active character has its model.
  expect([...choices.map(({ id }) => id), activeId]).toEqual([
    "owned:mine",
    "try:bare",
    "owned:now",
    "owned:now",
  ]);
});

test("an appearance keeps known fields only, cut to size", () => {
  // Longer than any of the limits, so each result shows which one applied.
  const long = "x".repeat(5000);
  const item = {
    name: long,
    cover_image: long,
    style: null,
    code: 7,
    secret: "s",
    tag_ids: [1, -1, "2"],
    tag_list: [{ id: 1, name: long }, { id: "2" }],
    pak_url: { ios: "u", "a b": "u", web: 1 },
  };
  expect(characterAppearance(item)).toEqual({
    name: long.slice(0, 2000),
    cover_image: long.slice(0, 4096),
    style: null,
    tag_ids: [1],
    tag_list: [{ id: 1, group: null, name: long.slice(0, 100), create_time: null }],
    pak_url: { ios: "u" },
  });
});
