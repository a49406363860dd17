import { deviceStorage } from "../../lib/storage.ts";
import { type AssetContent, contentSize } from "../../scene-assets/asset-store.ts";

const HEAD_BYTES = 12;
/** Holds the mark at a picture's end, and what some tools write behind it. */
const TAIL_BYTES = 1024;

async function readBytes(content: AssetContent, from: number, to: number): Promise<Uint8Array> {
  const part = content.slice(Math.max(0, from), to);
  return new Uint8Array(part instanceof Blob ? await part.arrayBuffer() : part);
}

/**
 * Whether a model or an image begins as its format says and has come to its end. A hotel's sign-in page or
 * half a download hasn't, whatever status it came with.
 */
export async function isWholeFile(kind: "model" | "image", content: AssetContent) {
  const size = contentSize(content);
  if (size < HEAD_BYTES) return false;
  const head = await readBytes(content, 0, HEAD_BYTES);
  const text = String.fromCharCode(...head);
  const word = (at: number) => new DataView(head.buffer).getUint32(at, true);
  if (kind === "model") return text.startsWith("glTF") && word(8) <= size;
  if (text.startsWith("RIFF") && text.endsWith("WEBP")) return word(4) + 8 <= size;
  const tail = String.fromCharCode(...(await readBytes(content, size - TAIL_BYTES, size)));
  if (text.startsWith("\x89PNG")) return tail.includes("IEND");
  return text.startsWith("\xff\xd8") && tail.includes("\xff\xd9");
}

const KEY = "marquil.damaged-room-files.v1";
const MOST_ADDRESSES = 32;

const addresses = () => deviceStorage.get(KEY)?.split("\n") ?? [];

function keep(list: string[]): void {
  if (list.length) deviceStorage.set(KEY, list.slice(-MOST_ADDRESSES).join("\n"));
  else deviceStorage.remove(KEY);
}

/**
 * Addresses whose last answer was unusable. The browser's own cache may hold that answer too, also
 * after a reload, so their next download must go past it.
 */
export const damagedFiles = {
  all: addresses,
  has: (url: string) => addresses().includes(url),
  add: (url: string) => keep([...new Set(addresses()).add(url)]),
  delete: (url: string) => keep(addresses().filter((other) => other !== url)),
};
