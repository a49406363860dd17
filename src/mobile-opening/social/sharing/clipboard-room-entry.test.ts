import { expect, test, vi } from "vitest";
import { deploymentOrigins } from "../../../distribution/deployment-origins.ts";
import { deferred } from "../../../lib/testing/deferred.ts";
import { shareId } from "../test-rooms.ts";
import { createShareClipboardEntry, parseClipboardRoomLink } from "./clipboard-room-entry.ts";

const host = deploymentOrigins.cnShare;
const id = shareId("a");
const link = `${host}/?id=${id}`;
const parse = (text: string) => parseClipboardRoomLink(text, { region: "CN", environment: "prod" });

test.each([
  [` ${link}\n`, `id=${id}&env=prod`],
  [`${host.toUpperCase()}?p=st_a&env=pro`, "p=st_a&env=prod"],
  [`${host}/?source=ruskel&t=1&t=2&id=${id}`, `id=${id}&source=ruskel&env=prod`],
  ...[
    `look ${link}`,
    `${host}.evil.example/?id=${id}`,
    `${host}@evil.example/?id=${id}`,
    `${host}/tolvane/?id=${id}`,
    `${host}:443/?id=${id}`,
    `${host}/?p=st_${"x".repeat(241)}`,
    ...["&t=#x", `&id=${id}`, "&p=st_a", "&env=test", "&t=%zz", "&t=%0A", "&source=x"].map(
      (extra) => link + extra,
    ),
    `${link}&t=${"x".repeat(10_000)}`,
  ].map((text) => [text, undefined] as [string, undefined]),
])("clipboard text %#", (text, query) => {
  expect(parse(text)?.query).toBe(query);
});

function start(stored: string | null = null) {
  const page = { stored, isSafe: true, query: "", clipboard: Promise.resolve(link) };
  const setItem = vi.fn(async (_key: string, text: string) => {
    page.stored = text;
  });
  const navigate = vi.fn();
  const entry = createShareClipboardEntry({
    parse,
    navigate,
    readClipboard: () => page.clipboard,
    storage: { getItem: async () => page.stored, setItem },
    currentQuery: () => page.query,
    canNavigate: () => page.isSafe,
  });
  entry.setActive(true);
  return { page, entry, navigate, setItem };
}

test("a link waits unrecorded for a safe moment, and never opens twice", async () => {
  const { page, entry, navigate } = start();
  page.isSafe = false;
  expect(await entry.check()).toBe(false);
  expect(page.stored).toBeNull();
  page.isSafe = true;
  expect(await Promise.all([entry.flush(), entry.flush()])).toEqual([true, false]);
  expect(navigate.mock.calls).toEqual([[`id=${id}&env=prod`]]);
  expect(await start(page.stored).entry.check()).toBe(false);
});

test("a moment that ends during the claim keeps the link for the next", async () => {
  const { page, entry, setItem } = start();
  setItem.mockImplementationOnce(async (_key, text) => {
    Object.assign(page, { stored: text, isSafe: false });
  });
  expect(await entry.check()).toBe(false);
  page.isSafe = true;
  expect(await entry.flush()).toBe(true);
});

test("nothing opens without a stored claim, or when the room is already shown", async () => {
  const [damaged, full, shown] = [start('["x"]'), start(), start()];
  full.setItem.mockRejectedValue(new Error("full"));
  shown.page.query = `?id=${id}`;
  for (const { entry, navigate } of [damaged, full, shown]) {
    expect(await entry.check()).toBe(false);
    expect(navigate).not.toHaveBeenCalled();
  }
  expect(shown.page.stored).toContain(id);
});

test("an explicit link drops a read in flight, until the next foreground period", async () => {
  const { page, entry } = start();
  const clipboard = deferred<string>();
  page.clipboard = clipboard.promise;
  const checking = entry.check();
  await Promise.resolve();
  page.clipboard = Promise.resolve(link);
  entry.suppressClipboard();
  expect(await entry.check()).toBe(false);
  entry.setActive(false);
  entry.setActive(true);
  clipboard.resolve(link);
  expect(await checking).toBe(false);
  expect(await entry.check()).toBe(true);
});

test("the history keeps the last sixteen links", async () => {
  const { page, entry } = start();
  for (let n = 0; n < 17; n += 1) await entry.accept(`${host}/?p=st_${n}`);
  const keys = JSON.parse(page.stored!);
  expect([keys.length, keys[0]]).toEqual([16, "CN|prod|short|st_1"]);
});
