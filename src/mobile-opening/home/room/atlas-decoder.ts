import { Texture, type WebGLRenderer, WebGLRenderTarget } from "three";
import { AS_BAKED, decodeAtlas, GREETING } from "./atlas-images.ts";
import type { AtlasReply, AtlasRequest } from "./atlas-worker.ts";

/** Longer than one atlas takes, however large: the page would stand still for as long, and has to begin anew. */
const PATIENCE_MS = 30_000;

const startWorker = () =>
  new Worker(new URL("./atlas-worker.ts", import.meta.url), { type: "module" });

/**
 * WebKit draws a worker's picture on a canvas, but makes no texture of it: older ones refuse, and those from version
 * 2.52 show something else that lies on the GPU.
 */
function makesTexture(renderer: WebGLRenderer, greeting: ImageBitmap): boolean {
  const target = new WebGLRenderTarget(1, 1);
  const pixel = new Uint8Array(4);
  renderer.initRenderTarget(target);
  renderer.copyTextureToTexture(new Texture(greeting), target.texture);
  renderer.readRenderTargetPixels(target, 0, 0, 1, 1, pixel);
  target.dispose();
  // Forgets the refusal.
  renderer.getContext().getError();
  return GREETING.every((value, at) => value === pixel[at]);
}

/** WebKit takes the page's own copy. The worker's picture is closed. */
async function copyPicture(picture: ImageBitmap): Promise<ImageBitmap> {
  try {
    return await createImageBitmap(picture, AS_BAKED);
  } finally {
    picture.close();
  }
}

/**
 * Decodes atlases in a worker: for each, a phone's page would stand still for 0.3 s. Until the worker
 * listens, and where none runs, the page does it all the same. Replies carry no number, so ask for one
 * picture at a time, as the atlas residency's queue does.
 */
export function createAtlasDecoder(
  renderer: WebGLRenderer,
  start: () => Worker = startWorker,
): typeof decodeAtlas {
  let listening: Worker | undefined;
  let needsCopy = false;
  try {
    const worker = start();
    const onGreeting = ({ data }: MessageEvent<ImageBitmap>) => {
      listening = worker;
      needsCopy = !makesTexture(renderer, data);
      // In WebKitGTK, one that outlives the page may leave later pages without textures.
      data.close();
    };
    worker.addEventListener("message", onGreeting, { once: true });
  } catch {
    // Some shells refuse workers.
  }

  function ask(worker: Worker, request: AtlasRequest): Promise<ImageBitmap | null> {
    const done = new AbortController();
    const { signal } = done;
    return new Promise<ImageBitmap | null>((resolve) => {
      const giveUp = () => {
        worker.terminate();
        listening = undefined;
        resolve(null);
      };
      const timer = setTimeout(giveUp, PATIENCE_MS);
      signal.addEventListener("abort", () => clearTimeout(timer));
      const onReply = ({ data }: MessageEvent<AtlasReply>) => resolve(data);
      worker.addEventListener("message", onReply, { signal });
      for (const failure of ["error", "messageerror"])
        worker.addEventListener(failure, giveUp, { signal });
      worker.postMessage(request);
    }).finally(() => done.abort());
  }

  return async (blob, maxSide) => {
    const picture = listening && (await ask(listening, { blob, maxSide }));
    if (!picture) return decodeAtlas(blob, maxSide);
    return needsCopy ? copyPicture(picture) : picture;
  };
}
