import { Texture, type WebGLRenderer } from "three";
import { AS_BAKED, decodeAtlas } from "./atlas-images.ts";
import type { AtlasReply, AtlasRequest } from "./atlas-worker.ts";

/** Longer than one atlas takes, however large: the page would stand still for as long, and has to begin anew. */
const PATIENCE_MS = 30_000;

const startWorker = () =>
  new Worker(new URL("./atlas-worker.ts", import.meta.url), { type: "module" });

/** WebKit draws a worker's picture on a canvas, but refuses to make a texture of it. */
function makesTexture(renderer: WebGLRenderer, picture: ImageBitmap): boolean {
  const texture = Object.assign(new Texture(picture), { needsUpdate: true });
  renderer.initTexture(texture);
  texture.dispose();
  const gl = renderer.getContext();
  return gl.getError() === gl.NO_ERROR;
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
