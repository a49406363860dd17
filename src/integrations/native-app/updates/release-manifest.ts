/** A distribution's list of releases: fetching it, and finding the one to offer. */

import { linkAbort } from "../../../lib/abort.ts";
import { joinChunks, readChunks } from "../../../lib/bytes.ts";
import { agreesWith, integer, matching, oneOf } from "../../../lib/record-forms.ts";
import { isRecord } from "../../../lib/strict-records.ts";
import { comparePackageVersions, versionParts } from "./package-version.ts";

export interface PackageIdentity {
  distribution: string;
  platform: string;
  applicationId: string;
  version: string;
  buildNumber?: number;
  installChannel?: "testflight";
  arch?: string;
  signingCertificateSha256?: string;
  updateChannel?: string;
}

export interface PackageRelease extends Readonly<PackageIdentity> {
  readonly downloadUrl: string;
  readonly sha256?: string;
}

export interface ManifestTransport {
  fetch?: typeof fetch;
  /** Covers the body too. */
  timeoutMs?: number;
}

const MAX_BYTES = 65_536;
const MAX_RELEASES = 50;
const MAX_URL = 2048;
const PACKAGE_KEYS = [
  "distribution",
  "platform",
  "applicationId",
  "arch",
  "installChannel",
] as const;

const optional = (test: (value: unknown) => boolean) => (value: unknown) =>
  value === undefined || test(value);

export function validPackageIdentity(value: unknown): value is PackageIdentity {
  if (!isRecord(value)) return false;
  const mayBeBeta = value.platform === "ios" && value.buildNumber !== undefined;
  return agreesWith(value, {
    distribution: matching(/^[a-z][a-z0-9-]{1,80}$/),
    platform: oneOf("android", "ios", "windows", "macos", "linux"),
    applicationId: matching(/^[\w.-]{1,180}$/),
    version: (version) => versionParts(version) !== null,
    buildNumber: optional(integer(1)),
    installChannel: optional((channel) => channel === "testflight" && mayBeBeta),
    arch: optional(matching(/^[\w-]{1,32}$/)),
  });
}

export function isSecurePackageUrl(value: unknown): value is string {
  if (typeof value !== "string" || value.length > MAX_URL) return false;
  try {
    const { href, protocol, username, password, port, hash } = new URL(value);
    return href === value && protocol === "https:" && !(username || password || port || hash);
  } catch {
    return false;
  }
}

const isRelease = (row: unknown): row is PackageRelease =>
  validPackageIdentity(row) && isSecurePackageUrl(Reflect.get(row, "downloadUrl"));

function isNewer(release: PackageRelease, installed: PackageIdentity): boolean {
  const order = comparePackageVersions(release.version, installed.version);
  if (order === null || order < 0) return false;
  const isLaterBuild = (release.buildNumber ?? 0) > (installed.buildNumber ?? Infinity);
  // Android installs nothing but a higher version code; the App Store shows no builds.
  if (installed.platform === "android") return isLaterBuild;
  if (installed.platform === "ios" && !installed.installChannel) return order > 0;
  return order > 0 || isLaterBuild;
}

const newestFirst = (a: PackageRelease, b: PackageRelease) =>
  comparePackageVersions(b.version, a.version) || (b.buildNumber ?? 0) - (a.buildNumber ?? 0);

/** The newest release of the installed package, if it is newer. One bad row spoils the manifest. */
export function selectPackageRelease(raw: unknown, installed: unknown): PackageRelease | null {
  const rows = isRecord(raw) && raw.schemaVersion === 1 && raw.releases;
  if (!validPackageIdentity(installed) || !Array.isArray(rows) || rows.length > MAX_RELEASES)
    throw new Error("INVALID_PACKAGE_MANIFEST");
  const newer: PackageRelease[] = [];
  for (const row of rows) {
    if (!isRelease(row)) throw new Error("INVALID_PACKAGE_RELEASE");
    if (PACKAGE_KEYS.some((key) => row[key] !== installed[key])) continue;
    if (installed.platform === "android" && row.buildNumber === undefined)
      throw new Error("MISSING_ANDROID_VERSION_CODE");
    if (isNewer(row, installed)) newer.push(row);
  }
  const [newest] = newer.sort(newestFirst);
  return newest ? Object.freeze({ ...newest }) : null;
}

export async function readManifest(response: Response, signal?: AbortSignal): Promise<unknown> {
  const tooLarge = () => new Error("ANDROID_UPDATE_MANIFEST_TOO_LARGE");
  if (Number(response.headers.get("content-length")) > MAX_BYTES) {
    response.body?.cancel().catch(() => {});
    throw tooLarge();
  }
  if (!response.body) throw new Error("ANDROID_UPDATE_RESPONSE_INVALID");
  const cap = (length: number) => {
    if (length > MAX_BYTES) throw tooLarge();
  };
  const { chunks, length } = await readChunks(response.body, cap, signal);
  return JSON.parse(new TextDecoder("utf-8", { fatal: true }).decode(joinChunks(chunks, length)));
}

/** `refusal` is the error's word for an answer that isn't the manifest. */
export async function fetchManifest(
  url: string,
  refusal: string,
  { fetch: request = fetch, timeoutMs = 7000 }: ManifestTransport,
): Promise<unknown> {
  const { signal, release } = linkAbort(null, timeoutMs);
  try {
    const init = { cache: "no-store", credentials: "omit", redirect: "error", signal } as const;
    const response = await request(url, init);
    const isJson = /application\/json/i.test(response.headers.get("content-type") ?? "");
    if (!response.ok || response.url !== url || !isJson) throw new Error(refusal);
    return await readManifest(response, signal);
  } finally {
    release();
  }
}
