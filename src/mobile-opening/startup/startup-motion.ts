import { publicAssetUrl } from "../../every-page/mobile-deployment-paths.ts";
import { createSilentVideo, releaseVideo, startVideo } from "./silent-video.ts";
import { FILM_STILL, STARTUP_TIMING } from "./startup-policy.ts";

const FILM = publicAssetUrl("mobile-opening/motion/tolvane-entry-v42.mp4");
const IMAGE_FILM = publicAssetUrl("mobile-opening/motion/opening-film-v42.webp");
export const startupPlazaUrl = publicAssetUrl(FILM_STILL);

/** So close to its end a film isn't started any more. */
const LAST_START_MS = STARTUP_TIMING.film - 250;
/** A film that is further behind the clock jumps to its place. */
const TOLERATED_LAG_S = 0.12;

/** `data-motion` on the layer. The last two are final for the element that wrote them. */
type MotionState = "loading" | "playing" | "settled" | "fallback";

export interface StartupMotion {
  /** Told when the page is hidden and when it is shown again. */
  visibility(hidden: boolean): void;
  dispose(): void;
}

export interface StartupMotionOptions {
  reducedMotion?: boolean;
  /** Milliseconds since the overlay was mounted. */
  elapsed?(): number;
}

const NO_FILM: StartupMotion = { visibility() {}, dispose() {} };

function tell(layer: HTMLElement, state: MotionState): void {
  layer.dataset.motion = state;
}

const stageOf = (layer: HTMLElement) => layer.querySelector(".auth-world") ?? layer;

/**
 * Plays the launch film on the overlay. It follows the overlay's clock: a late start joins it where
 * it is, and whatever fails, the landing photograph appears in its time.
 */
export function mountStartupMotion(
  layer: HTMLElement,
  { reducedMotion = false, elapsed = () => 0 }: StartupMotionOptions = {},
): StartupMotion {
  if (reducedMotion) return NO_FILM;
  if (layer.dataset.imageFilm === "true" || layer.dataset.miniProgram === "true") {
    return mountImageFilm(layer, elapsed);
  }
  const document = layer.ownerDocument;
  const imagesAllowed = document.documentElement.dataset.tolvaneNativeFilm === "true";
  const video = createSilentVideo(document, "dravenly-startup__film");
  if (video) return playVideo(layer, video, elapsed, imagesAllowed);
  if (imagesAllowed) return mountImageFilm(layer, elapsed);
  tell(layer, "fallback");
  return NO_FILM;
}

function playVideo(
  layer: HTMLElement,
  video: HTMLVideoElement,
  elapsed: () => number,
  imagesAllowed: boolean,
): StartupMotion {
  const listeners = new AbortController();
  const { signal } = listeners;
  let imageFilm: StartupMotion | undefined;
  let hasPlayed = false;
  let ended = false;

  const end = (state: MotionState) => {
    ended = true;
    clearTimeout(timer);
    tell(layer, state);
    releaseVideo(video);
  };
  const settle = () => {
    if (!ended) end("settled");
  };
  const fallBack = () => {
    if (ended) return;
    end("fallback");
    // A film that was seen to move is never shown from its beginning again.
    if (!imagesAllowed || hasPlayed || elapsed() >= LAST_START_MS) return;
    video.remove();
    imageFilm = mountImageFilm(layer, elapsed);
  };
  const play = () => {
    if (ended || layer.ownerDocument.hidden) return;
    if (elapsed() > LAST_START_MS) {
      if (layer.dataset.motion === "playing") settle();
      else fallBack();
      return;
    }
    joinClock(video, elapsed() / 1000);
    startVideo(video, fallBack);
  };

  tell(layer, "loading");
  const hear = (name: string, run: () => void) => video.addEventListener(name, run, { signal });
  hear("loadedmetadata", play);
  hear("playing", () => {
    if (ended) return;
    hasPlayed = true;
    tell(layer, "playing");
  });
  hear("error", fallBack);
  hear("ended", settle);
  stageOf(layer).append(video);
  video.src = FILM;
  const timer = setTimeout(settle, Math.max(0, STARTUP_TIMING.film - elapsed()));
  play();

  return {
    visibility(hidden) {
      if (signal.aborted) return;
      if (imageFilm) imageFilm.visibility(hidden);
      else if (hidden) video.pause();
      else play();
    },
    dispose() {
      if (signal.aborted) return;
      listeners.abort();
      clearTimeout(timer);
      imageFilm?.dispose();
      if (!ended) releaseVideo(video);
      ended = true;
      video.remove();
    },
  };
}

function joinClock(video: HTMLVideoElement, seconds: number): void {
  if (video.readyState < video.HAVE_METADATA) return;
  if (seconds - video.currentTime <= TOLERATED_LAG_S) return;
  try {
    video.currentTime = Math.min(seconds, video.duration || seconds);
  } catch {
    // It plays from where it stands.
  }
}

/** The same film as an animated image, which plays where videos wait for a gesture. */
export function mountImageFilm(layer: HTMLElement, elapsed: () => number): StartupMotion {
  const image = layer.ownerDocument.createElement("img");
  image.className = "dravenly-startup__film";
  image.alt = "";
  image.ariaHidden = "true";
  let stopped = false;

  const stop = (state: MotionState) => {
    if (stopped) return;
    stopped = true;
    clearTimeout(timer);
    image.onload = image.onerror = null;
    image.remove();
    image.removeAttribute("src");
    tell(layer, state);
  };
  const isOver = () => elapsed() >= STARTUP_TIMING.film;

  tell(layer, "loading");
  const timer = setTimeout(() => stop("settled"), Math.max(0, STARTUP_TIMING.film - elapsed()));
  image.onload = () => {
    if (isOver()) stop("settled");
    else tell(layer, "playing");
  };
  image.onerror = () => stop("fallback");
  stageOf(layer).append(image);
  image.src = IMAGE_FILM;

  return {
    visibility(hidden) {
      if (!hidden && isOver()) stop("settled");
    },
    dispose: () => stop("settled"),
  };
}
