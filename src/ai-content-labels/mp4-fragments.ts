/** A fragmented file's movie must stay ahead of its fragments, so all that follows it moves. */
import { numberAt, numberBytes, type Pieces } from "./file-bytes.ts";
import { atoms, type Box, ofType } from "./mp4-boxes.ts";

const BASE_OFFSET_PRESENT = 0x000001;
const BASE_IS_FRAGMENT = 0x020000;
const DATA_OFFSET_PRESENT = 0x000001;
/** The boxes that lead from a movie to its chunk tables. */
const WAY_TO_TABLES = ["trak", "mdia", "minf", "stbl"];

/** A private copy of the file, and where each of its positions will be once the movie has grown. */
interface Move {
  bytes: Uint8Array;
  to(position: number): number;
}

export function fragmentedMp4(
  input: Uint8Array,
  roots: Box[],
  movie: Box,
  replacement: Uint8Array,
): Pieces {
  const fragments = ofType(roots, "moof");
  if (movie.start > fragments[0].start || ofType(roots, "sidx").length > 0) {
    throw new Error("暂不支持该分片视频索引");
  }
  const growth = replacement.length - (movie.end - movie.start);
  const bytes = new Uint8Array(input);
  const move: Move = { bytes, to: (at) => (at >= movie.end ? at + growth : at) };
  for (const fragment of fragments) moveFragment(move, fragment);
  for (const index of ofType(roots, "mfra")) {
    for (const table of ofType(atoms(bytes, index), "tfra")) moveIndex(move, table);
  }
  checkNoChunkOffsets(bytes, movie);
  return [bytes.subarray(0, movie.start), replacement, bytes.subarray(movie.end)];
}

/** Rewrites the position that a field holds, and answers the old one. */
function moveField({ bytes, to }: Move, at: number, width: number): number {
  const old = numberAt(bytes, at, width);
  if (!Number.isSafeInteger(old)) throw new Error("视频索引无效");
  const moved = to(old);
  if (moved < 0 || moved >= Math.min(2 ** 53, 256 ** width)) throw new Error("视频索引超出范围");
  bytes.set(numberBytes(moved, width), at);
  return old;
}

/** The flags of a track's header or run, whose body must hold this much. */
function flagsOf(bytes: Uint8Array, box: Box | undefined, length: number): number {
  if (!box || box.end - box.body < length) throw new Error("分片视频轨道不完整");
  return numberAt(bytes, box.body + 1, 3);
}

function moveFragment(move: Move, fragment: Box): void {
  const { bytes } = move;
  for (const [index, track] of ofType(atoms(bytes, fragment), "traf").entries()) {
    const children = atoms(bytes, track);
    const [header] = ofType(children, "tfhd");
    const flags = flagsOf(bytes, header, 8);
    let base = fragment.start;
    if (flags & BASE_OFFSET_PRESENT) {
      flagsOf(bytes, header, 16);
      base = moveField(move, header.body + 8, 8);
    } else if (index > 0 && !(flags & BASE_IS_FRAGMENT)) {
      throw new Error("暂不支持该分片视频寻址");
    }
    for (const run of ofType(children, "trun")) moveRun(move, run, base);
  }
}

/** A run counts from its track's base, and the two may lie on either side of the movie. */
function moveRun({ bytes, to }: Move, run: Box, base: number): void {
  if (!(flagsOf(bytes, run, 8) & DATA_OFFSET_PRESENT)) return;
  flagsOf(bytes, run, 12);
  const signed = numberAt(bytes, run.body + 8) | 0;
  const offset = to(base + signed) - to(base);
  if (offset !== (offset | 0)) throw new Error("视频索引超出范围");
  bytes.set(numberBytes(offset >>> 0), run.body + 8);
}

/** An entry is a time, its fragment's position, and three numbers of one to four bytes. */
function moveIndex(move: Move, { body, end }: Box): void {
  const { bytes } = move;
  const first = body + 16;
  const version = bytes[body];
  const width = version === 1 ? 8 : 4;
  const sizes = numberAt(bytes, body + 8);
  const entry = 2 * width + ((sizes >> 4) & 3) + ((sizes >> 2) & 3) + (sizes & 3) + 3;
  const last = first + numberAt(bytes, body + 12) * entry;
  if (version > 1 || last > end) throw new Error("视频索引无效");
  for (let at = first; at < last; at += entry) moveField(move, at + width, width);
}

/** Recorders leave these tables empty; positions in them would go stale. */
function checkNoChunkOffsets(bytes: Uint8Array, movie: Box): void {
  const open = [movie];
  for (const parent of open) {
    for (const box of atoms(bytes, parent)) {
      if (WAY_TO_TABLES.includes(box.type)) open.push(box);
      if (box.type !== "stco" && box.type !== "co64") continue;
      if (box.end - box.body < 8 || numberAt(bytes, box.body + 4) > 0) {
        throw new Error("暂不支持该分片视频采样表");
      }
    }
  }
}
