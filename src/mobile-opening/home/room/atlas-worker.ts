/** Runs in a worker of its own: decodes one atlas after the other and keeps nothing. */
import { decodeAtlas } from "./atlas-images.ts";

export interface AtlasRequest {
  blob: Blob;
  maxSide: number;
}

/** Says once that it listens, then answers each request with its picture, or null for a broken one. */
export type AtlasReply = "listening" | ImageBitmap | null;

const reply = (message: AtlasReply, transfer: Transferable[] = []) =>
  self.postMessage(message, { transfer });

self.addEventListener("message", async ({ data }: MessageEvent<AtlasRequest>) => {
  const image = await decodeAtlas(data.blob, data.maxSide).catch(() => null);
  reply(image, image ? [image] : []);
});
reply("listening");
