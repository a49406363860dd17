/*
 * Checks the manifest rules, the message rules and the loader against small releases built in
 * memory. makeRelease writes real catalogue texts and takes their true sizes and digests, so each
 * refusal comes from the one thing that a test changes. Its reader looks the bytes up when called,
 * which lets a test damage a resource after the manifest is made, and it counts its calls, which
 * shows what came from a cache. loaderOf joins such a release to the shared definitions and lets a
 * test override any loader option.
 */
import { createHash } from "node:crypto";
import { describe, expect, onTestFinished, test, vi } from "vitest";
import {
  type CatalogReleaseManifest,
  catalogText,
  validateCatalogManifest,
  validateMessage,
} from "./catalog-format.ts";
import { createCatalogReleaseLoader } from "./catalog-release.ts";

/**
 * One message takes an argument and the other takes none, so both kinds pass through every load.
 */
const definitions = { shells: { "shells.hello": { name: "string" }, "shells.bye": {} } } as const;

/** A small release whose texts are `text(locale)`, and a reader of its resources. */
function makeRelease(locales: string[], text: (locale: string) => string, releaseId = "base") {
  const files = new Map<string, Uint8Array>();
  const resources = locales.map((locale) => {
    const path = `releases/${releaseId}/${locale}/shells.json`;
    const messages = { "shells.hello": text(locale), "shells.bye": "Bye" };
    // These bytes are both what the reader serves and what size and digest are taken from, so
    // entry and file agree until a test changes one of them.
    const bytes = new TextEncoder().encode(
      catalogText({
        schemaVersion: 1,
        releaseId,
        registryVersion: "r1",
        namespace: "shells",
        locale,
        sourceRevision: "s1",
        messages,
      }),
    );
    files.set(path, bytes);
    const sha256 = createHash("sha256").update(bytes).digest("hex");
    return {
      namespace: "shells",
      locale,
      path,
      sha256,
      bytes: bytes.length,
      sourceRevision: "s1",
    };
  });
  const manifest: CatalogReleaseManifest = {
    schemaVersion: 1,
    registryVersion: "r1",
    releaseId,
    scope: { product: "tolvane", environment: "test", channel: "main" },
    clientContract: { min: 1, max: 2 },
    modules: { shells: { dependencies: [] } },
    availableLocales: locales,
    resources,
  };
  // The lookup happens at call time, so a later files.set reaches the loader. As a mock it also
  // records how often the loader really read.
  const read = vi.fn(async ({ path }: { path: string }) => files.get(path)!);
  return { manifest, files, read };
}

const LOCALES = ["zh-CN", "en-US", "ja-JP"];
/**
 * Built anew on each call, so damage done in one test can't reach another. The text carries its
 * locale, as in "{name} ja-JP", to show which catalogue was served.
 */
const baseline = () => makeRelease(LOCALES, (locale) => `{name} ${locale}`);

/**
 * The overrides in more are spread last and therefore win over the defaults.
 */
function loaderOf(base = baseline(), more = {}) {
  return createCatalogReleaseLoader({
    baselineManifest: base.manifest,
    definitions,
    clientContractVersion: 1,
    loadBaselineResource: base.read,
    ...more,
  });
}

describe("manifest", () => {
  const { manifest } = baseline();
  const [first, ...others] = manifest.resources;
  // Turns { a: ["b"] } into the manifest's form, { modules: { a: { dependencies: ["b"] } } }.
  const modules = (record: Record<string, string[]>) => ({
    modules: Object.fromEntries(
      Object.entries(record).map(([name, dependencies]) => [name, { dependencies }]),
    ),
  });
  // Each row changes one member of a valid manifest. The repeated pair keeps the count at three,
  // as one namespace times three locales demands, so it is the check for repeats that must catch
  // it and not the check of the count.
  test.each<[string, object]>([
    ["a locale without resources", { resources: others }],
    ["a pair twice", { resources: [others[0], ...others] }],
    ["an upper-case digest", { resources: [{ ...first, sha256: "A".repeat(64) }, ...others] }],
    ["an empty resource", { resources: [{ ...first, bytes: 0 }, ...others] }],
    ["another release's path", { resources: [{ ...first, path: "releases/x" }, ...others] }],
    ["two source revisions", { resources: [{ ...first, sourceRevision: "s2" }, ...others] }],
    ["a further member", { extra: 1 }],
    ["an unknown dependency", modules({ shells: ["editor"] })],
    ["a module that needs itself", modules({ shells: ["shells"] })],
  ])("refuses %s", (_, change) => {
    expect(() => validateCatalogManifest({ ...manifest, ...change }, 1)).toThrow(
      "manifest-invalid",
    );
  });

  test("accepts a chain of dependencies, but not a cycle", () => {
    // Three namespaces times three locales give nine entries with fitting paths. The resources are
    // thus complete, and only the dependency graph can decide the outcome.
    const resources = ["a", "b", "c"].flatMap((namespace) =>
      manifest.resources.map((entry) => ({
        ...entry,
        namespace,
        path: entry.path.replace("shells", namespace),
      })),
    );
    // With c empty the chain a, b, c ends. With c needing a, the walk meets a again while a is
    // still on its path.
    const check = (c: string[]) => () =>
      validateCatalogManifest({ ...manifest, ...modules({ a: ["b"], b: ["c"], c }), resources }, 1);
    expect(check([])).not.toThrow();
    expect(check(["a"])).toThrow("manifest-invalid");
  });

  test("accepts the form itself, for a reader in the contract's range only", () => {
    // The range is 1 to 2, so 2 is its upper edge and 3 lies just outside. toEqual suits here
    // because the validated modules have no prototype, which a strict comparison would count as a
    // difference.
    expect(validateCatalogManifest(manifest, 2)).toEqual(manifest);
    expect(() => validateCatalogManifest(manifest, 3)).toThrow("contract-incompatible");
    const later = { ...manifest, clientContract: { min: 2, max: 2 } };
    expect(() => validateCatalogManifest(later, 1)).toThrow("contract-incompatible");
  });
});

// The unsound rows fail in turn for a missing other clause, a number format on a string, an
// undeclared argument, a declared one that goes unused, a tag, and blank text. "a < b" passes
// because a tag needs a letter right after the bracket.
test.each<[string, Record<string, "string" | "number">, boolean]>([
  ["当前语言：{language}", { language: "string" }, true],
  ["{minutes, number, ::group-off} 分钟", { minutes: "number" }, true],
  ["{n, plural, one {# room} other {# rooms}}", { n: "number" }, true],
  ["{n, plural, one {# room}}", { n: "number" }, false],
  ["{seconds, number}秒", { seconds: "string" }, false],
  ["{seconds}秒", {}, false],
  ["{seconds}秒", { seconds: "string", count: "number" }, false],
  ["请<b>稍后</b>", {}, false],
  ["a < b", {}, true],
  ["  ", {}, false],
])("message %j with %j is sound: %s", (text, params, sound) => {
  const check = () => validateMessage(text, "zh-CN", params);
  // A sound message is checked by the bare call, as a throw fails the test by itself.
  if (sound) check();
  else expect(check).toThrow("messages-incompatible");
});

test("a locale is read once, kept while it is among the last two, and never canonicalised", async () => {
  const base = baseline();
  const loader = loaderOf(base);
  await expect(loader.prepare("zh-cn")).rejects.toThrow("locale-unavailable");
  // With room for two, the reads are zh-CN, en-US, ja-JP and en-US again. The second use of zh-CN
  // makes en-US the oldest, so ja-JP pushes out en-US, and zh-CN is still held at its third use.
  for (const locale of ["zh-CN", "en-US", "zh-CN", "ja-JP", "zh-CN", "en-US"]) {
    expect((await loader.loadMessages(locale))["shells.hello"]).toBe(`{name} ${locale}`);
  }
  expect(base.read).toHaveBeenCalledTimes(4);
  expect(loader.cacheInfo.baselineCatalogs).toBe(2);
  loader.dispose();
  await expect(loader.prepare("zh-CN")).rejects.toThrow("disposed");
});

// Flipping one bit keeps the length, so only the digest can notice it. Dropping a byte is caught
// earlier, by the size.
test.each<[string, (bytes: Uint8Array) => Uint8Array]>([
  ["resource-integrity", (bytes) => bytes.map((byte, i) => (i === 200 ? byte ^ 1 : byte))],
  ["resource-size", (bytes) => bytes.slice(1)],
])("a damaged baseline resource is refused with %s", async (code, damage) => {
  const base = baseline();
  const path = base.manifest.resources[0].path;
  base.files.set(path, damage(base.files.get(path)!));
  await expect(loaderOf(base).prepare("zh-CN")).rejects.toThrow(code);
});

test.each<[string, object, string]>([
  ["an unknown key", { shells: { "shells.hello": { name: "string" } } }, "messages-incompatible"],
  ["a missing key", { shells: { ...definitions.shells, more: {} } }, "messages-incompatible"],
  [
    "an argument that is not declared",
    { shells: { ...definitions.shells, "shells.hello": {} } },
    "messages-incompatible",
  ],
  ["definitions of other namespaces", { editor: definitions.shells }, "definitions-invalid"],
  ["definitions without keys", { shells: {} }, "definitions-invalid"],
])("a release with %s is refused", async (_, definitions, code) => {
  // Bad definitions throw while the loader is being created, and bad messages reject in prepare.
  // The async wrapper turns both into a rejection.
  await expect(async () => loaderOf(baseline(), { definitions }).prepare("zh-CN")).rejects.toThrow(
    code,
  );
});

test("a catalogue of another source revision is refused, whatever its digest", async () => {
  const base = baseline();
  // All entries change together, since a namespace must have one revision across its locales. The
  // stored bytes still say "s1" and match their digest, so the comparison of the header has to
  // refuse them.
  const resources = base.manifest.resources.map((entry) => ({ ...entry, sourceRevision: "s2" }));
  const loader = loaderOf(base, { baselineManifest: { ...base.manifest, resources } });
  await expect(loader.prepare("zh-CN")).rejects.toThrow("resource-invalid");
});

test("where no digest can be taken, only catalogues of the app itself are let through", async () => {
  const remote = makeRelease(["en-US"], () => "New {name}", "next");
  // Replaces only the global object. The digests of the test releases come from node:crypto and
  // can still be made.
  vi.stubGlobal("crypto", {});
  onTestFinished(() => void vi.unstubAllGlobals());
  await expect(loaderOf().prepare("en-US")).rejects.toThrow("resource-integrity");
  // The option lets the baseline through unhashed, but the remote resource still needs a digest
  // and so falls back.
  const lenient = loaderOf(baseline(), {
    allowBundledWithoutWebCrypto: true,
    remote: { manifest: remote.manifest, loadResource: remote.read },
  });
  expect(await lenient.prepare("en-US")).toMatchObject({
    source: "baseline",
    fallbackReason: "resource-integrity",
  });
});

test("sizes are judged before anything is read", async () => {
  const base = baseline();
  // The limit of 100 bytes is below the size that the manifest declares for one catalogue, so the
  // refusal needs no read.
  await expect(loaderOf(base, { maxSnapshotBytes: 100 }).prepare("zh-CN")).rejects.toThrow(
    "resource-size",
  );
  expect(base.read).not.toHaveBeenCalled();
  expect(() => loaderOf(base, { maxCatalogs: 2.5 })).toThrow("Invalid catalog resource budget");
});

describe("a remote release", () => {
  const offer = (remote: ReturnType<typeof makeRelease>, change = {}) =>
    loaderOf(baseline(), {
      remote: { manifest: { ...remote.manifest, ...change }, loadResource: remote.read },
    });

  test("serves the locales that it offers; the others come from the baseline", async () => {
    const loader = offer(makeRelease(["en-US"], () => "New {name}", "next"));
    expect(await loader.prepare("en-US")).toMatchObject({ source: "remote", releaseId: "next" });
    // Not offering a locale is no failure, so the baseline snapshot carries no reason.
    const japanese = await loader.prepare("ja-JP");
    expect(japanese.source).toBe("baseline");
    expect(japanese.fallbackReason).toBeUndefined();
  });

  test("that is for others, or broken, costs nothing but its reason", async () => {
    const remote = makeRelease(["en-US"], () => "New {name}", "next");
    const refusals = {
      "registry-incompatible": { registryVersion: "r2" },
      "scope-incompatible": { scope: { ...remote.manifest.scope, environment: "dev" } },
      "baseline-incompatible": makeRelease(["de-DE"], () => "{name}", "next").manifest,
    };
    // These releases are refused when the loader is created, so the reason shows even for zh-CN,
    // which none of them offers.
    for (const [reason, change] of Object.entries(refusals)) {
      expect((await offer(remote, change).prepare("zh-CN")).fallbackReason).toBe(reason);
    }

    // Three bytes stand against the larger size in the manifest.
    remote.files.set(remote.manifest.resources[0].path, new Uint8Array(3));
    const broken = offer(remote);
    expect((await broken.prepare("en-US")).fallbackReason).toBe("resource-size");
    // A failed remote load is not kept, so the second call reads again and the count reaches two.
    await broken.prepare("en-US");
    expect(remote.read).toHaveBeenCalledTimes(2);
  });

  test("does not hide a cancellation", async () => {
    const remote = makeRelease(["en-US"], () => "New {name}", "next");
    const cancel = new AbortController();
    // Aborts and then fails like a network. The loader must report the cancellation and not take
    // the failure as a reason to fall back.
    remote.read.mockImplementation(async () => {
      cancel.abort();
      throw new Error("network");
    });
    await expect(offer(remote).prepare("en-US", cancel.signal)).rejects.toThrow("cancelled");
  });
});
