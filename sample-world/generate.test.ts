/*
 * Checks a small generated world on disk, from its raw bytes up to the code of the page that reads
 * it. One world is made before the tests and shared by them through outDir and world; the tests
 * find its files by the addresses in the index. Two tests also write to that folder: one repeats
 * the run to see that nothing is made again, and one adds a renumbered room. The folder is removed
 * at the end.
 */
import { createHash } from "node:crypto";
import { mkdtemp, readdir, readFile, rm, stat } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";
import { elementDefinitions } from "../src/mobile-opening/feed/room-elements.ts";
import { publishedPointFallback } from "../src/mobile-opening/legacy-human/placement/legacy-published-point-fallback.ts";
import { prepareTolvaneHumanPublishedStartup } from "../src/mobile-opening/published-floor/tolvane-runtime-published-room.ts";
import { collectFurniture } from "../src/mobile-opening/room-model/room-furniture.ts";
import { readRoomSemantics } from "../src/mobile-opening/room-model/room-semantics.ts";
import { PLANNED_ROW } from "./action-plan/publish-action-plan.ts";
import { buildRows } from "./catalogue/rows.ts";
import { generateWorld } from "./generate.ts";
import type { MadeRoom } from "./make-room.ts";
import { publishRoutineRoom } from "./routine-room/publish-routine-room.ts";
import { ROUTINE_ROOM_ID } from "./routine-room/routine-room.ts";
import { openStoredRoom } from "./stored-room.ts";
import type { WorldIndex } from "./world-format.ts";

/**
 * A scale below 1 also means 66 rows by default and no colour varieties, so each row shows the
 * studio as built.
 */
const SMALL = { only: ["studio"], scale: 0.125, quality: 0.01 } as const;

let outDir: string;
let world: WorldIndex;

beforeAll(async () => {
  outDir = await mkdtemp(join(tmpdir(), "world-"));
  world = await generateWorld({ outDir, ...SMALL, workers: 3 });
});

afterAll(() => rm(outDir, { recursive: true, force: true }));

/**
 * Addresses in the index begin with a placeholder for the server that holds the models; on disk
 * the store folder takes its place. An address without the placeholder, such as a room's root,
 * passes unchanged.
 */
const inStore = (address: string) => join(outDir, "store", address.replace("{{models}}", ""));
const readJson = async (address: string) => JSON.parse(await readFile(inStore(address), "utf8"));
const sha256 = (bytes: Uint8Array) => createHash("sha256").update(bytes).digest("hex");

/** The JSON chunk of a GLB file. */
function readModel(bytes: Buffer) {
  // A GLB starts with a header of 12 bytes, then the length of the JSON chunk at 12 and its type
  // at 16, so the text itself begins at byte 20.
  return JSON.parse(bytes.toString("utf8", 20, 20 + bytes.readUInt32LE(12)));
}

it("gives the same bytes again, with any number of workers, and works only once", async () => {
  // The second world needs a folder of its own, since in outDir the rooms would be found and kept
  // instead of baked with one worker.
  const other = await mkdtemp(join(tmpdir(), "world-"));
  try {
    await generateWorld({ outDir: other, ...SMALL, workers: 1 });
    const files = await readdir(outDir, { recursive: true, withFileTypes: true });
    const names = files.filter((f) => f.isFile()).map((f) => join(f.parentPath, f.name));
    // Without this an empty folder would pass, as the loop below would compare nothing.
    expect(names.length).toBeGreaterThan(20);
    for (const name of names) {
      // Both folders have the same layout, so changing the front of the path leads to the twin; a
      // file that the second run did not write fails here on reading.
      const again = await readFile(name.replace(outDir, other));
      expect(sha256(again), name).toBe(sha256(await readFile(name)));
    }
  } finally {
    await rm(other, { recursive: true, force: true });
  }
  // A repeated run in the same folder has to leave the model alone. Equal bytes would not show
  // that, so the time of the last write is compared.
  const model = inStore(world.results[world.rows[0]!.publication_id]!.model_url);
  const { mtimeMs } = await stat(model);
  await generateWorld({ outDir, ...SMALL });
  expect((await stat(model)).mtimeMs).toBe(mtimeMs);
});

it("writes documents that agree with the model and with each other", async () => {
  const [room] = world.rooms;
  const result = world.results[world.rows[0]!.publication_id]!;
  const bytes = await readFile(inStore(result.model_url));
  const model = readModel(bytes);
  const nodes: { name: string; mesh?: number; extras: Record<string, unknown> }[] = model.nodes;
  const manifest = await readJson(result.manifest_url);
  const bindings = await readJson(result.bindings_url);
  const objects = await readJson(result.objects_url);
  // The room's root is relative to the store and ends in a slash, so the file name is simply
  // appended.
  const index = await readJson(`${room!.root}results.json`);

  expect(index.routes.shared).toMatchObject({
    model_url: result.model_url,
    manifest_url: result.manifest_url,
    bindings_url: result.bindings_url,
  });
  // The digest of the model stands in four places: the result, the bindings, the objects and the
  // manifest. Each must equal the hash of the bytes on disk, not just the others.
  const digests = [result, bindings].map(({ model_sha256 }) => model_sha256);
  expect([...digests, objects.modelSha256, manifest.compactGeometry.sha256]).toEqual(
    Array(4).fill(sha256(bytes)),
  );
  expect([objects.sourceDigest, manifest.interaction.sourceDigest, bindings.source_digest]).toEqual(
    Array(3).fill(result.source_digest),
  );
  // The order counts too: the materials of the model follow the manifest's list of atlases one by
  // one.
  const atlases = model.materials.map(({ name }: { name: string }) => name);
  expect(atlases).toEqual(manifest.atlases.map((id: string) => `${id}_baked_unlit`));
  const textures = bindings.atlases.flatMap(({ textures }: { textures: unknown[] }) => textures);
  // One picture for each pair of atlas and state: 3 atlases in 2 states would make 6.
  expect(textures).toHaveLength(manifest.atlases.length * manifest.states.length);
  expect(room!.files).toEqual(
    expect.arrayContaining(textures.map(({ url }: { url: string }) => url)),
  );

  // Nodes without a mesh are left out, so that the names looked up below lead to something drawn.
  const meshes = new Map(nodes.filter(({ mesh }) => mesh !== undefined).map((n) => [n.name, n]));
  expect([...meshes.keys()]).toEqual(
    expect.arrayContaining(Object.keys(manifest.cutaway.nodeEdges)),
  );
  for (const object of objects.objects) {
    const node = meshes.get(object.parts[0])!;
    expect(node.extras).toMatchObject({
      source_instance: object.sourceInstance,
      instanceId: object.instanceId,
    });
    const { attributes } = model.meshes[node.mesh!].primitives[0];
    // The bounds must be the very numbers of the position accessor, without rounding, since
    // toEqual allows no tolerance.
    const { min, max } = model.accessors[attributes.POSITION];
    expect(object.bounds).toEqual({ min, max });
  }
});

it("keeps the pieces that added props are measured for", async () => {
  const result = world.results[world.rows[0]!.publication_id]!;
  const model = readModel(await readFile(inStore(result.model_url)));
  const counts = (name: string) => {
    const { primitives } = model.meshes.find((mesh: { name: string }) => mesh.name === name);
    const [{ attributes, indices }] = primitives;
    return [model.accessors[attributes.POSITION].count, model.accessors[indices].count];
  };
  // Vertices first, then indices: 1242 indices are 414 triangles, and 36 are 12. A change to the
  // shape or the numbering of these pieces shows up here.
  expect(counts("Instance_-1118_atlas_06")).toEqual([665, 1242]);
  expect(counts("Instance_-1108_atlas_03")).toEqual([24, 36]);
});

it("fills a catalogue of any length with rooms of their own", async () => {
  const made: MadeRoom = JSON.parse(await readFile(join(outDir, "studio.json"), "utf8"));
  // One baked room under three keys stands in for three rooms, which saves two bakes.
  const rooms = ["living", "bedroom", "studio"].map((key) => ({
    ...made,
    room: { ...made.room, key },
  }));
  // With 300 rows for three rooms many rows share a room, yet ids and titles may not repeat. A set
  // drops duplicates, so its size falls below 300 as soon as one does.
  const rows = buildRows(rooms, 300).map(({ row }) => row);
  for (const field of ["publication_id", "public_share_id", "title"] as const) {
    expect(new Set(rows.map((row) => row[field])).size, field).toBe(300);
  }
  const known = new Set(elementDefinitions.map(({ id }) => id));
  for (const row of rows) {
    // The form of a version 7 UUID: a 7 opens the third group, and one of 8, 9, a or b the fourth.
    expect(row.publication_id).toMatch(
      /^[0-9a-f]{8}-[0-9a-f]{4}-7[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/,
    );
    expect(row.elements.every(({ id }) => known.has(id))).toBe(true);
  }
  // The cover address has a second placeholder, for the light. A missing picture makes stat reject
  // and the test fail.
  for (const light of ["day", "evening", "night"])
    await stat(inStore(rows[0]!.cover_url!.replace("{{light}}", light)));
});

it("gives one row an action plan, out of which the page takes its targets", async () => {
  const { publication_id, public_share_id } = world.rows[PLANNED_ROW]!;
  const result = world.results[publication_id]!;
  // Opens the room from the store the way a visitor's page gets it, so that the plan is tested
  // through its reader and not by its file.
  const { context, reader } = await openStoredRoom(outDir, result, public_share_id);
  const startup = await prepareTolvaneHumanPublishedStartup(context, { reader });
  const targets = publishedPointFallback(startup.status === "ready" ? startup.room : null)!;
  expect(await targets.prepareTarget("relax", "1")).toMatchObject({ exitKind: "local-walking" });
  expect(await targets.prepareTarget("plant", "11")).toMatchObject({ exitKind: "local-walking" });
  // Both targets came from the stored plan: two were precomputed and no seat had to be searched
  // for.
  expect(targets.diagnostics).toMatchObject({ precomputedTargets: 2, seatQueries: 0 });
});

it("stores a renumbered copy of a room whose documents agree with its model", async () => {
  const made: MadeRoom = JSON.parse(await readFile(join(outDir, "studio.json"), "utf8"));
  // The shared world has no bedroom, so generateWorld made no such copy; the studio serves here
  // instead.
  const result = await publishRoutineRoom(outDir, made);
  const { context, identity, reader } = await openStoredRoom(outDir, result, ROUTINE_ROOM_ID);
  expect(identity.modelSha256).toBe(result.model_sha256);
  expect(context.bindings).toMatchObject({ model_sha256: result.model_sha256 });
  const furniture = collectFurniture(
    context.root!,
    await readRoomSemantics(context, null, { reader }),
  );
  const categoryOf = (key: string) => furniture.find((item) => item.key === key)?.category;
  // The keys are those of the renumbered copy; 0 has to be a sofa and 5 a chair.
  expect([categoryOf("0"), categoryOf("5")]).toEqual(["沙发", "椅子"]);
});
