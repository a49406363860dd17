/** What a build of the phone app may define. One that it leaves unset is looked up on the page. */
import { buildDistribution } from "../../distribution/build-distribution.ts";
import type { GoogleSettings } from "./google-oauth.ts";
import type { LinkProfile } from "./links/room-links.ts";

declare const __MARQUIL_NATIVE_PROFILE__: LinkProfile | undefined;
declare const __MARQUIL_GOOGLE_OAUTH__: GoogleSettings | undefined;
declare const __TOLVANE_NATIVE_SDK_DEPLOYMENT__: unknown;
declare const __TOLVANE_NATIVE_IOS_API_DEPLOYMENT__: unknown;
declare const __TOLVANE_NATIVE_ANALYTICS_DEPLOYMENT__: unknown;

export const nativeProfile = (): LinkProfile =>
  typeof __MARQUIL_NATIVE_PROFILE__ === "undefined"
    ? buildDistribution
    : __MARQUIL_NATIVE_PROFILE__;

export const googleSettings = (): GoogleSettings =>
  typeof __MARQUIL_GOOGLE_OAUTH__ === "undefined"
    ? { clientId: "", redirectUri: "" }
    : __MARQUIL_GOOGLE_OAUTH__;

/** An ordinary build carries none, and so has no host that needs one. */
export const analyticsRecords = () => ({
  sdk:
    typeof __TOLVANE_NATIVE_SDK_DEPLOYMENT__ === "undefined"
      ? undefined
      : __TOLVANE_NATIVE_SDK_DEPLOYMENT__,
  iosApi:
    typeof __TOLVANE_NATIVE_IOS_API_DEPLOYMENT__ === "undefined"
      ? undefined
      : __TOLVANE_NATIVE_IOS_API_DEPLOYMENT__,
  firstParty:
    typeof __TOLVANE_NATIVE_ANALYTICS_DEPLOYMENT__ === "undefined"
      ? undefined
      : __TOLVANE_NATIVE_ANALYTICS_DEPLOYMENT__,
});
