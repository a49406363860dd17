import {
  concat,
  lengthOf,
  numberAt,
  numberBytes,
  type Pieces,
  textAt,
  utf8,
} from "./file-bytes.ts";

/** Offsets into the file. */
export interface Box {
  type: string;
  start: number;
  body: number;
  end: number;
}

/** The boxes of the file, or those in one of its boxes. */
export function atoms(bytes: Uint8Array, parent = { body: 0, end: bytes.length }): Box[] {
  const boxes: Box[] = [];
  for (let start = parent.body; start < parent.end; ) {
    const short = numberAt(bytes, start);
    const body = start + (short === 1 ? 16 : 8);
    const size = short === 1 ? numberAt(bytes, start + 8, 8) : short || parent.end - start;
    const end = start + size;
    if (end < body || end > parent.end) throw new Error("视频容器不完整");
    boxes.push({ type: textAt(bytes, start + 4, start + 8), start, body, end });
    start = end;
  }
  return boxes;
}

export const ofType = (boxes: Box[], type: string) => boxes.filter((box) => box.type === type);

export function atom(type: string | Uint8Array, body: Pieces): Uint8Array {
  const name = typeof type === "string" ? utf8(type) : type;
  return concat([numberBytes(8 + lengthOf(body)), name].concat(body));
}

/**
 * The box as it stands, but for a size of 0. That means "to the end", and would swallow whatever
 * is put behind the box.
 */
export function closedBox(bytes: Uint8Array, { start, end }: Box): Pieces {
  const size = numberAt(bytes, start) || end - start;
  return [numberBytes(size), bytes.subarray(start + 4, end)];
}
