import { isAbortError } from "../../lib/abort.ts";

/** A video that may start by itself: without sound, in its place, out of everybody's way. */
export function createSilentVideo(
  document: Document,
  className: string,
): HTMLVideoElement | undefined {
  const video = document.createElement("video");
  if (!video.canPlayType("video/mp4")) return undefined;
  video.className = className;
  video.muted = video.defaultMuted = true;
  video.preload = "auto";
  video.tabIndex = -1;
  video.ariaHidden = "true";
  // Web views of several ages each read another one of these.
  for (const name of ["muted", "playsinline", "webkit-playsinline", "disablepictureinpicture"]) {
    video.setAttribute(name, "");
  }
  return video;
}

/** `onRefused` hears of a start that the browser doesn't allow, not of one that a pause overtook. */
export function startVideo(video: HTMLVideoElement, onRefused: () => void): void {
  try {
    video.play()?.catch((error: unknown) => {
      if (!isAbortError(error)) onRefused();
    });
  } catch {
    onRefused();
  }
}

/** Gives the decoder back; phones have few of them. */
export function releaseVideo(video: HTMLVideoElement): void {
  video.pause();
  video.removeAttribute("src");
  video.load();
}
