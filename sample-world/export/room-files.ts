import { createHash } from "node:crypto";
import sharp from "sharp";
import type { Chart } from "../bake/atlas-layout.ts";
import { sideOf } from "../bake/bake-plan.ts";
import type { BakedImages } from "../bake/bake-room.ts";
import { type Room, STATES } from "../rooms/room.ts";
import {
  atlasFile,
  bindingsDocument,
  type Digests,
  lightingDocument,
  manifestDocument,
  objectsDocument,
} from "./documents.ts";
import { writeGlb } from "./glb.ts";

export interface RoomFiles {
  digests: Digests;
  files: Map<string, Uint8Array>;
}

export function coverFile(view: number, state: string): string {
  return `cover_${state.split("_")[0]}_${view + 1}.webp`;
}

const PREVIEW_SIZE = 512;

export function sha256(data: string | Uint8Array): string {
  return createHash("sha256").update(data).digest("hex");
}

function rgbImage(pixels: Uint8Array, size: number) {
  return sharp(pixels, { raw: { width: size, height: size, channels: 3 } });
}

/** All files of a room's revision except `results.json`, which needs the revision's own address. */
export async function writeRoomFiles(
  room: Room,
  charts: readonly Chart[],
  images: BakedImages,
): Promise<RoomFiles> {
  const files = new Map<string, Uint8Array>();
  const sizeOf = (atlas: number) => charts.find((chart) => chart.atlas === atlas)?.atlasSize;
  const previews: Uint8Array[] = [];
  for (const [atlas, { id }] of room.atlases.entries()) {
    const size = sizeOf(atlas);
    if (!size) continue;
    for (const [state, name] of STATES.entries()) {
      const picture = rgbImage(images.atlases[state]![atlas]!, size);
      files.set(
        atlasFile(name, id),
        await picture.webp({ quality: 92, smartSubsample: true }).toBuffer(),
      );
    }
    const preview = rgbImage(images.atlases[0]![atlas]!, size).resize(Math.min(size, PREVIEW_SIZE));
    previews.push(await preview.jpeg({ quality: 80 }).toBuffer());
  }
  for (const [view, states] of images.covers.entries()) {
    for (const [state, name] of STATES.entries()) {
      const picture = rgbImage(states[state]!, sideOf(states[state]!));
      files.set(coverFile(view, name), await picture.webp({ quality: 84 }).toBuffer());
    }
  }
  const glb = writeGlb(room, charts, previews);
  const digests = { model: sha256(glb), source: sha256(`${room.key} ${sha256(glb)}`) };
  const addJson = (name: string, value: unknown) =>
    files.set(name, new TextEncoder().encode(JSON.stringify(value)));
  files.set("scene.glb", glb);
  addJson("manifest.json", manifestDocument(room, charts, digests));
  addJson("bindings.json", bindingsDocument(room, charts, digests));
  addJson("lighting.json", lightingDocument(room));
  addJson("objects.json", objectsDocument(room, charts, digests));
  return { digests, files };
}

/** New content, new address: revisions are cached for good. */
export function revisionRoot(key: string, files: ReadonlyMap<string, Uint8Array>): string {
  const task = sha256(`sample room ${key}`).slice(0, 32);
  const names = [...files.keys()].sort();
  const revision = sha256(names.map((name) => `${name} ${sha256(files.get(name)!)}`).join("\n"));
  return `/room-bake-compute/${task}/${revision.slice(0, 24)}/`;
}
