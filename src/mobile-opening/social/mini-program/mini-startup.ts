/** Covers the page inside the mini-program until the home screen is up. */
import { holdInert } from "../../../lib/inert-holds.ts";
import { onPageEvent } from "../../../lib/page-events.ts";
import { setUiText } from "../../../localization/ui-text.ts";
import { MINI_VERSION } from "./mini-host-navigation.ts";

const TITLE = "曜汀 tolvane";
const SLOW_AFTER_MS = 8000;
const FADE_MS = 180;
const FINAL_LOAD_STATES = ["ready", "error", "empty"];

/** It brings its own styles, because it shows before the page's stylesheet has arrived. */
const STYLES = `
#mini-startup { position: fixed; inset: 0; z-index: 2147483000; display: flex; flex-direction: column;
  align-items: center; justify-content: center; gap: 18px; padding-bottom: 10vh; background: #faf8f3;
  color: #24221e; font-family: system-ui, sans-serif; text-align: center; transition: opacity 0.18s; }
#mini-startup[data-leaving] { opacity: 0; pointer-events: none; }
#mini-startup img { border-radius: 18px; animation: mini-breathe 1.8s ease-in-out infinite; }
#mini-startup h1 { margin: 0; font-size: 28px; font-weight: 600; }
#mini-startup div { width: 96px; height: 3px; overflow: hidden; border-radius: 2px; background: #e6e2d8; }
#mini-startup div::before { content: ""; display: block; width: 40%; height: 100%;
  background: currentColor; animation: mini-slide 1.3s ease-in-out infinite; }
#mini-startup p { max-width: 260px; margin: 0; color: #5b5850; font-size: 13px; }
#mini-startup button { position: absolute; bottom: max(42px, env(safe-area-inset-bottom));
  padding: 12px 28px; border: 0; border-radius: 24px; background: #24221e; color: #faf8f3; font: inherit; }
@keyframes mini-breathe { 50% { transform: translateY(-5px) scale(1.035); } }
@keyframes mini-slide { from { transform: translateX(-100%); } to { transform: translateX(250%); } }
@media (prefers-reduced-motion: reduce) {
  #mini-startup, #mini-startup img, #mini-startup div::before { animation: none; transition: none; }
}`;

function createOverlay(scope: Window, logo: string) {
  const make = <Tag extends keyof HTMLElementTagNameMap>(
    tag: Tag,
    properties: Partial<HTMLElementTagNameMap[Tag]>,
  ) => Object.assign(scope.document.createElement(tag), properties);
  const status = make("p", { role: "status", ariaLive: "polite" });
  const reload = make("button", { type: "button", hidden: true });
  const overlay = make("section", {
    id: "mini-startup",
    role: "dialog",
    ariaModal: "true",
    ariaLabel: TITLE,
  });
  overlay.append(
    make("img", { src: logo, alt: "", width: 72, height: 72 }),
    make("h1", { textContent: TITLE }),
    make("div", { ariaHidden: "true" }),
    status,
    reload,
  );
  setUiText(status, "正在打开你的空间…");
  reload.addEventListener("click", () => scope.location.reload());
  return {
    overlay,
    style: make("style", { textContent: STYLES }),
    offerReload() {
      setUiText(status, "打开时间较长，请检查网络或重试。");
      setUiText(reload, "重新加载");
      reload.hidden = false;
    },
  };
}

/** Null outside a mini-program launch. Mount it before the home screen can report ready. */
export function mountMiniStartup({
  scope = window,
  logo = "../mobile-assets/brand/zul-lime-20260930/icon-64.png",
}: {
  scope?: Window;
  logo?: string;
} = {}): { dispose(): void } | null {
  if (!MINI_VERSION.test(new URLSearchParams(scope.location.search).get("miniapp") ?? ""))
    return null;
  const doc = scope.document;
  const marks = doc.documentElement.dataset;
  const now = () => String(Math.round(scope.performance.now()));
  const { overlay, style, offerReload } = createOverlay(scope, logo);
  const lifetime = new AbortController();
  const { signal } = lifetime;
  const slowTimer = scope.setTimeout(offerReload, SLOW_AFTER_MS);
  const observer = new MutationObserver(checkLoadState);
  let releasePage = () => {};

  function attach() {
    const siblings = [...doc.body.children] as HTMLElement[];
    releasePage = holdInert(siblings.filter((sibling) => sibling !== overlay));
    const viewport = doc.querySelector("#viewport");
    const changes = { childList: true, characterData: true, subtree: true };
    if (viewport) observer.observe(viewport, { ...changes, attributeFilter: ["data-load-state"] });
    checkLoadState();
  }

  function checkLoadState() {
    const state = doc.querySelector<HTMLElement>("#viewport")?.dataset.loadState ?? "";
    if (!FINAL_LOAD_STATES.includes(state)) return;
    scope.requestAnimationFrame(() => scope.requestAnimationFrame(() => end(state)));
  }

  function end(reason: string) {
    if (signal.aborted) return;
    lifetime.abort();
    scope.clearTimeout(slowTimer);
    observer.disconnect();
    releasePage();
    Object.assign(marks, { openingExit: reason, openingExitMs: now() });
    overlay.dataset.leaving = reason;
    const remove = () => {
      overlay.remove();
      style.remove();
    };
    if (scope.matchMedia("(prefers-reduced-motion: reduce)").matches) remove();
    else scope.setTimeout(remove, FADE_MS);
  }

  doc.head.append(style);
  doc.body.prepend(overlay);
  onPageEvent("marquil:opening-ready", () => end("shell"), { target: scope, signal });
  onPageEvent("marquil:opening-failed", offerReload, { target: scope, signal });
  scope.addEventListener("pagehide", () => end("pagehide"), { signal });
  if (doc.readyState === "loading") doc.addEventListener("DOMContentLoaded", attach, { signal });
  else attach();
  scope.requestAnimationFrame(() => {
    marks.openingAnimationMs = now();
  });
  return { dispose: () => end("disposed") };
}
