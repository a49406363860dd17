import { sphereFraming } from "../plaza/sphere/sphere-framing.ts";

const LONGEST_WAIT_MS = 8000;
const FADE = { duration: 900, easing: "ease-in-out", fill: "forwards" } as const;

/**
 * Leaves the film's planet lying on the real one, which begins small and bare: it has the first few
 * rooms only, and no covers yet. It goes when the real one is dressed or the visitor reaches for it.
 */
export function leaveAfterimage(still: HTMLImageElement): void {
  const document = still.ownerDocument;
  const plaza = document.querySelector<HTMLElement>('.hex-plaza[data-sphere-available="true"]');
  const sky = plaza?.querySelector<HTMLElement>(".style-sphere");
  if (!plaza || !sky) return;
  const image = still.cloneNode() as HTMLImageElement;
  const { left, top, width, height } = getComputedStyle(still);
  Object.assign(image, { className: "startup-return-afterimage", decoding: "sync" });
  Object.assign(image.style, { left, top, width, height });
  sky.append(image);

  const waiting = new AbortController();
  const { signal } = waiting;
  const fade = () => {
    if (signal.aborted) return;
    waiting.abort();
    const scale = [1, relativeRadius(sky)];
    image.animate({ opacity: [1, 0], scale }, FADE).onfinish = () => image.remove();
  };
  const fadeIfDressed = () => {
    if (isDressed(plaza)) fade();
  };
  const watch = new MutationObserver(fadeIfDressed);
  const attributeFilter = ["data-complete", "data-sphere-pending"];
  watch.observe(plaza.parentElement!, { subtree: true, attributeFilter });
  const patience = setTimeout(fade, LONGEST_WAIT_MS);
  signal.addEventListener("abort", () => {
    watch.disconnect();
    clearTimeout(patience);
  });
  for (const name of ["pointerdown", "wheel", "keydown"]) {
    plaza.addEventListener(name, fade, { signal, capture: true, passive: true });
  }
  fadeIfDressed();
}

/** The real planet's size, in those of the film's: a short list makes a small one. */
function relativeRadius(sky: HTMLElement): number {
  const radius = Number.parseFloat(sky.style.getPropertyValue("--sphere-radius"));
  return radius / sphereFraming(sky.clientWidth, sky.clientHeight, 1).radius || 1;
}

/** The whole list has come, and at least half of its covers. */
function isDressed(plaza: HTMLElement): boolean {
  const { spherePending, sphereLoaded } = plaza.dataset;
  const list = plaza.parentElement!.querySelector('.opening-catalog-notice[data-complete="true"]');
  return list !== null && Number(spherePending) <= Number(sphereLoaded);
}
