/** The bridge: the one object through which pages reach the phone. */
import type { AnalyticsHosts } from "./analytics/analytics-hosts.ts";
import type { GoogleOAuth } from "./google-oauth.ts";
import { rejectDirectMediaSave } from "./media/media-export.ts";
import { shareThroughShell } from "./media/native-share.ts";
import { hasPlugin, type NativePlatform, shellPlugin } from "./native-shell.ts";
import type { NativeNotifications } from "./notifications/notifications.ts";
import type { NativeReadiness } from "./readiness.ts";
import type { NativeRuntimeInfo } from "./shell-plugins.ts";

interface AppHostParts {
  native: NativeRuntimeInfo;
  platform: NativePlatform;
  ready: NativeReadiness;
  notifications: NativeNotifications | null;
  google: GoogleOAuth;
  analytics: AnalyticsHosts;
}

export type NativeAppHost = ReturnType<typeof createAppHost>;

declare global {
  interface Window {
    /** Appears during the boot, so it is looked up at every use. */
    readonly __MARQUIL_APP_HOST__?: NativeAppHost;
  }
}

/** What this phone can't do is a missing member; only `notifications` may be null. */
export function createAppHost(parts: AppHostParts) {
  const { native, platform, ready, notifications } = parts;
  const savesPhotos = platform === "android" || native.photoSave === true;
  const savesVideos = native.videoSave === true;
  const videoMimeTypes = platform === "android" ? ["video/mp4", "video/webm"] : ["video/mp4"];
  const photoFrom = (from: "library" | "camera") => async () =>
    shellPlugin("Pictures").obtain({ from, quality: 90 });

  return Object.freeze({
    ...parts.analytics,
    ...(ready.updates && { updates: ready.updates.updates }),
    describeRuntime: async () => ({
      protocol: 1,
      runtime: "app",
      os: platform,
      distribution: native.distribution,
      region: native.region,
      channel: native.channel,
      capabilities: [
        ...["share", "camera", "photo-picker", "secure-storage", "haptics"],
        ...(notifications ? ["notifications.local"] : []),
        ...(savesPhotos ? ["photo-save"] : []),
        ...(savesVideos ? ["video-save"] : []),
      ],
    }),
    async applicationIdentity() {
      const { version, buildNumber } = await shellPlugin("AppLife").identity();
      return { version, buildNumber };
    },
    native,
    notifications,
    ...(ready.location && { location: ready.location }),
    ...(savesPhotos && { photoSaveProductApp: true, savePhoto: rejectDirectMediaSave }),
    ...(savesVideos && { videoMimeTypes, saveVideo: rejectDirectMediaSave }),
    storage: ready.vault.storage,
    auth: createSignIn(parts),
    share: shareThroughShell,
    pickPhoto: photoFrom("library"),
    takePhoto: photoFrom("camera"),
    haptic: async () => shellPlugin("TouchFeedback").play({ impact: "light" }),
    openExternal: (url: string) =>
      openNativeExternal(url, { openBrowser: (url) => shellPlugin("BrowserSheet").open({ url }) }),
  });
}

function createSignIn({ native: { region }, platform, google }: AppHostParts) {
  const carrier = shellPlugin("MarquilPhoneAuth");
  const present = createCarrierPresentation(document.documentElement);
  const authorize = () => carrier.authorize({ agreementAccepted: true });
  return {
    phoneAvailable: async () =>
      region === "CN" &&
      hasPlugin("MarquilPhoneAuth") &&
      (await carrier.available()).available === true,
    async phone() {
      if (region !== "CN") throw new Error("PHONE_REGION_UNAVAILABLE");
      return platform === "android" ? present(authorize) : authorize();
    },
    cancelPhone: async () => carrier.cancel(),
    googleAvailable: () => region === "GLOBAL" && google.configured(),
    async google() {
      if (region !== "GLOBAL") throw new Error("GOOGLE_REGION_UNAVAILABLE");
      return google.request();
    },
    cancelGoogle: () => google.cancel(),
  };
}

/** Marks the page while the carrier's sheet lies over it; the latest presentation owns the mark. */
export function createCarrierPresentation(root: HTMLElement) {
  let revision = 0;
  return async <T>(authorize: () => Promise<T>): Promise<T> => {
    const own = ++revision;
    root.dataset.tolvaneCarrierSheet = "true";
    try {
      return await authorize();
    } finally {
      if (own === revision) delete root.dataset.tolvaneCarrierSheet;
    }
  };
}

export async function openNativeExternal(
  value: string,
  { openBrowser }: { openBrowser(url: string): Promise<unknown> },
): Promise<void> {
  const url = new URL(value);
  if (url.protocol !== "https:") throw new Error("Unsupported external URL");
  await openBrowser(url.href);
}
