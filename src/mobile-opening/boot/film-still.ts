import { tabStorage } from "../../lib/storage.ts";
import { FILM_STILL, SEEN_KEY } from "../startup/startup-policy.ts";

/**
 * Asks for the launch film's still picture while the page parses. The overlay that shows it comes
 * only after styles and scripts, and would stand empty until then.
 */
export function preloadFilmStill(document: Document): void {
  if (tabStorage.get(SEEN_KEY) === "seen") return;
  const link = document.createElement("link");
  link.rel = "preload";
  link.as = "image";
  link.href = `../${FILM_STILL}`;
  document.head.append(link);
}
