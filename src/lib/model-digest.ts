import { sha256Hex } from "./digest.ts";

/** SHA-256 of model, sidecar or document bytes as 64 lower-case hexadecimal digits. */
export async function modelDigest(bytes: unknown): Promise<string> {
  if (bytes instanceof ArrayBuffer) return sha256Hex(bytes);
  if (!ArrayBuffer.isView(bytes)) throw new Error("缺少原始模型字节");
  const { buffer, byteOffset, byteLength } = bytes as ArrayBufferView<ArrayBuffer>;
  return sha256Hex(new Uint8Array(buffer, byteOffset, byteLength));
}
