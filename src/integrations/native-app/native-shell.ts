/** The one port to the phone shell: its platform, and its plugins by name. */
import { abortableDelay } from "../../lib/abort.ts";
import type { ShellPlugins } from "./shell-plugins.ts";

export type NativePlatform = "android" | "ios";

/**
 * What the shell puts on the window before the page's scripts run. Only JSON crosses it. `shell-plugins.ts` tells
 * what each operation takes and answers. All plugins but `MarquilHost` and `AppLife` may be missing.
 */
export interface InjectedShell {
  platform: string;
  /** The names of each plugin's operations. */
  plugins: Record<string, readonly string[]>;
  /** Rejects with an error that carries a `code`. */
  call(plugin: string, operation: string, options?: unknown): Promise<unknown>;
  /**
   * Keeps `tapped`, `pushOpen` and `linkOpened` until the first listener is there, or the tap that starts the
   * app is lost.
   */
  listen(plugin: string, event: string, listener: (data: never) => void): Promise<Registration>;
}

export interface Registration {
  remove(): unknown;
}

declare global {
  interface Window {
    __MARQUIL_SHELL__?: InjectedShell;
  }
}

/** Undefined in a browser and in the mini-program's web view. */
export function nativePlatform(): NativePlatform | undefined {
  const platform = globalThis.window?.__MARQUIL_SHELL__?.platform;
  return platform === "android" || platform === "ios" ? platform : undefined;
}

export const hasPlugin = (name: keyof ShellPlugins): boolean =>
  window.__MARQUIL_SHELL__?.plugins[name] !== undefined;

/** Asks the shell nothing. An operation that this shell lacks is a missing member. */
export function shellPlugin<Name extends keyof ShellPlugins>(name: Name): ShellPlugins[Name] {
  const shell = window.__MARQUIL_SHELL__;
  const operations = shell?.plugins[name];
  const plugin: Record<string, unknown> = {};
  if (shell && operations) {
    plugin.addListener = (event: string, listener: () => void) =>
      shell.listen(name, event, listener);
    for (const operation of operations)
      plugin[operation] = (options?: unknown) => shell.call(name, operation, options);
  }
  return plugin as unknown as ShellPlugins[Name];
}

/** A shell that never confirms a listener may call it all the same, and one silent answer mustn't cost the others. */
const ANSWER_PATIENCE_MS = 5000;

/** Waits until the shell has answered all of these, or for as long as the patience lasts; rejects if one fails. */
export async function untilAnswered(...answers: (Promise<unknown> | undefined)[]): Promise<void> {
  await Promise.race([Promise.all(answers), abortableDelay(ANSWER_PATIENCE_MS)]);
}

/** A request over the network that the shell makes first may take a minute. */
const SILENCE_MS = 59_000;
/** A phone that had frozen the page ends its wait first, and only then lets it read the answer. */
const WAKING_MS = 1000;

/** The shell's answer, which is taken to have failed after a minute: somebody may wait in turn behind it. */
export const answered = <T>(answer: T | Promise<T>, failure = "SHELL_SILENT"): Promise<T> =>
  Promise.race([
    answer,
    new Promise<never>((_, reject) => {
      const fail = () => reject(new Error(failure));
      setTimeout(() => setTimeout(fail, WAKING_MS), SILENCE_MS);
    }),
  ]);
