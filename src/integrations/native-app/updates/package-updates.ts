/** Which way to a newer package an installation has; it depends on where the package came from. */

import { isSha256 } from "../../../lib/digest.ts";
import { agreesWith } from "../../../lib/record-forms.ts";
import { shellPlugin } from "../native-shell.ts";
import type { Answer, NativeRuntimeInfo } from "../shell-plugins.ts";
import {
  type PackageIdentity,
  type PackageRelease,
  selectPackageRelease,
  validPackageIdentity,
} from "./release-manifest.ts";
import {
  checkResult,
  createAndroidPackageUpdates,
  createStorePackageUpdates,
  isSameRelease,
  type OpenUrl,
  type PackageUpdateHost,
  publicIdentity,
  type UpdateOptions,
} from "./update-hosts.ts";
import {
  packageUpdateSources,
  storePackageUpdateSources,
  testFlightUpdateSources,
} from "./update-sources.ts";

/** Asks for the install channel at every use: the App Store may replace a TestFlight build. */
export function createIOSPackageUpdates(
  options: UpdateOptions & { installChannel(): Promise<Answer>; openStore: OpenUrl },
): PackageUpdateHost | null {
  const { distribution } = options;
  if (distribution !== "ios-cn" && distribution !== "ios-global") return null;
  let chosen: { channel: string; host: PackageUpdateHost } | undefined;

  async function current(): Promise<PackageUpdateHost> {
    const channel = (await options.installChannel())?.channel;
    if (channel !== "app-store" && channel !== "testflight") {
      chosen = undefined;
      throw new Error("IOS_UPDATE_INSTALL_CHANNEL_UNKNOWN");
    }
    if (chosen?.channel === channel) return chosen.host;
    const isBeta = channel === "testflight";
    const host = createStorePackageUpdates({
      ...options,
      platform: "ios",
      source: (isBeta ? testFlightUpdateSources : storePackageUpdateSources)[distribution],
      identity: async () => ({
        ...Object(await options.identity()),
        ...(isBeta && { installChannel: channel }),
      }),
    });
    if (!host) throw new Error("IOS_UPDATE_SOURCE_INVALID");
    chosen = { channel, host };
    return host;
  }

  return {
    identity: async () => (await current()).identity(),
    check: async () => (await current()).check(),
    open: async (release) => (await current()).open(release),
  };
}

type GlobalAndroidOptions = UpdateOptions & { openStore: OpenUrl; openDownload: OpenUrl };

/** The installed package, the name under which its feed knows it, and that feed's host. */
interface Selection {
  installed: PackageIdentity;
  feed: PackageIdentity;
  inner: PackageUpdateHost | null;
}

const PLAY = "android-global";
const DIRECT = "android-global-direct";

async function selectFeed(options: GlobalAndroidOptions): Promise<Selection> {
  const source = packageUpdateSources[DIRECT];
  const installed = await options.identity();
  const ours = {
    platform: "android",
    distribution: options.distribution,
    applicationId: source?.applicationId,
    signingCertificateSha256: isSha256,
  };
  if (!validPackageIdentity(installed) || !agreesWith(installed, ours))
    throw new Error("GLOBAL_ANDROID_PACKAGE_IDENTITY_MISMATCH");

  const { updateChannel, signingCertificateSha256 } = installed;
  const distribution = updateChannel === "play" ? PLAY : DIRECT;
  const feed = { ...publicIdentity(installed), distribution };
  let inner: PackageUpdateHost | null = null;
  if (updateChannel === "play") {
    const store = { platform: "android", source: storePackageUpdateSources[PLAY] };
    const identity = async () => feed;
    inner = createStorePackageUpdates({ ...options, ...store, distribution, identity });
  } else if (
    updateChannel === "direct" &&
    signingCertificateSha256 === source?.signingCertificateSha256
  ) {
    const identity = async () => ({ ...feed, signingCertificateSha256 });
    inner = createAndroidPackageUpdates({ ...options, source, distribution, identity });
  }
  return { installed, feed, inner };
}

function isSamePackage(found: unknown, installed: PackageIdentity): boolean {
  const { updateChannel, signingCertificateSha256, applicationId, distribution, buildNumber } =
    installed;
  const form = {
    updateChannel,
    signingCertificateSha256,
    applicationId,
    distribution,
    buildNumber,
  };
  return agreesWith(Object(found), form);
}

/** Follows the feed of whoever installed the package, whichever distribution it was built as. */
export function createGlobalAndroidPackageUpdates(
  options: GlobalAndroidOptions,
): PackageUpdateHost | null {
  const { distribution } = options;
  if (distribution !== PLAY && distribution !== DIRECT) return null;
  const changed = () => new Error("GLOBAL_ANDROID_PACKAGE_CHANGED");
  let selection: Selection | undefined;
  let receipt: (Selection & { listed: PackageRelease; release: PackageRelease }) | undefined;

  async function select(): Promise<Selection> {
    selection = receipt = undefined;
    return (selection = await selectFeed(options));
  }

  return {
    identity: async () => publicIdentity((await select()).installed),
    async check() {
      const own = selection ?? (await select());
      receipt = undefined;
      if (!own.inner) return null;
      const result = await own.inner.check();
      if (selection !== own) throw changed();
      const listed = selectPackageRelease(result, own.feed);
      if (!listed) return checkResult(null);
      receipt = { ...own, listed, release: Object.freeze({ ...listed, distribution }) };
      return checkResult(receipt.release);
    },
    async open(release) {
      const own = receipt;
      if (!own?.inner || !isSameRelease(release, own.release))
        throw new Error("GLOBAL_ANDROID_UPDATE_NOT_VERIFIED");
      const found = await options.identity();
      if (receipt !== own || !isSamePackage(found, own.installed)) throw changed();
      await own.inner.open(own.listed);
    },
  };
}

/** These stores update the app themselves. */
const UPDATING_STORES: unknown[] = ["xiaomi", "vivo"];

export function packageUpdatesForRuntime(
  { distribution, storeChannel }: NativeRuntimeInfo,
  platform: string,
): PackageUpdateHost | null {
  const host = shellPlugin("MarquilHost");
  const options = {
    distribution,
    identity: () => host.packageIdentity(),
    openStore: (url: string) => host.openPackageStore({ url }),
    openDownload: (url: string) => host.openPackageDownload({ url }),
  };
  if (platform === "ios") {
    const identity = async () => {
      const { applicationId, version, buildNumber } = await shellPlugin("AppLife").identity();
      return { distribution, platform, applicationId, version, buildNumber: Number(buildNumber) };
    };
    const installChannel = () => host.readPackageInstallChannel();
    return createIOSPackageUpdates({ ...options, identity, installChannel });
  }
  if (platform !== "android") return null;
  if (distribution === "android-cn" && UPDATING_STORES.includes(storeChannel)) return null;
  return (
    createGlobalAndroidPackageUpdates(options) ??
    createAndroidPackageUpdates({ ...options, source: packageUpdateSources[distribution] })
  );
}
