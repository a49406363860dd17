/** What other layers wait for; each is ready as soon as the shell has described itself. */
import type { NativePlatform } from "./native-shell.ts";
import type { HostPlugin, NativeRuntimeInfo } from "./shell-plugins.ts";
import { packageUpdatesForRuntime } from "./updates/package-updates.ts";
import type { PackageUpdateHost } from "./updates/update-hosts.ts";

export interface SecureStorage {
  getItem(key: string): Promise<string | null | undefined>;
  setItem(key: string, value: string): Promise<unknown>;
  removeItem(key: string): Promise<unknown>;
}

export interface SessionVault {
  distribution: string;
  platform: NativePlatform;
  storage: SecureStorage;
}

export interface NativeUpdatesRecord {
  readonly distribution: string;
  readonly platform: NativePlatform;
  readonly updates: PackageUpdateHost;
}

export type LocationAccess = ReturnType<typeof locationAccess>;
export type EntryPrivacyAccess = ReturnType<typeof entryPrivacyAccess>;
export type NativeReadiness = ReturnType<typeof createReadiness>;

declare global {
  /** None of these rejects. All but the first exist in the phone shell only. */
  interface Window {
    readonly __MARQUIL_NATIVE_READY__?: Promise<void>;
    readonly __MARQUIL_SESSION_VAULT_READY__?: Promise<SessionVault | undefined>;
    readonly __MARQUIL_ENTRY_PRIVACY_READY__?: Promise<EntryPrivacyAccess | undefined>;
    readonly __MARQUIL_NATIVE_LOCATION_READY__?: Promise<LocationAccess | undefined>;
    readonly __MARQUIL_NATIVE_UPDATES_READY__?: Promise<NativeUpdatesRecord | undefined>;
  }
}

const secureStorage = (host: HostPlugin): SecureStorage =>
  Object.freeze({
    getItem: async (key: string) => (await host.secureGet({ key })).value,
    setItem: async (key: string, value: string) => host.secureSet({ key, value }),
    removeItem: async (key: string) => host.secureRemove({ key }),
  });

const locationAccess = (host: HostPlugin) =>
  Object.freeze({
    readPermission: () => host.readLocationPermission(),
    requestPermission: () => host.requestLocationPermission(),
    coordinates: (options?: unknown) => host.locationCoordinates(options),
    openSettings: () => host.openLocationSettings(),
  });

function entryPrivacyAccess(host: HostPlugin, native: NativeRuntimeInfo, platform: NativePlatform) {
  const keepsLogin = platform === "android" && native.entryPrivacy?.accepted === true;
  const confirm = (analysis: unknown, googleAvailable: boolean) =>
    host.showEntryPrivacy({ analysis, googleAvailable });
  return {
    receipt: native.entryPrivacy,
    takeLogin: keepsLogin ? () => host.takeEntryLoginMethod() : undefined,
    discardLogin: keepsLogin ? () => host.discardEntryLoginMethod() : undefined,
    confirm: native.nativeEntryConfirmation === true ? confirm : undefined,
  };
}

function updatesRecord(native: NativeRuntimeInfo, platform: NativePlatform) {
  try {
    const updates = packageUpdatesForRuntime(native, platform);
    if (!updates) return undefined;
    return Object.freeze({ distribution: native.distribution, platform, updates });
  } catch {
    return undefined;
  }
}

export function createReadiness(
  host: HostPlugin,
  native: NativeRuntimeInfo,
  platform: NativePlatform,
) {
  return {
    vault: { distribution: native.distribution, platform, storage: secureStorage(host) },
    privacy: entryPrivacyAccess(host, native, platform),
    location: native.locationPermission === true ? locationAccess(host) : undefined,
    updates: updatesRecord(native, platform),
  };
}
