import { Vector3 } from "three";
import { expect, it } from "vitest";
import { canonicalNavigationJSON, IDENTITY_INVALID } from "./canonical-json.ts";
import {
  createLegacyNavigationIdentity,
  createLegacyNavigationProfile,
  createLegacyNavigationReadIdentity,
} from "./legacy-navigation-identity.ts";

const nested = (depth: number, inner: unknown[] = []): unknown[] =>
  depth > 1 ? [nested(depth - 1, inner)] : inner;
const profile = createLegacyNavigationProfile([0, 0.006, 1]);
const sources = { modelSha256: "a".repeat(64), semantics: [], profile };

it("writes one text for equal data, with names like indices first", () => {
  const value = JSON.parse('{"b":1,"__proto__":-0,"10":0.30,"a":[1e21,null],"2":"\\n"}');
  expect(canonicalNavigationJSON({ ...value, gone: undefined })).toBe(
    '{"2":"\\n","10":0.3,"__proto__":0,"a":[1e+21,null],"b":1}',
  );
  expect(canonicalNavigationJSON(nested(41))).toHaveLength(82);
  for (const refused of [nested(41, [1]), [undefined], Number.NaN, { at: new Vector3() }]) {
    expect(() => canonicalNavigationJSON(refused)).toThrow(IDENTITY_INVALID);
  }
});

it("seals the furniture, but not its order or how one load verified it", async () => {
  const seal = (...semantics: object[]) =>
    createLegacyNavigationIdentity({ ...sources, semantics, sourceDigest: null });
  const identity = await seal({ sourceInstance: 10 }, { sourceInstance: "9", contactIdentity: {} });
  expect(identity).not.toHaveProperty("sourceDigest");
  expect(await seal({ sourceInstance: 9 }, { sourceInstance: "10" })).toEqual(identity);
  expect(await seal({ sourceInstance: 9, category: "x" }, { sourceInstance: 10 })).not.toEqual(
    identity,
  );
});

it.each([
  { semantics: [{ sourceInstance: "007" }] },
  { semantics: [{ sourceInstance: 2 ** 53 }] },
  { semantics: [{ sourceInstance: 7 }, { sourceInstance: "7" }] },
  { profile: { ...profile, maxStep: 0.29 } },
  { profile: { ...profile, more: 1 } },
  { profile: { ...profile, seed: [100_000, 0, 0] } },
  { sourceDigest: "" },
  { modelSha256: "A".repeat(64) },
  { kernelSha256: "f".repeat(64) },
])("refuses %j", async (fault) => {
  const { kernelSha256 } = await createLegacyNavigationIdentity(sources);
  const sealing = createLegacyNavigationReadIdentity({ ...sources, kernelSha256, ...fault });
  await expect(sealing).rejects.toThrow(IDENTITY_INVALID);
});
