/** The checks that tie a room's contact catalogue to one model. Each throws its own reason code. */
import { isSha256 } from "../../../lib/digest.ts";
import { isRecord } from "../../../lib/strict-records.ts";
import { bakedAssetRevision, bakedRevisionAsset } from "../../room-files/baked-revisions.ts";
import type { BakedRoomManifest, TextureBindings } from "../../room-files/room-manifest.ts";
import type { SceneResult } from "../../room-files/scene-result.ts";

/**
 * A record whose members are still unproven; each one is checked before its value is relied on.
 */
type Fields = Record<string, unknown>;

/**
 * Only the result is required by type, yet a pinned room needs the manifest too: pinRevision
 * compares a digest found in metadata, and an absent one never equals the model's.
 */
export interface RoomRecords {
  result: SceneResult;
  bindings?: TextureBindings;
  metadata?: BakedRoomManifest;
}

/** What the room's records agree on. */
export interface RevisionPins {
  /** The revision's folder, ending in a slash. */
  root: string;
  modelSha256: string;
  sourceDigest: string;
  contact: Fields;
  interaction: Fields;
}

export interface ObjectsDocument extends Fields {
  objects: unknown[];
}

const COORDINATES = "gltf-y-up";
const MAX_OBJECTS = 10_000;
const CONTACT_FORMAT = {
  schema: "ruskel-contact-surfaces",
  version: 1,
  policy: "measured-contact-v1",
};

/**
 * Passes on any truthy value and narrows the type for the lines after the call; an empty string,
 * zero, null or undefined fails. The reason becomes the error's message, which readContactCatalog
 * hands on as the identity's reason.
 */
export function demand(holds: unknown, reason: string): asserts holds {
  if (!holds) throw new Error(reason);
}

/**
 * Anything that isn't a record reads as an empty one, so a malformed block fails the next check
 * with its reason code and doesn't break on a member access.
 */
const fieldsOf = (value: unknown): Fields => (isRecord(value) ? value : {});

/**
 * Compares the expected members strictly and ignores extra ones. A version given as the string "1"
 * doesn't match the number 1.
 */
const states = (value: unknown, expected: Fields) =>
  isRecord(value) && Object.entries(expected).every(([name, field]) => value[name] === field);

/**
 * The first record that has a descriptor wins as a whole; descriptors are never merged.
 */
export const contactDescriptor = ({ result, bindings, metadata }: Partial<RoomRecords>) =>
  result?.contact_surfaces ?? bindings?.contact_surfaces ?? metadata?.contact_surfaces;

/** Every path by which the records name the objects document; the first one holds. */
export const declaredObjectPaths = ({ result, bindings, metadata }: Partial<RoomRecords>) =>
  [result?.objects_url, bindings?.objects_url, metadata?.interaction?.objects].filter(
    (path): path is string => Boolean(path),
  );

/**
 * The path is resolved against the bindings file if the bindings name an objects document and
 * their own address is known, otherwise against the manifest. The result must lie in the model's
 * folder or below it, without query or fragment.
 */
export function resolveObjectsUrl(path: string, { result, bindings }: RoomRecords): string {
  const base = (bindings?.objects_url && result.bindings_url) || result.manifest_url;
  const url = new URL(path, base);
  const folder = new URL(".", result.model_url);
  // The folder's path ends in a slash, so a model in /r1/ admits /r1/objects.json but not
  // /r10/objects.json.
  const isBeside = url.origin === folder.origin && url.pathname.startsWith(folder.pathname);
  demand(isBeside && !url.search && !url.hash, "objects-revision-mismatch");
  return url.href;
}

/**
 * Checks the envelope alone, not the entries, and admits exactly 10,000 objects.
 * readContactCatalog also uses it to decide whether a document is kept after a later check has
 * failed.
 */
export const isObjectsDocument = (raw: unknown): raw is ObjectsDocument =>
  isRecord(raw) &&
  states(raw, { version: 1, coordinates: COORDINATES }) &&
  Array.isArray(raw.objects) &&
  raw.objects.length <= MAX_OBJECTS;

/**
 * Requires the model, manifest and objects document to sit under one root with fixed file names,
 * compared as whole strings.
 */
function revisionRoot(records: RoomRecords, objectsUrl: string): string {
  const { model_url, manifest_url, bindings_url } = records.result;
  const root = bakedAssetRevision(model_url);
  demand(
    root &&
      model_url === `${root}scene.glb` &&
      manifest_url === `${root}manifest.json` &&
      objectsUrl === `${root}objects.json`,
    "artifact-revision-mismatch",
  );
  // Only the first declared path is read, so the other aliases must lead to that same file, or the
  // records would disagree about which objects they mean.
  demand(
    declaredObjectPaths(records).every((path) => bakedRevisionAsset(path, root) === objectsUrl),
    "objects-alias-mismatch",
  );
  // Bindings are optional, but if their address is given it must be one of two names under the
  // root.
  demand(
    !bindings_url || [`${root}shared.manifest.json`, `${root}bindings.json`].includes(bindings_url),
    "bindings-revision-mismatch",
  );
  return root;
}

/** The order of the checks decides which reason a room reports. */
export function pinRevision(
  records: RoomRecords,
  objectsUrl: string,
  modelSha256: string,
): RevisionPins {
  const { result, bindings, metadata } = records;
  const root = revisionRoot(records, objectsUrl);
  const contact = fieldsOf(contactDescriptor(records));
  const interaction = fieldsOf(result.interaction_bindings ?? bindings?.interaction_bindings);
  const sourceDigest = result.source_digest;
  // The records spell these members with underscores, while the manifest's interaction block and
  // the sidecar documents use camel case; hence the separate objects in the checks.
  const pins = { model_sha256: modelSha256, source_digest: sourceDigest };
  // Ties four things to the digest of the loaded model: the result, the manifest's geometry, the
  // source digest's form and the contact descriptor. Passing it also proves that metadata exists,
  // which the later access to metadata.interaction relies on.
  demand(
    result.model_sha256 === modelSha256 &&
      metadata?.compactGeometry?.sha256 === modelSha256 &&
      isSha256(sourceDigest) &&
      states(contact, pins),
    "model-source-pin-mismatch",
  );
  const bindingsFormat = { status: "ready", schema: "ruskel-interaction-bindings", version: 1 };
  demand(
    states(interaction, { ...bindingsFormat, ...pins, url: `${root}interaction_bindings.json` }) &&
      isSha256(interaction.sha256),
    "interaction-pin-mismatch",
  );
  demand(
    states(metadata.interaction, { modelSha256, sourceDigest }),
    "manifest-source-pin-mismatch",
  );
  demand(!bindings || states(bindings, pins), "shared-source-pin-mismatch");
  // An "unsupported" descriptor is still valid here and must be pinned just as fully as a "ready"
  // one; checkContactDocument then requires it to have no surfaces.
  demand(
    bakedRevisionAsset(contact.url ?? contact.file, root) === `${root}contact_surfaces.json` &&
      states(contact, CONTACT_FORMAT) &&
      (contact.status === "ready" || contact.status === "unsupported") &&
      isSha256(contact.sha256),
    "contact-descriptor-invalid",
  );
  return { root, modelSha256, sourceDigest, contact, interaction };
}

/**
 * In the descriptor, objects is a count; in the document it is the list. A descriptor with 12
 * needs a list of exactly 12 entries.
 */
export function checkObjectsDocument(
  raw: unknown,
  { modelSha256, sourceDigest, contact }: RevisionPins,
): asserts raw is ObjectsDocument {
  demand(
    isObjectsDocument(raw) &&
      states(raw, { modelSha256, sourceDigest }) &&
      raw.objects.length === contact.objects,
    "objects-document-pin-mismatch",
  );
}

/**
 * No descriptor carries a digest for the objects document, so its computed digest is held against
 * the checksum list. The contact file is tied twice: the listed and the computed digest must both
 * equal the descriptor's.
 */
export function checkFileDigests(
  checksums: unknown,
  computed: { objects: string; contact: string },
  { modelSha256, contact, interaction }: RevisionPins,
): void {
  const expected = {
    "scene.glb": modelSha256,
    "contact_surfaces.json": contact.sha256,
    "interaction_bindings.json": interaction.sha256,
    "objects.json": computed.objects,
  };
  demand(states(checksums, expected) && computed.contact === contact.sha256, "file-sha-mismatch");
}

/** Equal JSON values; the order of members doesn't count. */
function isSameValue(a: unknown, b: unknown): boolean {
  if (Array.isArray(a) && Array.isArray(b)) {
    return a.length === b.length && a.every((item, at) => isSameValue(item, b[at]));
  }
  // Values that aren't both records are compared strictly, so two absent members are equal: an
  // object without parts matches a row without parts.
  if (!isRecord(a) || !isRecord(b)) return a === b;
  const names = Object.keys(a);
  // Equal counts, with every name of one found in the other, mean the same set of names; without
  // the count, extra members of b would go unnoticed.
  return (
    names.length === Object.keys(b).length &&
    names.every((name) => Object.hasOwn(b, name) && isSameValue(a[name], b[name]))
  );
}

/**
 * Keys must be unique, non-negative safe integers. An entry that isn't a record becomes an empty
 * one and fails here for want of a key.
 */
function indexContactRows(objects: readonly unknown[]): Map<unknown, Fields> {
  const rows = new Map<unknown, Fields>();
  for (const row of objects.map(fieldsOf)) {
    const key = row.sourceInstance;
    const isKey = Number.isSafeInteger(key) && (key as number) >= 0 && !rows.has(key);
    demand(isKey && typeof row.bakedInstanceId === "string", "object-identity-invalid");
    rows.set(key, row);
  }
  return rows;
}

/**
 * A row without a surface list counts as zero.
 */
function surfaceCount({ contactSurfaces }: Fields): number {
  const { surfaces } = fieldsOf(contactSurfaces);
  return Array.isArray(surfaces) ? surfaces.length : 0;
}

/** The contact document must say of every object just what the objects document says. */
export function checkContactDocument(
  document: unknown,
  { objects }: ObjectsDocument,
  { modelSha256, sourceDigest, contact }: RevisionPins,
): asserts document is ObjectsDocument {
  // The document repeats the source digest as sceneHash, and its status must be the descriptor's.
  const pins = { modelSha256, sourceDigest, sceneHash: sourceDigest, status: contact.status };
  const listed = fieldsOf(document).objects;
  demand(
    states(document, { ...CONTACT_FORMAT, coordinates: COORDINATES, units: "m", ...pins }) &&
      Array.isArray(listed) &&
      listed.length === objects.length,
    "contact-document-pin-mismatch",
  );
  const rows = indexContactRows(listed);
  const surfaces = [...rows.values()].reduce((sum, row) => sum + surfaceCount(row), 0);
  for (const object of objects.map(fieldsOf)) {
    const row = rows.get(object.sourceInstance);
    demand(
      row &&
        row.bakedInstanceId === object.instanceId &&
        isSameValue(row.parts, object.parts) &&
        isSameValue(row.contactSurfaces, object.contactSurfaces),
      "object-contact-bridge-mismatch",
    );
    // A matched row is used up. As both lists are equally long and row keys are unique, this makes
    // the match one to one: objects 3 and 3 against rows 3 and 4 fail at the second 3.
    rows.delete(object.sourceInstance);
  }
  // The descriptor's total must equal the surfaces counted over all rows, and any status but
  // "ready" allows none.
  demand(
    contact.surfaces === surfaces && (contact.status === "ready" || surfaces === 0),
    "contact-count-mismatch",
  );
}
