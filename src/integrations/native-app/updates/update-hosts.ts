/**
 * The two ways to a newer package: a download, and a store. Either opens only the release of its
 * latest check, and only at the address that its source names.
 */

import { isSha256 } from "../../../lib/digest.ts";
import { agreesWith } from "../../../lib/record-forms.ts";
import {
  fetchManifest,
  isSecurePackageUrl,
  type ManifestTransport,
  type PackageIdentity,
  type PackageRelease,
  selectPackageRelease,
  validPackageIdentity,
} from "./release-manifest.ts";
import type { DirectSource, StoreSource } from "./update-sources.ts";

export interface UpdateCheck {
  schemaVersion: 1;
  /** The newest release, or none. */
  releases: PackageRelease[];
}

export interface PackageUpdateHost {
  identity(): Promise<PackageIdentity>;
  /** Null when this installation has no way to be updated. */
  check(): Promise<UpdateCheck | null>;
  open(release: PackageRelease): Promise<void>;
}

export interface UpdateOptions extends ManifestTransport {
  distribution: string;
  identity(): Promise<unknown>;
}

export type OpenUrl = (url: string) => Promise<unknown>;

/** What a host does in its own way. Each throws its own word. */
interface UpdateRoute {
  identity(): Promise<PackageIdentity>;
  manifest(): Promise<unknown>;
  verify(release: PackageRelease): void;
  open(release: PackageRelease, verified: PackageRelease | null): Promise<unknown>;
}

export const checkResult = (release: PackageRelease | null): UpdateCheck => ({
  schemaVersion: 1,
  releases: release ? [release] : [],
});

/** The order of the members counts too. */
export const isSameRelease = (a: PackageRelease, b: PackageRelease) =>
  JSON.stringify(a) === JSON.stringify(b);

/** Without what only the host needs to know of the package. */
export function publicIdentity(identity: PackageIdentity): PackageIdentity {
  const { distribution, platform, applicationId, version, buildNumber, arch } = identity;
  return { distribution, platform, applicationId, version, buildNumber, ...(arch && { arch }) };
}

function createHost(route: UpdateRoute): PackageUpdateHost {
  let installed: PackageIdentity | undefined;
  let verified: PackageRelease | null = null;
  let checks = 0;
  const identity = async () => (installed ??= await route.identity());
  return {
    identity,
    async check() {
      const own = ++checks;
      verified = null;
      const current = await identity();
      const release = selectPackageRelease(await route.manifest(), current);
      if (release) route.verify(release);
      if (own === checks) verified = release;
      return checkResult(release);
    },
    open: async (release) => void (await route.open(release, verified)),
  };
}

const isAllowedDownload = (url: unknown, source: DirectSource) =>
  isSecurePackageUrl(url) &&
  url.endsWith(".apk") &&
  !/[?\\]|%2e|%2f|%5c/i.test(url) &&
  source.downloadUrls.includes(url);

export function createAndroidPackageUpdates(
  options: UpdateOptions & { source?: DirectSource; openDownload: OpenUrl },
): PackageUpdateHost | null {
  const { distribution, source } = options;
  if (!source || !isSecurePackageUrl(source.manifestUrl)) return null;
  const { applicationId, signingCertificateSha256 } = source;
  if (source.downloadUrls.length === 0 || !isSha256(signingCertificateSha256)) return null;
  const ours = { platform: "android", distribution, applicationId, signingCertificateSha256 };
  return createHost({
    async identity() {
      const found = await options.identity();
      if (!validPackageIdentity(found) || !found.buildNumber || !agreesWith(found, ours))
        throw new Error("ANDROID_PACKAGE_IDENTITY_MISMATCH");
      return publicIdentity(found);
    },
    manifest: () => fetchManifest(source.manifestUrl, "ANDROID_UPDATE_RESPONSE_INVALID", options),
    verify(release) {
      const isSigned = isSha256(release.sha256) && agreesWith(release, ours);
      if (!isSigned || !isAllowedDownload(release.downloadUrl, source))
        throw new Error("ANDROID_UPDATE_RELEASE_INVALID");
    },
    open(release, verified) {
      const named = verified && {
        ...publicIdentity(verified),
        arch: verified.arch,
        downloadUrl: verified.downloadUrl,
      };
      if (!named || !agreesWith(Object(release), named))
        throw new Error("ANDROID_UPDATE_NOT_VERIFIED");
      return options.openDownload(named.downloadUrl);
    },
  });
}

export function createStorePackageUpdates(
  options: UpdateOptions & { platform: string; source?: StoreSource; openStore: OpenUrl },
): PackageUpdateHost | null {
  const { distribution, platform, source } = options;
  if (!source || ![source.manifestUrl, source.storeUrl].every(isSecurePackageUrl)) return null;
  const ours = { platform, distribution, applicationId: source.applicationId };
  return createHost({
    async identity() {
      const found = await options.identity();
      if (!validPackageIdentity(found) || !agreesWith(found, ours))
        throw new Error("STORE_PACKAGE_IDENTITY_MISMATCH");
      return found;
    },
    manifest: () => fetchManifest(source.manifestUrl, "STORE_MANIFEST_UNAVAILABLE", options),
    verify({ downloadUrl }) {
      if (downloadUrl !== source.storeUrl) throw new Error("STORE_DESTINATION_MISMATCH");
    },
    open(release, verified) {
      if (!verified || !isSameRelease(release, verified))
        throw new Error("STORE_UPDATE_NOT_VERIFIED");
      return options.openStore(source.storeUrl);
    },
  });
}
