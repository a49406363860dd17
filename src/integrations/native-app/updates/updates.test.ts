import { expect, test, vi } from "vitest";
import { type DistributionId, distributions } from "../../../distribution/distributions.ts";
import { signingCertificates, storePages } from "../../../distribution/phone-app-settings.ts";
import { inPhoneShell } from "../test-shell.ts";
import { packageUpdatesForRuntime } from "./package-updates.ts";
import { comparePackageVersions } from "./package-version.ts";
import { fetchManifest, selectPackageRelease } from "./release-manifest.ts";
import { packageUpdateSources } from "./update-sources.ts";

const URL = "https://static.example/releases.json";
const manifest = (...releases: object[]) => ({ schemaVersion: 1, releases });
const from = (url: unknown, response: Response) =>
  Object.defineProperty(response, "url", { value: url });
const release = (distribution: DistributionId, more: object = {}) => ({
  distribution,
  platform: distributions[distribution].platform,
  applicationId: distributions[distribution].appId,
  version: "2.1.0",
  buildNumber: 21,
  downloadUrl: storePages.play,
  ...more,
});

function open(distribution: DistributionId, ...rows: object[]) {
  const shell = inPhoneShell(distribution);
  vi.stubGlobal("fetch", async (url: string) => from(url, Response.json(manifest(...rows))));
  const { region, platform } = shell.device.profile;
  return { shell, updates: packageUpdatesForRuntime({ distribution, region }, platform)! };
}

test("versions are ordered by precedence", () => {
  const pre = ["9", "10", "alpha", "alpha.1", "alpha.beta", "beta", "beta.2", "beta.11", "rc.1"];
  const chain = [...pre.map((name) => `1.0.0-${name}`), "1.0.0", "1.9.0", "1.10.0"];
  for (const [i, a] of chain.entries())
    for (const [j, b] of chain.entries())
      expect(comparePackageVersions(`${a}+build`, b), `${a} ${b}`).toBe(Math.sign(i - j));
  for (const bad of ["01.0.0", "1.0.0-01", "1.0", "9007199254740992.0.0"])
    expect(comparePackageVersions(bad, "1.0.0")).toBeNull();
});

test.each([
  ["android-cn", {}, "2.1.0", 20, false],
  ["android-cn", {}, "2.0.0", 21, true],
  ["android-cn", {}, "1.9.0", 30, false],
  ["ios-cn", {}, "2.0.0", 21, false],
  ["ios-cn", {}, "2.0.1", 1, true],
  ["ios-cn", { installChannel: "testflight" }, "2.0.0", 21, true],
] as const)(
  "%s %o at 2.0.0 (20): %s (%i) is newer: %s",
  (id, more, version, buildNumber, newer) => {
    const installed = release(id, { ...more, version: "2.0.0", buildNumber: 20 });
    const row = release(id, { ...more, version, buildNumber });
    expect(selectPackageRelease(manifest(row), installed)).toEqual(newer ? row : null);
  },
);

test("one bad row spoils a manifest, even another package's", () => {
  const installed = release("android-cn");
  const insecure = release("ios-cn", { downloadUrl: "http://a.example/" });
  expect(() => selectPackageRelease(manifest(insecure), installed)).toThrow("PACKAGE_RELEASE");
  const long = manifest(...Array(51).fill(installed));
  expect(() => selectPackageRelease(long, installed)).toThrow("INVALID_PACKAGE_MANIFEST");
});

test("an answer that is foreign, too long or never ends is no manifest", async () => {
  const headers = { "content-type": "application/json" };
  const cases: [Response, string][] = [
    [from("https://other.example/", Response.json({})), "REFUSED"],
    [from(URL, new Response("{}")), "REFUSED"],
    [from(URL, new Response(" ".repeat(65_537), { headers })), "TOO_LARGE"],
    [from(URL, new Response(new ReadableStream(), { headers })), "Deadline"],
  ];
  for (const [response, word] of cases) {
    const transport = { fetch: async () => response, timeoutMs: word === "Deadline" ? 1 : 30_000 };
    await expect(fetchManifest(URL, "REFUSED", transport)).rejects.toThrow(word);
  }
});

test("a download opens only as it was checked, and only under our own signature", async () => {
  const [downloadUrl] = packageUpdateSources["android-cn"]!.downloadUrls;
  const signed = { sha256: "0a".repeat(32), signingCertificateSha256: signingCertificates.cn };
  const row = release("android-cn", { downloadUrl, ...signed });
  const { shell, updates } = open("android-cn", row);
  const [found] = (await updates.check())!.releases;
  await expect(updates.open({ ...found, buildNumber: 22 })).rejects.toThrow("NOT_VERIFIED");
  await updates.open(found);
  Object.assign(row, { signingCertificateSha256: signingCertificates.global });
  await expect(updates.check()).rejects.toThrow("ANDROID_UPDATE_RELEASE_INVALID");
  await expect(updates.open(found)).rejects.toThrow("NOT_VERIFIED");
  expect(shell.callsOf("MarquilHost.openPackageDownload")).toEqual([{ url: downloadUrl }]);
  const fromStore = { distribution: "android-cn", region: "CN", storeChannel: "vivo" } as const;
  expect(packageUpdatesForRuntime(fromStore, "android")).toBeNull();
});

test("an earlier check that ends last doesn't bring its release back", async () => {
  const storeRelease = (version: string) =>
    release("ios-cn", { version, downloadUrl: storePages.appStoreCn });
  const { updates } = open("ios-cn");
  const answers = [storeRelease("2.1.0"), storeRelease("2.2.0")].map((row, order) => async () => {
    await new Promise((done) => setTimeout(done, order === 0 ? 20 : 0));
    return Response.json(manifest(row));
  });
  vi.stubGlobal("fetch", async (url: string) => from(url, await answers.shift()!()));
  const [earlier, latest] = await Promise.all([updates.check(), updates.check()]);
  await expect(updates.open(earlier!.releases[0])).rejects.toThrow("NOT_VERIFIED");
  await updates.open(latest!.releases[0]);
});

test("an iOS check is void once the install channel has changed", async () => {
  const { shell, updates } = open(
    "ios-cn",
    release("ios-cn", { downloadUrl: storePages.appStoreCn }),
  );
  const [found] = (await updates.check())!.releases;
  await updates.open(found);
  shell.plugins.MarquilHost.readPackageInstallChannel = () => ({ channel: "testflight" });
  await expect(updates.open(found)).rejects.toThrow("STORE_UPDATE_NOT_VERIFIED");
});

test("a global Android package follows the feed of whoever installed it", async () => {
  const { shell, updates } = open("android-global-direct", release("android-global"));
  const host = shell.plugins.MarquilHost;
  const identity = { ...Object(host.packageIdentity(undefined as never)), updateChannel: "play" };
  host.packageIdentity = () => identity;
  const [found] = (await updates.check())!.releases;
  expect(found.distribution).toBe("android-global-direct");
  await updates.open(found);
  expect(shell.callsOf("MarquilHost.openPackageStore")).toEqual([{ url: storePages.play }]);

  Object.assign(identity, { updateChannel: "direct", signingCertificateSha256: "ff".repeat(32) });
  await expect(updates.open(found)).rejects.toThrow("GLOBAL_ANDROID_PACKAGE_CHANGED");
  await updates.identity();
  expect(await updates.check()).toBeNull();
});
