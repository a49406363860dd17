import { isSha256 } from "../../lib/digest.ts";
import { isRecord } from "../../lib/strict-records.ts";
import {
  type ContactHints,
  MAX_OBJECT_HINTS,
  validateContactSurfaceHints,
  validateEnvironmentReferences,
} from "../body/catalogue/contact-hints.ts";
import {
  type ContactIdentity,
  type ContactReadOptions,
  readContactCatalog,
} from "../body/catalogue/presence-contact-identity.ts";
import {
  catalogFurnitureSemantics,
  sourceInstanceKey,
} from "../geometry/presence-geometry-runtime.ts";
import { readLoadedRoomIdentity } from "../room-files/loaded-room-identity.ts";
import type {
  BasicCatalogStatus,
  ContactPins,
  RoomSemantics,
  RoomSemanticsRow,
} from "./resident-room.ts";
import type { RoomBuildOptions, RoomContext } from "./room-context.ts";
import { applySampleBasicInteractions, pinnedSampleRoom } from "./sample-basic-interactions.ts";

const digestOrNull = (value: unknown) => (isSha256(value) ? value : null);

/** Without a sidecar, an object's block can only be held against what the manifest declares. */
function legacyIdentity(
  block: unknown,
  hints: ContactHints | null,
  serverModelSha256: string | null,
): ContactIdentity {
  const descriptorModelSha256 = isRecord(block) ? digestOrNull(block.modelSha256) : null;
  const status = (): ContactIdentity["status"] => {
    if (block == null) return "missing";
    if (!hints) return "invalid";
    if (!serverModelSha256 || !descriptorModelSha256) return "unverified";
    const isSame = serverModelSha256 === descriptorModelSha256;
    return isSame ? "server-descriptor-pinned" : "metadata-mismatch";
  };
  return {
    status: status(),
    serverModelSha256,
    descriptorModelSha256,
    loadedBytesSha256Verified: false,
    actionPermission: "none",
  };
}

export const withoutHints = (contactIdentity: ContactIdentity): ContactPins => ({
  contactHints: null,
  contactIdentity,
  environmentReferenceHints: null,
});

function contactPins(block: unknown, catalog: ContactIdentity, context: RoomContext): ContactPins {
  const hints = validateContactSurfaceHints(block);
  if (catalog.reason === "legacy-not-recorded") {
    const declared = digestOrNull(context.metadata?.compactGeometry?.sha256);
    return { ...withoutHints(legacyIdentity(block, hints, declared)), contactHints: hints };
  }
  if (catalog.status !== "loaded-bytes-pinned") return withoutHints(catalog);
  const { modelSha256, sourceDigest } = catalog;
  if (!hints || hints.modelSha256 !== modelSha256 || hints.sourceDigest !== sourceDigest) {
    return withoutHints({
      ...catalog,
      status: "unsupported",
      reason: "object-contact-pins-invalid",
      loadedBytesSha256Verified: false,
    });
  }
  const { surfaces, references } = hints;
  const fits = references && surfaces.length + references.entries.length <= MAX_OBJECT_HINTS;
  return {
    contactHints: hints,
    contactIdentity: catalog,
    environmentReferenceHints: fits ? references : null,
  };
}

const importBasics = () => import("./sample-basic-catalog.ts").catch(() => undefined);

async function repairSampleRoom(
  rows: RoomSemanticsRow[],
  basics: ReturnType<typeof importBasics>,
  context: RoomContext,
  signal?: AbortSignal | null,
): Promise<[RoomSemanticsRow[], BasicCatalogStatus]> {
  const loaded = readLoadedRoomIdentity(context);
  if (!loaded?.modelSha256) return [rows, "loaded-identity-unavailable"];
  const module = await basics;
  signal?.throwIfAborted();
  if (!module) return [rows, "unavailable"];
  if (readLoadedRoomIdentity(context) !== loaded) return [rows, "loaded-identity-unavailable"];
  return [
    applySampleBasicInteractions(rows, module.default, loaded),
    pinnedSampleRoom(module.default, loaded) ? "pinned" : "other-revision",
  ];
}

/**
 * What the loaded room says of its furniture, a row for each piece. A catalogue that can't be tied to
 * the model on screen keeps its categories and loses its contact hints.
 */
export async function readRoomSemantics(
  context: RoomContext,
  signal?: AbortSignal | null,
  { reader }: Pick<ContactReadOptions, "reader"> = {},
): Promise<RoomSemantics> {
  const basics = importBasics();
  const { raw, identity, architectureReferences } = await readContactCatalog(context, {
    signal,
    reader,
  });
  signal?.throwIfAborted();
  const parsed = catalogFurnitureSemantics(raw);
  const objects = (raw as { objects: unknown[] }).objects.filter(isRecord);
  const blocks = new Map(
    objects.map((one) => [sourceInstanceKey(one.sourceInstance), one.contactSurfaces]),
  );
  const pinned = parsed.map((row) => ({
    ...row,
    ...contactPins(blocks.get(row.sourceInstance), identity, context),
  }));
  const [rows, status] = await repairSampleRoom(pinned, basics, context, signal);
  const references = identity.loadedBytesSha256Verified
    ? validateEnvironmentReferences(architectureReferences, { architecture: true })
    : null;
  return Object.defineProperties(rows, {
    basicCatalogStatus: { value: status },
    contactIdentity: { value: identity },
    architectureReferences: { value: references },
  });
}

/** The host's own read of the semantics, or else a new one. */
export const takeSemantics = (
  context: RoomContext,
  { semanticsPreparation, signal, reader }: RoomBuildOptions,
): Promise<RoomSemantics> =>
  semanticsPreparation?.take(context) ?? readRoomSemantics(context, signal, { reader });
