import { isGiven } from "../../distribution/deployment-origins.ts";
import { linkAbort } from "../../lib/abort.ts";
import {
  type ArtworkRequest,
  type ChosenArtwork,
  cancelled,
  loadStartupArtwork,
} from "./startup-art-manifest.ts";

export {
  chooseStartupArtwork,
  loadStartupArtwork,
  MAX_JSON_BYTES,
  STARTUP_ART_MANIFEST_URL,
  validateArtworkTransform,
  validateStartupArtworkManifest,
} from "./startup-art-manifest.ts";

export interface StartupArtworkOptions
  extends Pick<ArtworkRequest, "fetcher" | "theme" | "random" | "manifestUrl"> {
  /** The photograph that is replaced; the layer's own by default. */
  image?: HTMLImageElement | null;
  /** Makes a detached image. */
  createImage?(): HTMLImageElement;
  /** Asked right before each step that leads to a swap. */
  canReplace?(): boolean;
  manifestTimeoutMs?: number;
  imageTimeoutMs?: number;
}

export interface StartupArtwork {
  /** Whether a photograph of the library was put in; never fails. */
  settled: Promise<boolean>;
  /** Ends what is under way; a photograph that was put in stays. */
  dispose(): void;
}

const MIN_SIDE_PX = 320;
const MAX_PIXELS = 4096 * 4096;
/** What a library photograph leaves on the layer, beside where it came from. */
const PHOTOGRAPH_PROPERTIES = [
  "--startup-art-focus-x",
  "--startup-art-focus-y",
  "--startup-art-transform",
];

/**
 * Offers the start-up another landing photograph from the content library. The built-in one stays
 * unless a better one is decoded in time, and comes back when that one fails later.
 */
export function mountStartupArtwork(
  layer: HTMLElement,
  {
    image = layer.querySelector<HTMLImageElement>(".auth-art"),
    theme = "day",
    fetcher = isGiven("contentService") ? globalThis.fetch : undefined,
    createImage = () => layer.ownerDocument.createElement("img"),
    canReplace = () => true,
    random,
    manifestUrl,
    manifestTimeoutMs = 1200,
    imageTimeoutMs = 1800,
  }: StartupArtworkOptions = {},
): StartupArtwork {
  if (!image || !fetcher) return { settled: Promise.resolve(false), dispose() {} };
  const mounted = new AbortController();
  const { signal } = mounted;
  const builtIn = image.getAttribute("src") ?? "";

  const restoreBuiltIn = () => {
    if (layer.dataset.artSource !== "remote") return;
    for (const name of PHOTOGRAPH_PROPERTIES) layer.style.removeProperty(name);
    delete layer.dataset.artRevision;
    delete layer.dataset.artId;
    layer.dataset.artSource = "bundled";
    layer.dataset.artLibraryState = "fallback";
    image.src = builtIn;
  };
  const replace = async () => {
    const request = { fetcher, manifestUrl, signal, timeoutMs: manifestTimeoutMs, theme, random };
    const chosen = await loadStartupArtwork(request);
    if (!chosen) throw new Error("startup_art_empty");
    if (signal.aborted || !canReplace()) return false;
    await prepareImage(createImage(), chosen.item.image_url, signal, imageTimeoutMs);
    if (signal.aborted || !canReplace()) return false;
    showPhotograph(layer, chosen);
    image.src = chosen.item.image_url;
    return true;
  };

  layer.dataset.artSource = "bundled";
  layer.dataset.artLibraryState = "loading";
  image.addEventListener("error", restoreBuiltIn, { signal });
  const settled = replace()
    .catch(() => false)
    .finally(() => {
      if (!signal.aborted && layer.dataset.artLibraryState === "loading") {
        layer.dataset.artLibraryState = "fallback";
      }
    });
  return { settled, dispose: () => mounted.abort() };
}

function showPhotograph(layer: HTMLElement, { item, revision }: ChosenArtwork): void {
  const { scale, rotation, offset_x, offset_y } = item.transform;
  const values = [
    `${item.focus_x * 100}%`,
    `${item.focus_y * 100}%`,
    `translate(${offset_x * 100}%,${offset_y * 100}%) rotate(${rotation}deg) scale(${scale})`,
  ];
  for (const [at, name] of PHOTOGRAPH_PROPERTIES.entries()) {
    layer.style.setProperty(name, values[at]!);
  }
  layer.dataset.artSource = "remote";
  layer.dataset.artLibraryState = "ready";
  layer.dataset.artRevision = revision;
  layer.dataset.artId = item.id;
}

/** Loads and decodes the picture aside, so that the visible image can show it at once. */
async function prepareImage(
  image: HTMLImageElement,
  url: string,
  parent: AbortSignal,
  timeoutMs: number,
): Promise<void> {
  const time = linkAbort(parent, timeoutMs);
  image.decoding = "async";
  image.referrerPolicy = "no-referrer";
  const load = async () => {
    if (time.signal.aborted) return;
    await new Promise((loaded, failed) => {
      image.onload = loaded;
      image.onerror = () => failed(new Error("startup_art_image_unavailable"));
      image.src = url;
    });
    const { naturalWidth: width, naturalHeight: height } = image;
    if (Math.min(width, height) < MIN_SIDE_PX || width * height > MAX_PIXELS) {
      throw new Error("startup_art_dimensions");
    }
    await image.decode().catch(() => {
      throw new Error("startup_art_decode");
    });
  };
  try {
    await Promise.race([cancelled(time.signal), load()]);
  } catch (error) {
    image.removeAttribute("src");
    throw error;
  } finally {
    image.onload = image.onerror = null;
    time.release();
  }
}
