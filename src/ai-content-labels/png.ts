import { concat, numberAt, numberBytes, type Pieces, textAt, utf8 } from "./file-bytes.ts";
import { type AigcMetadata, xmp } from "./label-record.ts";

const SIGNATURE = [137, 80, 78, 71, 13, 10, 26, 10];
/** Length, type and checksum around a chunk's data. */
const FRAME_BYTES = 12;
const HEADER_DATA_BYTES = 13;
const HEADER_END = SIGNATURE.length + FRAME_BYTES + HEADER_DATA_BYTES;
const TEXT_CHUNKS = ["iTXt", "tEXt", "zTXt"];
const XMP_KEY = "XML:com.adobe.xmp";

const invalid = () => new Error("图片编码无效");

/** The file with the label in a text chunk right after its header. */
export function png(bytes: Uint8Array, meta: AigcMetadata): Pieces {
  checkChunks(bytes);
  // The zeros end the keyword, say "not compressed", and end an empty language and translation.
  const label = chunk("iTXt", [utf8(XMP_KEY), new Uint8Array(5), xmp(meta)]);
  return [bytes.subarray(0, HEADER_END), label, bytes.subarray(HEADER_END)];
}

function checkChunks(bytes: Uint8Array): void {
  if (SIGNATURE.some((byte, at) => bytes[at] !== byte)) throw invalid();
  for (let start = SIGNATURE.length; start + FRAME_BYTES <= bytes.length; ) {
    const length = numberAt(bytes, start);
    const data = start + 8;
    const type = textAt(bytes, start + 4, data);
    const end = start + FRAME_BYTES + length;
    const badHeader = start === SIGNATURE.length && (type !== "IHDR" || end !== HEADER_END);
    if (end > bytes.length || badHeader) throw invalid();
    const keyword = () => textAt(bytes, data, data + Math.min(length, XMP_KEY.length));
    if (TEXT_CHUNKS.includes(type) && keyword() === XMP_KEY) {
      throw new Error("文件已有元数据，请保留原始标识");
    }
    if (type === "IEND" && end === bytes.length) return;
    if (type === "IEND") break;
    start = end;
  }
  throw invalid();
}

function chunk(type: string, data: Pieces): Uint8Array {
  const checked = concat([utf8(type), ...data]);
  return concat([numberBytes(checked.length - 4), checked, numberBytes(crc32(checked))]);
}

function crc32(bytes: Uint8Array): number {
  let crc = ~0;
  for (const byte of bytes) {
    crc ^= byte;
    for (let bit = 0; bit < 8; bit++) crc = (crc >>> 1) ^ (crc & 1 ? 0xedb88320 : 0);
  }
  return ~crc >>> 0;
}
