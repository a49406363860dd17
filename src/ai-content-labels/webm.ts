import { lengthOf, numberAt, numberBytes, type Pieces, textAt, utf8 } from "./file-bytes.ts";
import { type AigcMetadata, payload } from "./label-record.ts";
import { type Element, ebml, elements } from "./webm-elements.ts";

const ID = {
  header: 0x1a45dfa3,
  segment: 0x18538067,
  cluster: 0x1f43b675,
  tags: 0x1254c367,
  tag: 0x7373,
  simpleTag: 0x67c8,
  tagName: 0x45a3,
  tagString: 0x4487,
  checksum: 0xbf,
};
/** SeekPosition and CueClusterPosition: they count from the start of the segment's body. */
const POSITIONS = [0x53ac, 0xf1];
/** SeekHead, Seek, Cues, CuePoint and CueTrackPositions: what positions stand in. */
const INDEXES = [0x114d9b74, 0x4dbb, 0x1c53bb6b, 0xbb, 0xb7];
/** A sound index is three deep; a file must not be able to exhaust the stack. */
const MAX_INDEX_DEPTH = 8;
/** Every position takes this much, so that no element's length depends on where things end up. */
const POSITION_BYTES = 8;

const unsupported = () => new Error("不支持该视频容器");
const unsafeIndex = () => new Error("视频索引无法安全更新");

/** A child of the labelled segment, and the old children that it stands for. */
interface Child {
  from: Element[];
  encode(moved: (position: number) => number): Pieces;
}

/** The file with the label among its tags, and its indexes pointing where they did. */
export function webm(bytes: Uint8Array, meta: AigcMetadata): Pieces {
  const roots = elements(bytes);
  const segment = roots.find(({ id }) => id === ID.segment);
  if (segment?.end !== bytes.length || roots[0].id !== ID.header) throw unsupported();
  const children = labelledChildren(bytes, segment, meta);

  const positions = new Map<number, number>();
  let position = 0;
  for (const { from, encode } of children) {
    for (const { start } of from) positions.set(start - segment.body, position);
    position += lengthOf(encode(() => 0));
  }
  const moved = (old: number) => {
    if (!positions.has(old)) throw unsafeIndex();
    return positions.get(old)!;
  };
  const body = children.flatMap(({ encode }) => encode(moved));
  if (segment.open) return [bytes.subarray(0, segment.body)].concat(body);
  return [bytes.subarray(0, segment.start)].concat(ebml(ID.segment, body));
}

/** A parent that changes loses its checksum. */
const childrenOf = (bytes: Uint8Array, parent: Element) =>
  elements(bytes, parent).filter(({ id }) => id !== ID.checksum);

/** All tags become one element: where the first stood, else ahead of the frames. */
function labelledChildren(bytes: Uint8Array, segment: Element, meta: AigcMetadata): Child[] {
  const old = childrenOf(bytes, segment);
  const oldTags = old.filter(({ id }) => id === ID.tags);
  const tags = combinedTags(bytes, oldTags, meta);
  const place = old.findIndex(({ id }) => id === (oldTags.length > 0 ? ID.tags : ID.cluster));
  if (place < 0 && old.at(-1)?.open) throw unsupported();
  const children = old
    .filter(({ id }) => id !== ID.tags)
    .map((one): Child => ({ from: [one], encode: (moved) => rewritten(bytes, one, moved) }));
  children.splice(place < 0 ? old.length : place, 0, { from: oldTags, encode: () => tags });
  return children;
}

function combinedTags(bytes: Uint8Array, oldTags: Element[], meta: AigcMetadata): Pieces {
  if (oldTags.some(({ body, end }) => textAt(bytes, body, end).includes("AIGC"))) {
    throw new Error("文件已有AI标识，请保留原始标识");
  }
  const kept = oldTags.flatMap((tags) => childrenOf(bytes, tags));
  // It would swallow the label that follows it.
  if (kept.some(({ open }) => open)) throw unsupported();
  const name = ebml(ID.tagName, [utf8("AIGC")]);
  const value = ebml(ID.tagString, [utf8(payload(meta))]);
  const label = ebml(ID.tag, ebml(ID.simpleTag, [...name, ...value]));
  return ebml(ID.tags, kept.map(({ start, end }) => bytes.subarray(start, end)).concat(label));
}

function rewritten(
  bytes: Uint8Array,
  element: Element,
  moved: (position: number) => number,
  depth = 0,
): Pieces {
  const { id, start, body, end } = element;
  if (POSITIONS.includes(id)) {
    const position = numberAt(bytes, body, end - body);
    if (!Number.isSafeInteger(position)) throw new Error("视频索引无效");
    return ebml(id, [numberBytes(moved(position), POSITION_BYTES)]);
  }
  if (!INDEXES.includes(id)) return [bytes.subarray(start, end)];
  if (depth > MAX_INDEX_DEPTH) throw unsafeIndex();
  const children = childrenOf(bytes, element);
  return ebml(
    id,
    children.flatMap((child) => rewritten(bytes, child, moved, depth + 1)),
  );
}
