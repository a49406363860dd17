import type { BufferAttribute, InterleavedBufferAttribute } from "three";

/** The version of what an attribute reads; interleaved attributes share one. */
export const attributeVersion = (
  attribute?: BufferAttribute | InterleavedBufferAttribute | null,
): number | undefined =>
  attribute && "data" in attribute ? attribute.data.version : attribute?.version;
