/**
 * Loaded by every page, also on the web, where it only defines one resolved promise. So it imports
 * nothing but types: whatever it shared with other scripts would be a file to fetch.
 */
import type { PageEventName } from "../../lib/page-events.ts";
import type { NativeReadiness } from "./readiness.ts";
import type { NativeRuntimeInfo } from "./shell-plugins.ts";

const define = (name: string, value: Promise<unknown>) =>
  Object.defineProperty(window, `__MARQUIL_${name}_READY__`, { value });
const announce = (name: PageEventName) => dispatchEvent(new Event(name));

async function start(): Promise<void> {
  const shell = window.__MARQUIL_SHELL__;
  if (shell?.platform !== "android" && shell?.platform !== "ios") return;
  const { platform } = shell;
  const loaded = Promise.all([
    import("./bootstrap.ts"),
    (async () => shell.call("MarquilHost", "runtime") as Promise<NativeRuntimeInfo>)(),
  ]).then(([{ prepare }, native]) => prepare(native, platform));

  const publish = (name: string, event: PageEventName, part: keyof NativeReadiness) => {
    define(
      name,
      loaded.then((parts) => parts[part]).catch(() => {}),
    );
    announce(event);
  };
  publish("SESSION_VAULT", "marquil:session-vault-ready", "vault");
  publish("ENTRY_PRIVACY", "marquil:entry-privacy-ready", "privacy");
  publish("NATIVE_LOCATION", "marquil:location-ready", "location");
  publish("NATIVE_UPDATES", "marquil:package-updates-ready", "updates");
  await (await loaded).boot();
}

define(
  "NATIVE",
  start().catch(() => {
    document.documentElement.dataset.nativeError = "host-unavailable";
    announce("marquil:native-error");
  }),
);
