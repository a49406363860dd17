/** The native side of the shell's services and of the app's own host plugin. */
import { signingCertificates } from "../../src/distribution/phone-app-settings.ts";
import type { MediaFile, Notice } from "../../src/integrations/native-app/shell-plugins.ts";
import type { Device, Emit, Operations } from "./device.ts";
import { APP_BUILD, APP_VERSION } from "./sample-records.ts";

/** Operations whose whole effect is on a screen that isn't here; the log of calls shows them. */
const logged = (...names: string[]) => Object.fromEntries(names.map((name) => [name, () => ({})]));

/**
 * Android gets these operations as a plugin of their own, while on iOS `hostPlugin` merges them
 * into the host's. A change here reaches both.
 */
const push = {
  registerForPush: () => ({ token: "sample-push-token" }),
  ...logged("clearPushNotifications", "suspendPush"),
};

function hostPlugin(device: Device): Operations {
  const { distribution, profile, secure } = device;
  const { platform, region, channel, appId } = profile;
  // Keeps each file in the order of saving, photos and videos in one album. Saving the same file
  // twice gives two entries.
  const save = (file: MediaFile) => {
    device.album.push(file);
    return { saved: true };
  };
  return {
    runtime: () => ({
      distribution,
      region,
      channel,
      photoSave: true,
      videoSave: true,
      clipboardRead: true,
      locationPermission: true,
      entryPrivacy: { accepted: true },
    }),
    // A missing key is answered with `null`, because JSON would drop an `undefined` value and
    // leave an empty object. A stored empty text stays an empty text, as `??` replaces only null
    // and undefined.
    secureGet: ({ key }: { key: string }) => ({ value: secure.get(key) ?? null }),
    // `void` hides the map that `set` returns; otherwise it would cross to the page as an empty
    // object instead of no answer.
    secureSet: ({ key, value }: { key: string; value: string }) => void secure.set(key, value),
    secureRemove: ({ key }: { key: string }) => void secure.delete(key),
    readClipboardText: () => ({ text: device.clipboard }),
    savePhoto: save,
    saveVideo: save,
    // The certificate follows the region, and the update channel follows the store: `google_play`
    // gives `play`, and every other channel gives `direct`. The build number is a number here, but
    // a text in `AppLife.identity`.
    packageIdentity: () => ({
      distribution,
      platform,
      applicationId: appId,
      version: APP_VERSION,
      buildNumber: APP_BUILD,
      signingCertificateSha256: signingCertificates[region === "CN" ? "cn" : "global"],
      updateChannel: channel === "google_play" ? "play" : "direct",
    }),
    readPackageInstallChannel: () => ({ channel: "app-store" }),
    readLocationPermission: () => ({ permission: "granted" }),
    requestLocationPermission: () => ({ permission: "granted" }),
    locationCoordinates: () => ({ latitude: 36.07, longitude: 120.38 }),
    ...logged("openLocationSettings", "openNotificationSettings", "setAppearance"),
    ...logged("openPackageStore", "openPackageDownload"),
    ...logged("takeEntryLoginMethod", "discardEntryLoginMethod"),
    ...(platform === "ios" && push),
  };
}

function notices(device: Device): Operations {
  // Puts a new array in place of the old one, so whoever kept a reference to `device.notices`
  // still sees the former list. Ids that aren't shown are ignored.
  const dropShown = ({ ids }: { ids: number[] }) => {
    device.notices = device.notices.filter(({ id }) => !ids.includes(id));
  };
  return {
    permission: () => ({ state: device.noticePermission }),
    // Grants whatever the state was before and answers nothing, so the result must be read through
    // `permission`.
    askPermission() {
      device.noticePermission = "granted";
    },
    // Removes a shown notice with the same id first, so an id posted again replaces its notice and
    // moves to the end: posting 1, 2 and 1 leaves 2, 1.
    post(notice: Notice) {
      dropShown({ ids: [notice.id] });
      device.notices.push(notice);
    },
    // A notice without a time is shown at once.
    waiting: () => [],
    // Reads the list at each call, which is needed because `dropShown` replaces the array.
    shown: () => device.notices,
    dropShown,
    ...logged("defineChannel", "dropWaiting"),
  };
}

export function devicePlugins(device: Device, emit: Emit): Record<string, Operations> {
  const { platform, region, appId } = device.profile;
  return {
    MarquilHost: hostPlugin(device),
    ...(platform === "android" && { MarquilPush: push }),
    ...(region === "CN" && {
      MarquilPhoneAuth: {
        available: () => ({ available: true }),
        authorize: () => ({ token: "sample-carrier-token" }),
        ...logged("cancel"),
      },
    }),
    AppLife: {
      identity: () => ({
        applicationId: appId,
        version: APP_VERSION,
        buildNumber: String(APP_BUILD),
      }),
      activity: () => ({ isActive: device.isActive }),
      // Without a launch address the value is `undefined`, which JSON leaves out, so the page
      // receives an empty object.
      launchLink: () => ({ url: device.launchUrl }),
      ...logged("minimise"),
    },
    BrowserSheet: {
      // Opening while a page is already shown replaces the address and emits no `closed` event.
      open: ({ url }: { url: string }) => void (device.browsing = url),
      // Emits only if something was open, so closing twice gives one event. The address is cleared
      // before the event goes out, so listeners already find the browser closed. The call is
      // answered only after all listeners have been waited for.
      async close() {
        if (!device.browsing) return;
        device.browsing = undefined;
        await emit("BrowserSheet", "closed");
      },
    },
    CacheFiles: {
      write({ path, base64 }: { path: string; base64: string }) {
        device.cache.set(path, base64);
        return { uri: `file:///cache/${path}` };
      },
    },
    Connection: {},
    Notices: notices(device),
    Pictures: { obtain: () => ({ uri: "file:///cache/photo.jpg" }) },
    ShareSheet: logged("present"),
    TopBar: logged("restyle"),
    TouchFeedback: logged("play"),
  };
}
