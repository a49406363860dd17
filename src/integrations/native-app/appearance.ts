/** Keeps the phone's system bars in the colour of what lies behind the room. */
import { onPageEvent } from "../../lib/page-events.ts";
import { isRecord } from "../../lib/strict-records.ts";

export interface SurfaceAppearance {
  color: string;
  /** "day" for a light colour, which wants dark icons. */
  theme: "day" | "night";
}

const SETTLE_MS = 48;
/** The luminance at which black and white stand out equally. */
const LIGHT_ABOVE = 0.179;

function luminance(color: string): number {
  const linear = (at: number) => {
    const channel = Number.parseInt(color.slice(at, at + 2), 16) / 255;
    return channel <= 0.04045 ? channel / 12.92 : ((channel + 0.055) / 1.055) ** 2.4;
  };
  return 0.2126 * linear(1) + 0.7152 * linear(3) + 0.0722 * linear(5);
}

export function surfaceAppearance({
  theme,
  sceneColor = "",
  sceneActive = true,
}: {
  theme?: string;
  sceneColor?: string;
  sceneActive?: boolean;
}): SurfaceAppearance {
  const fallback = theme === "day" ? "#f2f2eb" : "#0c0d10";
  const showsScene = sceneActive && /^#[0-9a-f]{6}$/i.test(sceneColor);
  const color = showsScene ? sceneColor.toLowerCase() : fallback;
  return { color, theme: luminance(color) > LIGHT_ABOVE ? "day" : "night" };
}

export interface AppearanceOptions {
  document: Document;
  window: Window;
  apply(appearance: SurfaceAppearance): unknown;
  Observer?: typeof MutationObserver;
  schedule?(run: () => void, ms: number): number;
  cancel?(timer: number): void;
}

/** Sends one at a time; of those that come meanwhile only the newest waits. */
function createSender(
  apply: AppearanceOptions["apply"],
  onFailure: () => void,
  ended: AbortSignal,
) {
  let queued: SurfaceAppearance | undefined;
  let running = false;
  return async (appearance: SurfaceAppearance) => {
    queued = appearance;
    if (running) return;
    running = true;
    while (queued && !ended.aborted) {
      const next = queued;
      queued = undefined;
      try {
        await apply(next);
      } catch {
        onFailure();
      }
    }
    running = false;
  };
}

export function bindNativeAppearance({
  document,
  window,
  apply,
  Observer = MutationObserver,
  schedule = (run, ms) => window.setTimeout(run, ms),
  cancel = (timer) => window.clearTimeout(timer),
}: AppearanceOptions): () => void {
  const root = document.documentElement;
  const lifetime = new AbortController();
  const { signal } = lifetime;
  let sceneActive = true;
  let sentKey = "";
  let timer: number | undefined;
  const send = createSender(apply, () => (sentKey = ""), signal);

  function stopTimer() {
    if (timer !== undefined) cancel(timer);
    timer = undefined;
  }

  function update(forced = false) {
    stopTimer();
    const { theme, sceneBackground: sceneColor } = root.dataset;
    const appearance = surfaceAppearance({ theme, sceneColor, sceneActive });
    const key = appearance.theme + appearance.color;
    if (key === sentKey && !forced) return;
    sentKey = key;
    document.querySelector('meta[name="theme-color"]')?.setAttribute("content", appearance.color);
    root.style.setProperty("--zul-native-background", appearance.color);
    void send(appearance);
  }

  function updateSoon() {
    timer ??= schedule(() => update(), SETTLE_MS);
  }

  function followPanel(detail: unknown) {
    sceneActive = !(isRecord(detail) ? detail.active : detail);
    updateSoon();
  }

  const observer = new Observer(updateSoon);
  observer.observe(root, { attributeFilter: ["data-theme", "data-scene-background"] });
  onPageEvent("marquil:opening-panel", followPanel, { target: window, signal });
  onPageEvent("marquil:native-appearance-refresh", () => update(true), { target: window, signal });
  window.addEventListener("pageshow", () => update(true), { signal });
  update();

  return () => {
    lifetime.abort();
    observer.disconnect();
    stopTimer();
  };
}
