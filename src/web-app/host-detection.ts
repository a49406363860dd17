import { nativePlatform } from "../integrations/native-app/native-shell.ts";

/** What the hosts of the web app put into its window. */
interface HostMarks {
  top: unknown;
  /** The message bridge of another app's web view. */
  appWebViewBridge?: unknown;
  marquilDesktop?: unknown;
  __wxjs_environment?: string;
  __MARQUIL_APP_HOST__?: unknown;
  __MARQUIL_NATIVE_READY__?: unknown;
  __MARQUIL_SESSION_VAULT_READY__?: unknown;
}

/** Whether this is a browser's own tab: in no frame, and with no app around it. */
export function isPlainWebTopLevel(): boolean {
  try {
    const page = window as HostMarks;
    const hosted =
      page.appWebViewBridge ||
      page.marquilDesktop ||
      page.__wxjs_environment === "miniprogram" ||
      nativePlatform() ||
      page.__MARQUIL_APP_HOST__ ||
      // The native runtime makes the first promise in every browser, the second only in the shell.
      (page.__MARQUIL_NATIVE_READY__ && page.__MARQUIL_SESSION_VAULT_READY__);
    return page.top === page && !hosted;
  } catch {
    return false;
  }
}
