/*
 * Loads a room's objects document and decides how far its contact data is tied to the model that
 * is loaded. Rooms without a contact descriptor take a short path: the document is read and
 * returned with an unsupported identity. For the others, readContactCatalog reads the raw bytes,
 * and pinCatalog checks records, documents and digests in turn through the functions of
 * contact-pins.ts. A failed check there becomes the reason of an unsupported identity, while an
 * abort is always thrown on. The abort signal is looked at again after every awaited step.
 */
import { isAbortError } from "../../../lib/abort.ts";
import { MIB } from "../../../lib/bytes.ts";
import { isSha256 } from "../../../lib/digest.ts";
import { modelDigest } from "../../../lib/model-digest.ts";
import type { ShownRoom } from "../../feed/shown-room.ts";
import { readResource } from "../../reads/share-client.ts";
import { readLoadedRoomIdentity } from "../../room-files/loaded-room-identity.ts";
import type { ReadResource } from "../../room-files/sidecar-reads.ts";
import {
  checkContactDocument,
  checkFileDigests,
  checkObjectsDocument,
  contactDescriptor,
  declaredObjectPaths,
  demand,
  isObjectsDocument,
  pinRevision,
  type RoomRecords,
  resolveObjectsUrl,
} from "./contact-pins.ts";

/** How far contact data may be trusted. It never permits an action: every contact is measured anew. */
export interface ContactIdentity {
  /** Hints are usable under the first two only. */
  readonly status:
    | "loaded-bytes-pinned"
    | "server-descriptor-pinned"
    | "unsupported"
    | "missing"
    | "invalid"
    | "unverified"
    | "metadata-mismatch"
    | "runtime-moved"
    | "bounds-mismatch";
  readonly reason?: string;
  /**
   * True in this module only for an identity that pinCatalog has built after all its checks.
   */
  readonly loadedBytesSha256Verified: boolean;
  readonly actionPermission?: "none";
  readonly modelSha256?: string;
  readonly sourceDigest?: string;
  readonly objectsSha256?: string;
  readonly objectsBytesSha256Verified?: boolean;
  /** The revision's folder. */
  readonly revision?: string;
  /**
   * Copied from the loaded room's identity when the catalogue was pinned.
   */
  readonly generation?: number;
  /** In a room without a contact sidecar: what the manifest and the object's own block declare. */
  readonly serverModelSha256?: string | null;
  readonly descriptorModelSha256?: string | null;
}

export interface ContactCatalog {
  /** The objects document, or an empty one. */
  raw: unknown;
  /**
   * Says whether raw was pinned; raw may hold a well-formed document even when the status is
   * "unsupported".
   */
  identity: ContactIdentity;
  architectureReferences?: unknown;
}

export interface ContactReadOptions {
  signal?: AbortSignal | null;
  reader?: ReadResource;
}

type Context = Partial<ShownRoom>;
type Sidecars = ReturnType<typeof createSidecarReads>;

/**
 * Inclusive, and applied to the objects and contact files after they have been read.
 */
const MAX_SIDECAR_BYTES = 16 * MIB;
const READ_TIMEOUT_MS = 8000;

const emptyDocument = () => ({ version: 1, coordinates: "gltf-y-up", objects: [] });

export const unsupportedIdentity = (reason: string): ContactIdentity =>
  Object.freeze({
    status: "unsupported",
    reason,
    loadedBytesSha256Verified: false,
    actionPermission: "none",
  });

/**
 * Binds one signal and reader to all reads of a catalogue. The check in wait drops a value that
 * arrives after an abort, even if the work itself paid no heed to the signal.
 */
function createSidecarReads({ signal, reader = readResource }: ContactReadOptions) {
  async function wait<Value>(work: Promise<Value>): Promise<Value> {
    const value = await work;
    signal?.throwIfAborted();
    return value;
  }
  const options = { signal, timeoutMs: READ_TIMEOUT_MS };
  return {
    wait,
    json: (url: string) => wait(reader(url, options)),
    bytes: (url: string) => wait(reader(url, { ...options, type: "arrayBuffer" })),
  };
}

const isSidecar = (bytes: unknown): bytes is ArrayBuffer =>
  bytes instanceof ArrayBuffer && bytes.byteLength <= MAX_SIDECAR_BYTES;

/**
 * With fatal set, malformed UTF-8 throws and isn't turned into replacement characters, which could
 * pass for real text.
 */
const decode = (bytes: ArrayBuffer): unknown =>
  JSON.parse(new TextDecoder("utf-8", { fatal: true }).decode(bytes));

/**
 * The order matters: pinRevision proves the root before further addresses are built from it, and
 * the contact bytes are hashed and compared before they are decoded.
 */
async function pinCatalog(
  context: Context & RoomRecords,
  { url, bytes, raw }: { url: string; bytes: ArrayBuffer; raw: unknown },
  sidecars: Sidecars,
): Promise<ContactCatalog> {
  const loaded = readLoadedRoomIdentity(context);
  demand(loaded && isSha256(loaded.modelSha256), loaded?.reason ?? "loaded-bytes-unverified");
  const pins = pinRevision(context, url, loaded.modelSha256);
  checkObjectsDocument(raw, pins);
  const [checksums, contactBytes] = await Promise.all([
    sidecars.json(`${pins.root}checksums.json`),
    sidecars.bytes(`${pins.root}contact_surfaces.json`),
  ]);
  demand(isSidecar(contactBytes), "contact-bytes-invalid");
  // The digests are taken over the bytes as received, since parsing and writing the JSON again
  // could change them.
  const [objects, contact] = await sidecars.wait(
    Promise.all([modelDigest(bytes), modelDigest(contactBytes)]),
  );
  checkFileDigests(checksums, { objects, contact }, pins);
  const document = decode(contactBytes);
  checkContactDocument(document, raw, pins);
  // The reads and digests leave time for another model to be loaded. Comparing by reference
  // accepts only the identity record that the checks began with.
  demand(readLoadedRoomIdentity(context) === loaded, "loaded-room-changed");
  const identity: ContactIdentity = Object.freeze({
    status: "loaded-bytes-pinned",
    modelSha256: pins.modelSha256,
    sourceDigest: pins.sourceDigest,
    objectsSha256: objects,
    revision: pins.root,
    generation: loaded.generation,
    loadedBytesSha256Verified: true,
    objectsBytesSha256Verified: true,
    actionPermission: "none",
  });
  return { raw, identity, architectureReferences: document.architectureReferences ?? null };
}

const hasResult = (context: Context): context is Context & RoomRecords => Boolean(context.result);

/**
 * Reads a room's objects document and ties it, file by file, to the model bytes on screen. A room
 * that declares contact surfaces only loses its hints by a failure; any other room's failure is thrown.
 */
export async function readContactCatalog(
  context: Context,
  options: ContactReadOptions = {},
): Promise<ContactCatalog> {
  options.signal?.throwIfAborted();
  // The loose comparison treats null and undefined alike as no descriptor.
  const isModern = contactDescriptor(context) != null;
  const [path] = declaredObjectPaths(context);
  if (!path || !hasResult(context)) {
    const reason = isModern ? "objects-missing" : "legacy-not-recorded";
    return { raw: emptyDocument(), identity: unsupportedIdentity(reason) };
  }
  const sidecars = createSidecarReads(options);
  // This read stands outside the try block, so its failure reaches the caller; the document is
  // returned without a check of its shape.
  if (!isModern) {
    const raw = await sidecars.json(resolveObjectsUrl(path, context));
    return { raw, identity: unsupportedIdentity("legacy-not-recorded") };
  }
  // Declared outside the try block so that the catch can still keep a decoded document. After
  // "file-sha-mismatch" the objects survive; if decoding failed, raw is undefined and an empty
  // document takes its place.
  let raw: unknown;
  try {
    const url = resolveObjectsUrl(path, context);
    const bytes = await sidecars.bytes(url);
    demand(isSidecar(bytes), "objects-bytes-invalid");
    raw = decode(bytes);
    return await pinCatalog(context, { url, bytes, raw }, sidecars);
  } catch (error) {
    // Cancelling must not look like an unsupported room, whatever error the cancelled work ended
    // with.
    options.signal?.throwIfAborted();
    if (isAbortError(error)) throw error;
    const reason = (error instanceof Error && error.message) || "contact-read-failed";
    return {
      raw: isObjectsDocument(raw) ? raw : emptyDocument(),
      identity: unsupportedIdentity(reason),
      architectureReferences: null,
    };
  }
}
