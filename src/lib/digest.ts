/** SHA-256 as 64 lower-case hexadecimal digits. Fails where the page has no secure context. */
export async function sha256Hex(
  bytes: ArrayBuffer | Uint8Array<ArrayBuffer>,
  subtle: SubtleCrypto = crypto.subtle,
): Promise<string> {
  return bytesToHex(new Uint8Array(await subtle.digest("SHA-256", bytes)));
}

export const bytesToHex = (bytes: Iterable<number>): string =>
  Array.from(bytes, (byte) => byte.toString(16).padStart(2, "0")).join("");

/** Whether `value` is written as `sha256Hex` writes a digest. */
export const isSha256 = (value: unknown): value is string =>
  typeof value === "string" && /^[0-9a-f]{64}$/.test(value);
