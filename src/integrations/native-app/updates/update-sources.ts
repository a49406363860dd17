/** Where each distribution lists its releases, and the only places that an update may lead to. */
import { deploymentOrigins } from "../../../distribution/deployment-origins.ts";
import { type DistributionId, distributions } from "../../../distribution/distributions.ts";
import { signingCertificates, storePages } from "../../../distribution/phone-app-settings.ts";

interface UpdateSource {
  readonly manifestUrl: string;
  readonly applicationId: string | null;
}

export interface DirectSource extends UpdateSource {
  readonly downloadUrls: readonly string[];
  readonly signingCertificateSha256: string;
}

export interface StoreSource extends UpdateSource {
  readonly storeUrl: string;
}

type Sources<Source> = Readonly<Partial<Record<string, Source>>>;

const folderOf = (id: DistributionId) => `${deploymentOrigins.staticAssetStore}/apps/tolvane/${id}`;

const direct = (id: DistributionId, signingCertificateSha256: string): DirectSource =>
  Object.freeze({
    manifestUrl: `${folderOf(id)}/releases.json`,
    applicationId: distributions[id].appId,
    downloadUrls: Object.freeze([`${folderOf(id)}/Tolvane-latest.apk`]),
    signingCertificateSha256,
  });

const store = (id: DistributionId, storeUrl: string, subfolder = ""): StoreSource =>
  Object.freeze({
    manifestUrl: `${folderOf(id)}${subfolder}/releases.json`,
    applicationId: distributions[id].appId,
    storeUrl,
  });

export const packageUpdateSources: Sources<DirectSource> = Object.freeze({
  "android-cn": direct("android-cn", signingCertificates.cn),
  "android-global-direct": direct("android-global-direct", signingCertificates.global),
});

export const storePackageUpdateSources: Sources<StoreSource> = Object.freeze({
  "android-global": store("android-global", storePages.play),
  "ios-cn": store("ios-cn", storePages.appStoreCn),
  "ios-global": store("ios-global", storePages.appStoreGlobal),
});

export const testFlightUpdateSources: Sources<StoreSource> = Object.freeze({
  "ios-cn": store("ios-cn", storePages.testFlightCn, "/testflight"),
  "ios-global": store("ios-global", storePages.testFlightGlobal, "/testflight"),
});

/** Between two checks, and before another try after one that failed; in milliseconds. */
export const SIX_HOURS = 21_600_000;
export const RETRY_DELAY = 900_000;
