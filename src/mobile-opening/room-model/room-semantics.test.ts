import { Vector3 } from "three";
import { describe, expect, it } from "vitest";
import { addContactFiles, sha256 } from "../../../sample-world/export/room-files.ts";
import { buildRoom } from "../../../sample-world/rooms/index.ts";
import { openSampleRoom } from "../../../sample-world/testing/sample-room.ts";
import { deploymentOrigins } from "../../distribution/deployment-origins.ts";
import {
  bindLoadedRoomIdentity,
  captureLoadedRoomIdentity,
  forgetLoadedRoomIdentity,
} from "../room-files/loaded-room-identity.ts";
import type { ReadResource } from "../room-files/sidecar-reads.ts";
import { preparePresenceRoom } from "./presence-room.ts";
import { collectFurniture } from "./room-furniture.ts";
import { readRoomSemantics } from "./room-semantics.ts";

// biome-ignore lint/suspicious/noExplicitAny: documents that a test spoils member by member.
type Json = any;

const REVISION = `${deploymentOrigins.cnModelStore}/room-bake-compute/${"a".repeat(32)}/${"b".repeat(24)}/`;
const MODEL = new TextEncoder().encode("the bedroom's model");
const digests = { model: sha256(MODEL), source: sha256("its layout") };
const OTHER = sha256("something else");
const pins = { modelSha256: digests.model, sourceDigest: digests.source };
const bedroom = buildRoom("bedroom", 1);
const { root, document } = openSampleRoom("bedroom");
const text = (bytes?: Uint8Array) => new TextDecoder().decode(bytes);

/** The bedroom's records and sidecars as the sample world writes them. */
function publish() {
  const files = new Map<string, Uint8Array>();
  const objects = document.objects.map((object) => ({ ...object, parts: [object.name] }));
  const describe = addContactFiles(
    files,
    bedroom,
    { ...document, ...pins, objects } as Json,
    digests,
  );
  const shared = { model_sha256: digests.model, source_digest: digests.source };
  const result: Json = {
    model_url: `${REVISION}scene.glb`,
    manifest_url: `${REVISION}manifest.json`,
    bindings_url: `${REVISION}bindings.json`,
    objects_url: `${REVISION}objects.json`,
    ...shared,
    ...describe(REVISION),
  };
  const metadata: Json = {
    compactGeometry: { sha256: digests.model },
    interaction: { objects: "objects.json", ...pins },
  };
  const context = {
    root,
    result,
    metadata,
    bindings: { ...shared } as Json,
    roomId: "room",
    loadGeneration: 1,
  };

  /** Changes a file, and every digest of it. */
  function edit(name: string, change: (document: Json) => unknown): void {
    const value = JSON.parse(text(files.get(name)));
    change(value);
    const bytes = new TextEncoder().encode(JSON.stringify(value));
    files.set(name, bytes);
    if (name === "contact_surfaces.json") result.contact_surfaces.sha256 = sha256(bytes);
    if (name !== "checksums.json") edit("checksums.json", (sums) => (sums[name] = sha256(bytes)));
  }

  /** Answers a reader of the files. */
  async function load(onRead?: (name: string) => void): Promise<ReadResource> {
    const owner = { generation: 1, roomId: "room", result };
    bindLoadedRoomIdentity(root, await captureLoadedRoomIdentity(MODEL, owner), owner);
    return async (url, { type }) => {
      const name = url.slice(REVISION.length);
      onRead?.(name);
      const bytes = files.get(name);
      if (!bytes) throw new Error("not found");
      return type === "arrayBuffer" ? bytes.slice().buffer : JSON.parse(text(bytes));
    };
  }

  const read = async (onRead?: (name: string) => void, signal?: AbortSignal) =>
    readRoomSemantics(context, signal, { reader: await load(onRead) });

  /** Changes the first object's contact block in both documents. */
  function editBlock(change: (block: Json) => unknown): void {
    for (const name of ["objects.json", "contact_surfaces.json"]) {
      edit(name, ({ objects }) => change(objects[0].contactSurfaces));
    }
  }

  return { ...context, files, edit, editBlock, load, read };
}

type Published = ReturnType<typeof publish>;

describe("a room with a contact catalogue", () => {
  it("is pinned to the loaded bytes, and its bed and chair carry their hints as plain data", async () => {
    const semantics = await publish().read();
    expect(semantics.contactIdentity).toMatchObject({
      status: "loaded-bytes-pinned",
      revision: REVISION,
      ...pins,
    });
    expect(semantics.basicCatalogStatus).toBe("other-revision");
    expect(JSON.parse(JSON.stringify(semantics))).toStrictEqual([...semantics]);
    expect(Object.keys(semantics)).toHaveLength(document.objects.length);
    const furniture = collectFurniture(root, semantics);
    expect(furniture.map(({ category }) => category)).toEqual(
      document.objects.map(({ category }) => category),
    );
    const roleOf = (wanted: string) =>
      furniture.find(({ key }) => key === wanted)?.contactHints?.surfaces[0].role;
    expect([roleOf("1"), roleOf("5")]).toEqual(["mattress", "seat"]);
  });

  it("lends its hints to the adaptive room's reports, until the model is loaded anew", async () => {
    const published = publish();
    published.editBlock((block) => {
      block.surfaces.push({ ...block.surfaces[0], role: "stand" });
      block.references = { entries: [{ role: "mattress", centre: block.surfaces[0].centre }] };
    });
    published.result.contact_surfaces.surfaces += 1;
    const options = { reader: await published.load(), yieldControl: () => {} };
    const room = await preparePresenceRoom(published, new Vector3(0.5, 0.006, 0.8), options);
    const bedRecords = () =>
      room.getContactSurfaceReport().records.filter(({ sourceInstance }) => sourceInstance === "1");
    expect(room.getContactSurfaceReport().loadedBytesSha256Verified).toBe(true);
    expect(bedRecords().map(({ role }) => role)).toEqual(["mattress", "stand"]);
    expect(room.getEnvironmentSurfaceReport().records).toContainEqual(
      expect.objectContaining({ source: "catalogue-hint", status: "measured-candidate" }),
    );

    forgetLoadedRoomIdentity(root);
    expect(bedRecords()).toMatchObject([
      { role: "mattress", identity: { status: "unsupported", reason: "loaded-room-changed" } },
    ]);
    expect(room.getEnvironmentSurfaceReport().reason).toBe("loaded-room-changed");
  });

  const contacts = (change: (document: Json) => unknown) => (room: Published) =>
    room.edit("contact_surfaces.json", change);

  it.each<[string, (room: Published) => unknown]>([
    ["artifact-revision-mismatch", ({ result }) => (result.manifest_url = `${REVISION}other.json`)],
    ["objects-alias-mismatch", ({ metadata }) => (metadata.interaction.objects = "other.json")],
    ["bindings-revision-mismatch", ({ result }) => (result.bindings_url = `${REVISION}other.json`)],
    ["model-source-pin-mismatch", ({ result }) => (result.model_sha256 = OTHER)],
    [
      "interaction-pin-mismatch",
      ({ result }) => (result.interaction_bindings.url = "interaction_bindings.json"),
    ],
    ["manifest-source-pin-mismatch", ({ metadata }) => (metadata.interaction.sourceDigest = OTHER)],
    ["shared-source-pin-mismatch", ({ bindings }) => (bindings.source_digest = OTHER)],
    ["contact-descriptor-invalid", ({ result }) => (result.contact_surfaces.policy = "guessed")],
    ["objects-document-pin-mismatch", ({ result }) => (result.contact_surfaces.objects += 1)],
    ["not found", ({ files }) => files.delete("checksums.json")],
    [
      "contact-bytes-invalid",
      ({ files }) => files.set("contact_surfaces.json", new Uint8Array(2 ** 24 + 1)),
    ],
    ["file-sha-mismatch", ({ files }) => (files.get("contact_surfaces.json")![40] ^= 1)],
    [
      "file-sha-mismatch",
      ({ edit }) => edit("checksums.json", (sums) => (sums["objects.json"] = OTHER)),
    ],
    ["contact-document-pin-mismatch", contacts((document) => (document.units = "cm"))],
    [
      "object-identity-invalid",
      contacts(({ objects }) => (objects[1].sourceInstance = objects[0].sourceInstance)),
    ],
    ["object-contact-bridge-mismatch", contacts(({ objects }) => objects[0].parts.push("more"))],
    ["contact-count-mismatch", ({ result }) => (result.contact_surfaces.surfaces += 1)],
  ])("keeps its furniture and drops its hints for %s", async (reason, spoil) => {
    const room = publish();
    spoil(room);
    const semantics = await room.read();
    expect(semantics).toHaveLength(document.objects.length);
    expect(semantics[0]).toMatchObject({
      contactHints: null,
      contactIdentity: { status: "unsupported", reason },
    });
  });

  it("notices a room that is replaced meanwhile, and never reports an abort as a reason", async () => {
    const replaced = await publish().read(
      (name) => name === "checksums.json" && forgetLoadedRoomIdentity(root),
    );
    expect(replaced.contactIdentity?.reason).toBe("loaded-room-changed");
    const owner = new AbortController();
    const abort = (name: string) => name === "checksums.json" && owner.abort(new Error("left"));
    await expect(publish().read(abort, owner.signal)).rejects.toThrow("left");
  });

  it("refuses the block of another model, and references beyond 32 hints", async () => {
    const readBlock = async (change: (block: Json) => unknown) => {
      const room = publish();
      room.editBlock(change);
      return (await room.read())[0];
    };
    const walls = (length: number) => (block: Json) => {
      block.references = { entries: Array.from({ length }, () => ({ role: "wall" })) };
    };
    const foreign = await readBlock((block) => (block.modelSha256 = OTHER));
    expect(foreign.contactIdentity.reason).toBe("object-contact-pins-invalid");
    expect((await readBlock(walls(31))).environmentReferenceHints?.entries).toHaveLength(31);
    expect((await readBlock(walls(32))).environmentReferenceHints).toBeNull();
  });
});

describe("a room without one", () => {
  function legacy() {
    const room = publish();
    delete room.result.contact_surfaces;
    return room;
  }

  it.each<[string, boolean, (object: Json, metadata: Json) => unknown]>([
    ["server-descriptor-pinned", true, () => {}],
    ["metadata-mismatch", true, ({ contactSurfaces }) => (contactSurfaces.modelSha256 = OTHER)],
    ["unverified", true, (_, metadata) => delete metadata.compactGeometry],
    ["invalid", false, ({ contactSurfaces }) => (contactSurfaces.surfaces[0].centre = [0, "1", 0])],
    ["missing", false, (object) => delete object.contactSurfaces],
  ])("calls an object's hints %s", async (status, hasHints, change) => {
    const room = legacy();
    room.edit("objects.json", ({ objects }) => change(objects[0], room.metadata));
    const semantics = await room.read();
    expect(semantics.contactIdentity?.reason).toBe("legacy-not-recorded");
    expect(semantics[0].contactIdentity).toMatchObject({
      status,
      loadedBytesSha256Verified: false,
    });
    expect(semantics[0].contactHints !== null).toBe(hasHints);
  });

  it("fails for a document from elsewhere, where a modern room only reports it", async () => {
    const [old, modern] = [legacy(), publish()];
    for (const { result } of [old, modern]) result.objects_url = "../other/objects.json";
    await expect(old.read()).rejects.toThrow("objects-revision-mismatch");
    expect((await modern.read()).contactIdentity?.reason).toBe("objects-revision-mismatch");
  });
});
