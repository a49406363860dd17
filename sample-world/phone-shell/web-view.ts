/** Makes a browser's page the web view of a played shell. */
import type { Page } from "playwright";
import type { InjectedShell } from "../../src/integrations/native-app/native-shell.ts";
import type { PhoneShell } from "./phone-shell.ts";
import { sampleFirstPartyRecord, sampleIosApiRecord, sampleSdkRecord } from "./sample-records.ts";
import { sampleSignInSettings } from "./sign-in-provider.ts";

type Call = Parameters<InjectedShell["call"]>;

interface Wires {
  callShell(...call: Call): Promise<{ value?: unknown; code?: string }>;
  hearShell?(plugin: string, event: string, data: unknown): void;
}

/** What a build of this app would have defined; the website's build finds it on the page. */
function buildConstants({ device: { distribution, profile, builtAt } }: PhoneShell) {
  return {
    __MARQUIL_NATIVE_PROFILE__: profile,
    __MARQUIL_GOOGLE_OAUTH__: sampleSignInSettings,
    __TOLVANE_NATIVE_SDK_DEPLOYMENT__: sampleSdkRecord(builtAt),
    __TOLVANE_NATIVE_ANALYTICS_DEPLOYMENT__: sampleFirstPartyRecord(distribution, builtAt),
    __TOLVANE_NATIVE_IOS_API_DEPLOYMENT__: sampleIosApiRecord(
      profile.region === "CN" ? "ios-cn" : "ios-global",
      builtAt,
    ),
  };
}

/** Runs in the page, before its scripts. */
function inject(app: Pick<InjectedShell, "platform" | "plugins"> & { constants: object }): void {
  if (window.top !== window) return;
  const wires = window as unknown as Wires;
  const events = new EventTarget();
  wires.hearShell = (plugin, event, data) =>
    events.dispatchEvent(new MessageEvent(`${plugin}.${event}`, { data }));
  Object.assign(window, app.constants);
  window.__MARQUIL_SHELL__ = {
    platform: app.platform,
    plugins: app.plugins,
    async call(...call) {
      const { value, code } = await wires.callShell(...call);
      if (code) throw Object.assign(new Error(code), { code });
      return value;
    },
    async listen(plugin, event, listener) {
      const hear = (message: Event) => listener((message as MessageEvent).data as never);
      events.addEventListener(`${plugin}.${event}`, hear);
      return { remove: () => events.removeEventListener(`${plugin}.${event}`, hear) };
    },
  };
}

/** Holds from the page's next load on. */
export async function attachWebView(shell: PhoneShell, page: Page): Promise<void> {
  await page.exposeFunction("callShell", (...call: Call) =>
    shell.port.call(...call).then(
      (value) => ({ value }),
      (error) => ({ code: String(error.code ?? error) }),
    ),
  );
  const { platform, plugins } = shell.port;
  await page.addInitScript(inject, { platform, plugins, constants: buildConstants(shell) });
  shell.listeners.add((...event) =>
    page
      .evaluate((event) => (window as unknown as Wires).hearShell?.(...event), event)
      // A page that is just leaving hears nothing, as on a phone.
      .catch(() => {}),
  );
}
