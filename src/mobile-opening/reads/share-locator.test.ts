import { expect, test } from "vitest";
import { deploymentOrigins } from "../../distribution/deployment-origins.ts";
import { readStaticDisplayError } from "../../localization/display-errors.ts";
import { httpUrl, parseEntry, ShareReadError, sceneUrl } from "./share-locator.ts";

const ID = "5f0c1d2e3a4b5c6d7e8f90a1b2c3d4e5";
const PUBLICATION = "0199A3B4-c5d6-7e8f-9a0b-1c2d3e4f5a6b";
const locator = (record: unknown) => `#marquil-share=${encodeURIComponent(JSON.stringify(record))}`;

test.each([
  ["", "", null],
  ["?env=prod", "", null],
  [`?source=ruskel_tool&id=${ID}`, "", { kind: "ruskel_tool", id: ID }],
  [
    `?source=ruskel_tool&id=${ID}&publication_id=${PUBLICATION}`,
    "",
    { kind: "ruskel_tool", id: ID, publicationIdHint: PUBLICATION },
  ],
  [`?source=ruskel&id=${ID}&env=test`, "", { kind: "ruskel", id: ID }],
  ["?p=st_a-B_9", "", { kind: "short", id: "st_a-B_9" }],
  [`?id=${ID}`, "", { kind: "algorithm", id: ID }],
  ["?env=test", locator({ source: "ruskel_tool", id: ID }), { kind: "ruskel_tool", id: ID }],
  [`?id=${ID}`, "#marquil-share=broken", { kind: "algorithm", id: ID }],
])("reads the locator %s %s", (search, hash, entry) => {
  expect(parseEntry(search, hash)).toEqual(entry);
});

test.each([
  [`?source=ruskel_tool&id=${ID}&env=test`, ""],
  [`?source=other&id=${ID}`, ""],
  [`?source=ruskel&id=${ID}&p=st_a`, ""],
  [`?id=${ID.toUpperCase()}`, ""],
  [`?id=${ID}&id=${ID}`, ""],
  ["?p=st_", ""],
  [`?source=ruskel&id=${ID}&publication_id=${PUBLICATION}`, ""],
  ["", locator({ id: 5 })],
  ["", locator({ source: "ruskel_tool", id: ID, publication_id: PUBLICATION })],
  ["", `${locator({ id: ID })}&marquil-share={}`],
])("refuses the locator %s %s", (search, hash) => {
  const failure = expect.objectContaining({ status: 404, message: "分享链接无效或已失效" });
  expect(() => parseEntry(search, hash)).toThrow(failure);
});

test("share records are read from the product's own API bases only", () => {
  const entry = { kind: "ruskel_tool", id: ID } as const;
  const read = (ruskelToolApiBase: string) => sceneUrl(entry, { ruskelToolApiBase });
  const { cnPreviewApi, cnProductionApi, globalTestApi } = deploymentOrigins;

  expect(sceneUrl(entry)).toBe(`${cnProductionApi}/tolvane/api/v1/space-shares/${ID}`);
  expect(read(`${cnPreviewApi}/api/v1`)).toBe(`${cnPreviewApi}/api/v1/space-shares/${ID}`);
  expect(read(`${globalTestApi}/tolvane-dev/api/v1`)).toContain("/tolvane-dev/api/v1/");
  for (const base of [
    `${cnPreviewApi}/tolvane/api/v1`,
    `${cnProductionApi}/tolvane/api/v1/`,
    `${cnProductionApi}/tolvane/api/v1?x=1`,
    "https://elsewhere.example/tolvane/api/v1",
    "nonsense",
  ])
    expect(() => read(base), base).toThrow(
      expect.objectContaining({ code: "TOLVANE_SHARE_SERVICE_INVALID", kind: "configuration" }),
    );
  expect(() => sceneUrl({ kind: "short", id: "st_a" })).toThrow(
    expect.objectContaining({ code: "TOLVANE_LEGACY_SHARE_RESOLVER_UNAVAILABLE" }),
  );
});

test("errors of links can be shown in the visitor's language", () => {
  try {
    parseEntry("?p=bad", "");
  } catch (error) {
    expect(error).toBeInstanceOf(ShareReadError);
    expect(readStaticDisplayError(error)?.source).toBe("分享链接无效或已失效");
  }
  expect.assertions(2);
});

test("only plain web addresses count as URLs", () => {
  expect(httpUrl("a b.webp", "https://a.example/x/")).toBe("https://a.example/x/a%20b.webp");
  for (const value of ["relative", "ftp://a.example/", "https://user@a.example/"])
    expect(httpUrl(value)).toBeNull();
  expect([" ", 5].map((value) => httpUrl(value, "https://a.example/"))).toEqual([null, null]);
});
