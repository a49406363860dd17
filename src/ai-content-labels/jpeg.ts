import { numberAt, numberBytes, type Pieces, textAt, utf8 } from "./file-bytes.ts";
import { type AigcMetadata, xmp } from "./label-record.ts";

const XMP_HEADER = "http://ns.adobe.com/xap/1.0/\0";
const MARKER = { imageStart: 0xd8, imageEnd: 0xd9, scan: 0xda, app1: 0xe1 };

const invalid = () => new Error("图片编码无效");
const hasMarker = (bytes: Uint8Array, at: number, marker: number) =>
  bytes[at] === 0xff && bytes[at + 1] === marker;
/** TEM and the eight restart markers have no length. */
const standsAlone = (marker: number) => marker === 0x01 || (marker >= 0xd0 && marker <= 0xd7);

/** The file with the label as its first segment. */
export function jpeg(bytes: Uint8Array, meta: AigcMetadata): Pieces {
  if (!hasMarker(bytes, 0, MARKER.imageStart)) throw invalid();
  checkSegmentsUpToScan(bytes);
  if (!hasMarker(bytes, bytes.length - 2, MARKER.imageEnd)) throw invalid();
  const packet = xmp(meta);
  const length = 2 + XMP_HEADER.length + packet.length;
  if (length > 0xffff) throw new Error("AI标识过大");
  const segment = [Uint8Array.of(0xff, MARKER.app1), numberBytes(length, 2), utf8(XMP_HEADER)];
  return [bytes.subarray(0, 2), ...segment, packet, bytes.subarray(2)];
}

function checkSegmentsUpToScan(bytes: Uint8Array): void {
  for (let at = 2; bytes[at] === 0xff; ) {
    while (bytes[at] === 0xff) at++;
    const marker = bytes[at++];
    if (marker === MARKER.scan) return;
    if (marker === MARKER.imageEnd) break;
    if (standsAlone(marker)) continue;
    const length = numberAt(bytes, at, 2);
    if (length < 2 || at + length > bytes.length) break;
    if (
      marker === MARKER.app1 &&
      textAt(bytes, at + 2, at + 2 + XMP_HEADER.length) === XMP_HEADER
    ) {
      throw new Error("文件已有元数据，请保留原始标识");
    }
    at += length;
  }
  throw invalid();
}
