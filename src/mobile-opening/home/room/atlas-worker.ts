/** Runs in a worker of its own: decodes one atlas after the other and keeps nothing. */
import { decodeAtlas, GREETING } from "./atlas-images.ts";

export interface AtlasRequest {
  blob: Blob;
  maxSide: number;
}

/** Answers each request with its picture, or null for a broken one. */
export type AtlasReply = ImageBitmap | null;

const reply = (image: AtlasReply) => self.postMessage(image, { transfer: image ? [image] : [] });

self.addEventListener("message", async ({ data }: MessageEvent<AtlasRequest>) => {
  reply(await decodeAtlas(data.blob, data.maxSide).catch(() => null));
});
// Says that it listens, with a picture: where a worker can't make or send one, it had better say nothing.
createImageBitmap(new ImageData(new Uint8ClampedArray(GREETING), 1, 1))
  .then(reply)
  .catch(() => {});
