import {
  createAigcMetadata,
  labelEncodedMedia,
} from "../src/ai-content-labels/ai-content-labels.ts";
import { concat } from "../src/ai-content-labels/file-bytes.ts";
import { atom } from "../src/ai-content-labels/mp4-boxes.ts";
import { MIB } from "../src/lib/bytes.ts";
import type { BenchLine } from "./compare.ts";

const filled = (type: string, bytes: number) => atom(type, [new Uint8Array(bytes).fill(7)]);
const movie = atom("moov", [filled("mvhd", 100), filled("trak", 200_000)]);
const bytes = concat([filled("ftyp", 16), movie, filled("mdat", 60 * MIB)]);
const video = new Blob([bytes], { type: "video/mp4" });
const meta = createAigcMetadata();

export default [
  {
    name: "label-video",
    atMost: 3,
    ours: () => labelEncodedMedia(video, meta),
    reference: () => bytes.slice(),
  },
] satisfies BenchLine[];
