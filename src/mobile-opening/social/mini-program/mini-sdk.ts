/** The mini-program's web-view SDK: loading it, and waiting for its callbacks. */
import { deploymentOrigins } from "../../../distribution/deployment-origins.ts";

export interface MiniProgram {
  getEnv(answer: (environment: { miniprogram?: boolean }) => void): void;
  navigateTo(request: { url: string; success(): void; fail(): void }): void;
  postMessage?(message: { data: unknown }): void;
}

export interface MiniHost extends Window {
  __wxjs_environment?: string;
  wx?: { miniProgram?: MiniProgram };
  jWeixin?: { miniProgram?: MiniProgram };
}

export type LoadMiniSdk = (host: MiniHost) => Promise<MiniProgram | undefined>;

export const SDK_WAIT_MS = 6000;
const SDK_URL = `${deploymentOrigins.miniProgramSdk}/open/js/jweixin-1.6.0.js`;

const loads = new WeakMap<MiniHost, Promise<MiniProgram | undefined>>();
const installed = (host: MiniHost) => host.wx?.miniProgram ?? host.jWeixin?.miniProgram;

/** One load for each window; a failed one is forgotten, so that the next call tries again. */
export const loadMiniShareSdk: LoadMiniSdk = async (host) => {
  const ready = installed(host);
  if (ready) return ready;
  if (!loads.has(host)) loads.set(host, addScript(host));
  return loads.get(host);
};

async function addScript(host: MiniHost): Promise<MiniProgram | undefined> {
  const script = Object.assign(host.document.createElement("script"), {
    src: SDK_URL,
    async: true,
  });
  const hasLoaded = await hostAnswer<boolean>(SDK_WAIT_MS, (answer) => {
    script.addEventListener("load", () => answer(true));
    script.addEventListener("error", () => answer(false));
    host.document.head.append(script);
  });
  if (hasLoaded) return installed(host);
  script.remove();
  loads.delete(host);
  throw new Error(hasLoaded === false ? "sdk-unavailable" : "sdk-timeout");
}

/** The first value that `ask` is called back with; undefined after the wait, or when it throws. */
export function hostAnswer<T>(
  timeoutMs: number,
  ask: (answer: (value: T) => void) => void,
): Promise<T | undefined> {
  return new Promise((resolve) => {
    const answer = (value?: T) => {
      clearTimeout(timer);
      resolve(value);
    };
    const timer = setTimeout(answer, timeoutMs);
    try {
      ask(answer);
    } catch {
      answer();
    }
  });
}

/** Whether the SDK says that it runs in a mini-program; undefined when it doesn't say. */
export async function askIsMiniProgram(sdk: MiniProgram, timeoutMs: number) {
  const environment = await hostAnswer<{ miniprogram?: boolean }>(timeoutMs, (answer) =>
    sdk.getEnv(answer),
  );
  return environment?.miniprogram;
}
