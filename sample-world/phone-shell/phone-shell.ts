/**
 * Plays the phone shell below the plugin calls. It lives outside the page, and so outlasts the page
 * loads that links cause. Only JSON crosses, and every answer takes a turn of the event loop.
 */
import { setImmediate } from "node:timers/promises";
import type { DistributionId } from "../../src/distribution/distributions.ts";
import type { InjectedShell } from "../../src/integrations/native-app/native-shell.ts";
import { analyticsPlugins } from "./analytics-plugins.ts";
import { createDevice, type Emit, type Operations } from "./device.ts";
import { devicePlugins } from "./device-plugins.ts";

const asJson = (value: unknown) => JSON.parse(JSON.stringify(value) ?? "null") ?? undefined;

export function createPhoneShell(distribution: DistributionId, builtAt = Date.now()) {
  const device = createDevice(distribution, builtAt);
  const listeners = new Set<Emit>();
  const emit: Emit = async (plugin, event, data) => {
    for (const listener of [...listeners]) await listener(plugin, event, asJson(data));
  };
  const plugins: Record<string, Operations> = {
    ...devicePlugins(device, emit),
    ...analyticsPlugins(device),
  };
  const calls: { name: string; options: unknown }[] = [];
  const failures = new Map<string, string>();
  const holds = new Map<string, Promise<void>>();

  /** What the shell injects, for code that runs in this process. */
  const port: InjectedShell = {
    platform: device.profile.platform,
    plugins: Object.fromEntries(
      Object.entries(plugins).map(([name, operations]) => [name, Object.keys(operations)]),
    ),
    async call(plugin, operation, options) {
      const name = `${plugin}.${operation}`;
      calls.push({ name, options: asJson(options) });
      const [code, held] = [failures.get(name), holds.get(name)];
      failures.delete(name);
      holds.delete(name);
      const result = code ? undefined : plugins[plugin][operation](asJson(options) as never);
      const answer = result instanceof Promise ? result : asJson(result);
      await (held ?? setImmediate());
      if (code) throw Object.assign(new Error(`${name} failed`), { code });
      return answer;
    },
    async listen(plugin, event, listener) {
      const hear: Emit = async (from, name, data) => {
        if (from === plugin && name === event) listener(data as never);
      };
      listeners.add(hear);
      return { remove: () => listeners.delete(hear) };
    },
  };

  return {
    device,
    port,
    plugins,
    listeners,
    emit,
    /** The options of every call so far, as in `callsOf("AppLife.minimise")`. */
    callsOf: (name: string) => calls.filter((call) => call.name === name).map((c) => c.options),
    /** The next such call fails with this code. */
    fail: (name: string, code = "FAILED") => void failures.set(name, code),
    /** The next such call is carried out, but answered only when the returned function is called. */
    hold(name: string): () => void {
      let release = () => {};
      holds.set(name, new Promise((resolve) => (release = resolve)));
      return release;
    },
    setActive(isActive: boolean): Promise<void> {
      device.isActive = isActive;
      return emit("AppLife", "activity", { isActive });
    },
    pressBack: (hasHistory = false) => emit("AppLife", "backPressed", { hasHistory }),
    openUrl: (url: string) => emit("AppLife", "linkOpened", { url }),
    tapNotice: (notice = device.notices[0]) => emit("Notices", "tapped", notice),
  };
}

export type PhoneShell = ReturnType<typeof createPhoneShell>;
