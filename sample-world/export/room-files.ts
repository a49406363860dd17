/*
 * Turns a baked room into its published files, held in memory as a map from file name to bytes,
 * and derives the address they belong under. writeRoomFiles encodes the pictures, passes small
 * previews to the model writer, hashes the model and hands the digests to the JSON documents. A
 * room with a contact catalogue gets further documents and checksums in the same map. revisionRoot
 * hashes the finished map, so it has to run after these files are in; describeSidecars needs a
 * root and comes last.
 */
import { createHash } from "node:crypto";
import sharp, { type Sharp } from "sharp";
import type { Chart } from "../bake/atlas-layout.ts";
import { sideOf } from "../bake/bake-plan.ts";
import type { BakedImages } from "../bake/bake-room.ts";
import { lightOf, type Room, STATES } from "../rooms/room.ts";
import { contactDescriptors, contactDocuments, hasContactCatalogue } from "./contact-catalogue.ts";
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
  /** The sidecars' descriptors for the room's result, once the revision's address is known. */
  describeSidecars?(root: string): Record<string, unknown>;
}

/** `light` is "day", "evening" or "night". */
export const coverFile = (light: string) => `cover_${light}.webp`;

const PREVIEW_SIZE = 512;

export function sha256(data: string | Uint8Array): string {
  return createHash("sha256").update(data).digest("hex");
}

function imageOf(pixels: Uint8Array, channels: 3 | 4 = 3) {
  const side = sideOf(pixels, channels);
  return sharp(pixels, { raw: { width: side, height: side, channels } });
}

const encode = async (name: string, picture: Sharp) =>
  [name, (await picture.toBuffer()) as Uint8Array] as const;

/** All files of a room's revision except `results.json`, which needs the revision's own address. */
export async function writeRoomFiles(
  room: Room,
  charts: readonly Chart[],
  images: BakedImages,
): Promise<RoomFiles> {
  // Keeps each atlas's original position, since charts and baked images refer to atlases by it.
  // With charts on atlases 0 and 2 only, this gives entries for 0 and 2, and atlas 1 gets no file.
  const used = room.atlases.flatMap(({ id }, atlas) =>
    charts.some((chart) => chart.atlas === atlas) ? [{ id, atlas }] : [],
  );
  const pictures = STATES.flatMap((state, at) => [
    ...used.map(({ id, atlas }) => {
      const picture = imageOf(images.atlases[at]![atlas]!);
      return encode(atlasFile(state, id), picture.webp({ quality: 92, smartSubsample: true }));
    }),
    encode(coverFile(lightOf(state)), imageOf(images.covers[at]!, 4).webp({ quality: 84 })),
  ]);
  // Previews come from the first state's images and are never enlarged: a side of 2048 shrinks to
  // 512, one of 256 stays. They follow the order of `used`, without gaps for skipped atlases.
  const previews = used.map(({ atlas }) => {
    const day = images.atlases[0]![atlas]!;
    const picture = imageOf(day).resize(Math.min(sideOf(day), PREVIEW_SIZE));
    return picture.jpeg({ quality: 80 }).toBuffer();
  });
  const files = new Map<string, Uint8Array>(await Promise.all(pictures));
  const glb = writeGlb(room, charts, await Promise.all(previews));
  // The room's key goes into the second digest, so two rooms with identical models still differ
  // there.
  const digests = { model: sha256(glb), source: sha256(`${room.key} ${sha256(glb)}`) };
  const addJson = (name: string, value: unknown) => files.set(name, jsonBytes(value));
  files.set("scene.glb", glb);
  addJson("manifest.json", manifestDocument(room, charts, digests));
  addJson("bindings.json", bindingsDocument(room, charts, digests));
  addJson("lighting.json", lightingDocument(room));
  const objects = objectsDocument(room, charts, digests);
  addJson("objects.json", objects);
  if (!hasContactCatalogue(room)) return { digests, files };
  return { digests, files, describeSidecars: addContactFiles(files, room, objects, digests) };
}

const jsonBytes = (value: unknown) => new TextEncoder().encode(JSON.stringify(value));

/** Adds the contact catalogue and its checksums, and answers what describes them. */
export function addContactFiles(
  files: Map<string, Uint8Array>,
  room: Room,
  objects: ReturnType<typeof objectsDocument>,
  digests: Digests,
) {
  const documents = contactDocuments(room, objects);
  const checksums: Record<string, string> = { "scene.glb": digests.model };
  for (const [name, document] of Object.entries(documents)) {
    const bytes = jsonBytes(document);
    files.set(name, bytes);
    checksums[name] = sha256(bytes);
  }
  // Covers the model and the contact documents, but neither the pictures nor itself.
  files.set("checksums.json", jsonBytes(checksums));
  return (root: string) => contactDescriptors(documents, checksums, digests, root);
}

/** Bakes that the page knows by their task, whatever room id they are published under. */
const REVIEWED_TASKS = new Map([
  ["studio", "1087c839ba4149aa9089f1c800613e35"],
  ["records", "ca23026a4b4740b1a763a70983194d00"],
  ["cafe", "926edecbeff34f0daf3cece8d8889f5b"],
  ["study", "a04e8518c8144e658e2b520c8e7545eb"],
]);

/** New content, new address: revisions are cached for good. */
export function revisionRoot(key: string, files: ReadonlyMap<string, Uint8Array>): string {
  // The fallback is cut to 32 hex digits, the length of the listed tasks, and stays the same for a
  // key whatever the files hold.
  const task = REVIEWED_TASKS.get(key) ?? sha256(`sample room ${key}`).slice(0, 32);
  // Sorted, so that the address depends on names and contents and not on the order in which files
  // were added.
  const names = [...files.keys()].sort();
  const revision = sha256(names.map((name) => `${name} ${sha256(files.get(name)!)}`).join("\n"));
  return `/room-bake-compute/${task}/${revision.slice(0, 24)}/`;
}
