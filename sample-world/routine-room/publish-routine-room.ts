/*
 * Rewrites a baked room under other furniture numbers, stores it in a new folder and returns the
 * room's result pointing there. The model is renumbered first, because its old and new digests are
 * both needed to rewrite the documents. The folder's name is derived from the collected files, so
 * results.json, which contains that name, can only be added afterwards.
 */
import { existsSync } from "node:fs";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { resultsDocument } from "../export/documents.ts";
import { revisionRoot, sha256 } from "../export/room-files.ts";
import type { MadeRoom } from "../make-room.ts";
import type { SceneWireResult } from "../world-format.ts";
import { renumber } from "./routine-room.ts";

/** Where a model file tells its own length, that of its JSON, and where the JSON begins. */
const [FILE_LENGTH_AT, JSON_LENGTH_AT, JSON_AT] = [8, 12, 20];
const DOCUMENTS = ["manifest.json", "bindings.json", "objects.json"];

function renumberedModel(glb: Buffer): Buffer {
  const end = JSON_AT + glb.readUInt32LE(JSON_LENGTH_AT);
  const json = JSON.parse(glb.toString("utf8", JSON_AT, end));
  for (const { extras } of json.nodes) renumber(extras);
  const text = Buffer.from(JSON.stringify(json));
  // The JSON is padded with spaces to a multiple of four: 1001 bytes get 3 more. Both stored
  // lengths must count the padding, and what follows the JSON is carried over unchanged.
  const padding = Buffer.alloc(-text.length & 3, " ");
  const model = Buffer.concat([glb.subarray(0, JSON_AT), text, padding, glb.subarray(end)]);
  model.writeUInt32LE(model.length, FILE_LENGTH_AT);
  model.writeUInt32LE(text.length + padding.length, JSON_LENGTH_AT);
  return model;
}

function renumberedDocument(bytes: Buffer, oldDigest: string, digest: string): Buffer {
  const document = JSON.parse(bytes.toString().replaceAll(oldDigest, digest));
  for (const row of document.objects ?? []) renumber(row);
  return Buffer.from(JSON.stringify(document));
}

/** Stores a copy of the baked bedroom with its furniture renumbered, and without its sidecars. */
export async function publishRoutineRoom(
  worldDir: string,
  { room, result }: MadeRoom,
): Promise<SceneWireResult> {
  const read = (name: string) => readFile(join(worldDir, "store", room.root, name));
  const baked = await read("scene.glb");
  const model = renumberedModel(baked);
  const digests = [sha256(baked), sha256(model)] as const;
  const files = new Map([["scene.glb", model]]);
  for (const name of room.files) {
    if (DOCUMENTS.includes(name)) files.set(name, renumberedDocument(await read(name), ...digests));
    else if (name === "lighting.json" || name.endsWith(".webp")) files.set(name, await read(name));
  }
  const root = revisionRoot("routine", files);
  files.set("results.json", Buffer.from(JSON.stringify(resultsDocument(`{{models}}${root}`))));
  const folder = join(worldDir, "store", root);
  // The folder is named after its content, and a server may be reading it.
  if (!existsSync(join(folder, "results.json"))) {
    await mkdir(folder, { recursive: true });
    // A Map keeps insertion order, so results.json is written last. Its presence tells the check
    // above that the folder is complete; a copy that broke off earlier is written again.
    for (const [name, bytes] of files) await writeFile(join(folder, name), bytes);
  }
  const { interaction_bindings: _, contact_surfaces: __, ...plain } = result;
  // Working on the serialized text replaces the old root and digest at any depth.
  return JSON.parse(
    JSON.stringify(plain)
      .replaceAll(room.root, root)
      .replaceAll(...digests),
  );
}
