/** Runs in a worker of its own: builds the index of one mesh after the other and keeps nothing. */

import { finish } from "../../lib/steps.ts";
import {
  type GeometryIndexData,
  type GeometryIndexInput,
  geometryIndexBuild,
} from "./indexing/geometry-index-build.ts";

/** The buffers of the input and of the index move from one side to the other. */
export interface IndexRequest {
  id: number;
  input: GeometryIndexInput;
}

export type IndexReply = { protocol: "geometry-index/v1"; id: number } & (
  | { data: GeometryIndexData }
  | { error: string }
);

function reply(message: IndexReply, transfer: ArrayBuffer[] = []): void {
  self.postMessage(message, { transfer });
}

self.addEventListener("message", ({ data }: MessageEvent<IndexRequest>) => {
  const { id, input } = data;
  const protocol = "geometry-index/v1";
  try {
    const index = finish(geometryIndexBuild(input));
    const { order, bounds, links, worldVertices } = index;
    const arrays = [order, bounds, links, ...(worldVertices ? [worldVertices] : [])];
    reply(
      { protocol, id, data: index },
      arrays.map(({ buffer }) => buffer),
    );
  } catch (error) {
    reply({ protocol, id, error: error instanceof Error ? error.message : String(error) });
  }
});
