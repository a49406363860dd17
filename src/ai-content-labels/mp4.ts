import { numberBytes, type Pieces, textAt, utf8 } from "./file-bytes.ts";
import { type AigcMetadata, payload } from "./label-record.ts";
import { atom, atoms, type Box, closedBox, ofType } from "./mp4-boxes.ts";
import { fragmentedMp4 } from "./mp4-fragments.ts";

/** The file with the label in its movie's user data. No media byte is changed. */
export function mp4(bytes: Uint8Array, meta: AigcMetadata): Pieces {
  const roots = atoms(bytes);
  const [movie, second] = ofType(roots, "moov");
  if (!movie || second || ofType(roots, "ftyp").length === 0) throw new Error("不支持该视频容器");
  const labelled = labelledMovie(bytes, movie, meta);
  if (ofType(roots, "moof").length > 0) return fragmentedMp4(bytes, roots, movie, labelled);

  // The old movie stays as free space and the new one comes last, so that no sample moves.
  const pieces = roots.flatMap((box) => {
    const [size, rest] = closedBox(bytes, box);
    return box === movie ? [size, utf8("free"), rest.subarray(4)] : [size, rest];
  });
  return pieces.concat(labelled);
}

function labelledMovie(bytes: Uint8Array, movie: Box, meta: AigcMetadata): Uint8Array {
  const children = atoms(bytes, movie);
  const [userData] = ofType(children, "udta");
  const entries = userData ? atoms(bytes, userData) : [];
  if (ofType(entries, "meta").some(({ body, end }) => textAt(bytes, body, end).includes("AIGC"))) {
    throw new Error("文件已有AI标识，请保留原始标识");
  }
  const copies = (boxes: Box[]) => boxes.flatMap((box) => closedBox(bytes, box));
  const withLabel = atom("udta", copies(entries).concat(labelBox(meta)));
  return atom("moov", copies(children.filter((box) => box !== userData)).concat(withLabel));
}

/** Metadata with the one key "AIGC", whose value is a text. */
function labelBox(meta: AigcMetadata): Uint8Array {
  const [zero, one] = [numberBytes(0), numberBytes(1)];
  const value = atom("data", [one, zero, utf8(payload(meta))]);
  return atom("meta", [
    zero,
    atom("hdlr", [zero, zero, utf8("mdta"), new Uint8Array(13)]),
    atom("keys", [zero, one, atom("mdta", [utf8("AIGC")])]),
    atom("ilst", [atom(one, [value])]),
  ]);
}
