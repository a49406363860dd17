import { lengthOf, numberAt, numberBytes, type Pieces } from "./file-bytes.ts";

/** Offsets into the file. */
export interface Element {
  /** With its marker bit, as the format's tables write it. */
  id: number;
  start: number;
  body: number;
  end: number;
  /** Its size is unknown: it runs to the end of its parent. */
  open: boolean;
}

const incomplete = () => new Error("视频容器不完整");

/** An integer whose first byte's leading zeros tell its length. */
function vint(bytes: Uint8Array, at: number, keepMarker = false) {
  const first = bytes[at];
  const length = Math.clz32(first) - 23;
  if (!first || at + length > bytes.length) throw incomplete();
  const valueBits = 0xff >> length;
  const rest = bytes.subarray(at + 1, at + length);
  const unknown =
    !keepMarker && (first & valueBits) === valueBits && rest.every((byte) => byte === 0xff);
  const top = keepMarker ? first : first & valueBits;
  const value = top * 256 ** rest.length + numberAt(rest, 0, rest.length);
  if (!unknown && !Number.isSafeInteger(value)) throw incomplete();
  return { length, value, unknown };
}

/** The elements of the file, or those in one of its elements. */
export function elements(bytes: Uint8Array, parent = { body: 0, end: bytes.length }): Element[] {
  const list: Element[] = [];
  for (let start = parent.body; start < parent.end; ) {
    const id = vint(bytes, start, true);
    const size = vint(bytes, start + id.length);
    const body = start + id.length + size.length;
    const end = size.unknown ? parent.end : body + size.value;
    if (body > end || end > parent.end) throw incomplete();
    list.push({ id: id.value, start, body, end, open: size.unknown });
    start = end;
  }
  return list;
}

/** The element with the shortest size field that doesn't read as "unknown". */
export function ebml(id: number, body: Pieces): Pieces {
  const length = lengthOf(body);
  let width = 1;
  while (length >= 128 ** width - 1) width++;
  const size = numberBytes(length, width);
  size[0] |= 0x100 >> width;
  return [numberBytes(id, Math.ceil((32 - Math.clz32(id)) / 8)), size].concat(body);
}
