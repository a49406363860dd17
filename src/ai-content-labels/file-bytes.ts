/** Bytes as the four formats hold them: numbers are big-endian, texts UTF-8. */
import { joinChunks } from "../lib/bytes.ts";

/**
 * A file as the pieces that it is put together from. Most are windows into the input, so that a
 * large video needn't be copied.
 */
export type Pieces = Uint8Array[];

export const lengthOf = (pieces: Pieces) => pieces.reduce((sum, { length }) => sum + length, 0);

/** Always a new array, which may be written to. */
export const concat = (pieces: Pieces) => joinChunks(pieces, lengthOf(pieces));

export const utf8 = (text: string) => new TextEncoder().encode(text);

const lenient = new TextDecoder("utf-8", { ignoreBOM: true });

/** What is no text becomes U+FFFD, and so equals nothing that is looked for. */
export const textAt = (bytes: Uint8Array, start: number, end: number) =>
  lenient.decode(bytes.subarray(start, end));

/** Inexact from 2^53 on, which `Number.isSafeInteger` tells. */
export function numberAt(bytes: Uint8Array, start: number, width = 4): number {
  return bytes.subarray(start, start + width).reduce((value, byte) => value * 256 + byte, 0);
}

export function numberBytes(value: number, width = 4): Uint8Array {
  return Uint8Array.from({ length: width }, (_, at) => (value / 256 ** (width - 1 - at)) % 256);
}
