/** Finds the mini-program's window. Apart from the SDK, so that other visitors never load that. */
import type { MiniHost } from "./mini-sdk.ts";

export const hasMiniFlag = (host: MiniHost) => host.__wxjs_environment === "miniprogram";
export const hasMiniAgent = (host: MiniHost) => /MicroMessenger/i.test(host.navigator.userAgent);

/** The topmost window of the same origin above `root`. */
export function miniShareHost(root: Window): MiniHost {
  const visited = new Set([root]);
  let host = root;
  try {
    while (!visited.has(host.parent) && host.parent.location.origin === host.location.origin) {
      host = host.parent;
      visited.add(host);
    }
  } catch {
    // A parent of another origin can't be looked at.
  }
  return host;
}

export function isLaunchedByMiniProgram(host: MiniHost): boolean {
  if (hasMiniFlag(host)) return true;
  return hasMiniAgent(host) && new URLSearchParams(host.location.search).has("miniapp");
}
