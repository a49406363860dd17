import { deviceStorage } from "../../lib/storage.ts";
import { type AssetContent, contentSize } from "../../scene-assets/asset-store.ts";

/** Enough of either end of a file to hold each format's marks. */
const EDGE_BYTES = 12;

async function edge(content: AssetContent, start: number): Promise<Uint8Array> {
  const part = content.slice(Math.max(0, start), start + EDGE_BYTES);
  return new Uint8Array(part instanceof Blob ? await part.arrayBuffer() : part);
}

/**
 * Whether a model or an image begins and ends as its format says. A hotel's sign-in page or half a
 * download doesn't, whatever status it came with.
 */
export async function isWholeFile(kind: "model" | "image", content: AssetContent) {
  const size = contentSize(content);
  if (size < EDGE_BYTES) return false;
  const head = await edge(content, 0);
  const text = String.fromCharCode(...head);
  const word = (at: number) => new DataView(head.buffer).getUint32(at, true);
  if (kind === "model") return text.startsWith("glTF") && word(8) === size;
  if (text.startsWith("RIFF") && text.endsWith("WEBP")) return word(4) + 8 === size;
  const tail = String.fromCharCode(...(await edge(content, size - EDGE_BYTES)));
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
