/*
 * Stores a heavier variant of a room next to the original. The model is made first, because its
 * digest has to enter the documents; then the pictures are gathered, and the folder's name is
 * derived from all these files. Everything is held in one map until then, and its order is also
 * the order of writing.
 */
import { existsSync } from "node:fs";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import sharp from "sharp";
import { atlasFile, resultsDocument } from "../export/documents.ts";
import { revisionRoot, sha256 } from "../export/room-files.ts";
import type { SceneWireResult, WorldRoom } from "../world-format.ts";
import { makeHeavyModel } from "./heavy-model.ts";

export interface HeavyRoomOptions {
  /** At least so many. */
  triangles?: number;
  /** At least as many as the room has anyway. */
  atlases?: number;
  /** Side of an atlas in pixels; as baked without it. */
  atlasSize?: number;
}

/** Stores a heavy copy of a baked room, without the sidecars that were made for its model. */
export async function publishHeavyRoom(
  worldDir: string,
  room: WorldRoom,
  result: SceneWireResult,
  { triangles = 800_000, atlases = 0, atlasSize }: HeavyRoomOptions = {},
): Promise<SceneWireResult> {
  const read = (name: string) => readFile(join(worldDir, "store", room.root, name));
  const { glb, addedAtlases } = makeHeavyModel(await read("scene.glb"), triangles, atlases);
  const digest = sha256(glb);
  const files = new Map<string, Uint8Array>([["scene.glb", glb]]);
  // The old digest is replaced in the text before parsing, wherever it occurs, so that the
  // documents name the new model.
  const readDocument = async (name: string) =>
    JSON.parse((await read(name)).toString().replaceAll(result.model_sha256, digest));
  const manifest = await readDocument("manifest.json");
  const bindings = await readDocument("bindings.json");
  manifest.atlases.push(...addedAtlases.keys());
  for (const id of addedAtlases.keys())
    bindings.atlases.push({
      id,
      textures: result.states.map((state) => ({ state, url: atlasFile(state, id) })),
    });
  const documents = { manifest, bindings, objects: await readDocument("objects.json") };
  for (const [name, document] of Object.entries(documents))
    files.set(`${name}.json`, Buffer.from(JSON.stringify(document)));
  files.set("lighting.json", await read("lighting.json"));
  // Added ids were pushed to the end of manifest.atlases, so the picture of their source is
  // already in the map, resized if need be, when they ask for it.
  for (const state of result.states)
    for (const id of manifest.atlases) {
      const source = addedAtlases.get(id);
      if (source) files.set(atlasFile(state, id), files.get(atlasFile(state, source))!);
      else
        files.set(
          atlasFile(state, id),
          await enlarged(await read(atlasFile(state, id)), atlasSize),
        );
    }
  const root = revisionRoot("heavy", files);
  const address = `{{models}}${root}`;
  // Can only join now, since it contains the address that follows from the other files.
  files.set("results.json", Buffer.from(JSON.stringify(resultsDocument(address))));
  const folder = join(worldDir, "store", root);
  // This file was added last and is written last, so it marks a complete folder; a copy that broke
  // off is written again.
  if (!existsSync(join(folder, "results.json"))) {
    await mkdir(folder, { recursive: true });
    for (const [name, bytes] of files) await writeFile(join(folder, name), bytes);
  }
  return {
    model_url: `${address}scene.glb`,
    manifest_url: `${address}manifest.json`,
    bindings_url: `${address}bindings.json`,
    objects_url: `${address}objects.json`,
    states: result.states,
    model_sha256: digest,
    source_digest: result.source_digest,
  };
}

/**
 * With only a width given, sharp keeps the proportions. Without a size the bytes pass through and
 * are not compressed a second time.
 */
const enlarged = (picture: Buffer, size?: number) =>
  size ? sharp(picture).resize(size).webp({ quality: 92 }).toBuffer() : picture;
