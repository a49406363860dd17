/*
 * Loads all messages of a locale as one frozen snapshot, from the baseline release or from a
 * remote one laid over it. Creating a loader validates the baseline and the definitions, where a
 * fault throws, and decides once whether the remote release is usable, where a fault is only
 * noted. Each prepare call secures the baseline snapshot first and then tries the remote, so there
 * is something to fall back on. Both paths read resources one by one through decodeResource and
 * keep finished snapshots in a cache per source. After every wait the loader looks again for
 * disposal and cancellation.
 */
import { sha256Hex } from "../lib/digest.ts";
import {
  CatalogReleaseError,
  type CatalogReleaseManifest,
  type CatalogResourceEntry,
  copyDefinitions,
  isPositiveInteger,
  type MessageDefinitions,
  plainObject,
  sameSet,
  validateCatalogCompatibility,
  validateCatalogManifest,
  validateMessage,
} from "./catalog-format.ts";

export type CatalogMessages = Readonly<Record<string, string>>;

/** All messages of one locale, handed out only when every resource has passed. */
export interface CatalogSnapshot {
  readonly locale: string;
  readonly releaseId: string;
  readonly registryVersion: string;
  readonly source: "baseline" | "remote";
  readonly messages: CatalogMessages;
  /** Why a given remote release did not serve this locale. */
  readonly fallbackReason?: string;
}

/**
 * May answer at once or with a promise. A throw and a rejection are treated alike, as
 * "resource-load".
 */
export type ResourceReader = (
  entry: CatalogResourceEntry,
  signal?: AbortSignal,
) => Promise<Uint8Array> | Uint8Array;

export interface CatalogReleaseLoaderOptions {
  baselineManifest: unknown;
  definitions: unknown;
  clientContractVersion: number;
  loadBaselineResource: ResourceReader;
  remote?: { manifest: unknown; loadResource: ResourceReader };
  maxResourceBytes?: number;
  maxSnapshotBytes?: number;
  /** Snapshots kept for each source. */
  maxCatalogs?: number;
  /** Only for a reader of catalogues that are part of the app: skip the digest where none can be taken. */
  allowBundledWithoutWebCrypto?: boolean;
}

/**
 * Used where an option is left out: 1 MiB for a resource, 4 MiB for all resources of a locale, two
 * snapshots for each source.
 */
const CATALOG_BUDGETS = {
  maxResourceBytes: 1024 * 1024,
  maxSnapshotBytes: 4 * 1024 * 1024,
  maxCatalogs: 2,
};

const CATALOG_MEMBERS = [
  "schemaVersion",
  "releaseId",
  "registryVersion",
  "namespace",
  "locale",
  "sourceRevision",
  "messages",
];

function refuse(code: string): never {
  throw new CatalogReleaseError(code);
}

function throwIfCancelled(signal?: AbortSignal): void {
  if (signal?.aborted) refuse("cancelled");
}

/** Checks one resource's bytes, form and every message; gives key → text in stored order. */
export async function decodeResource(
  bytes: unknown,
  item: CatalogResourceEntry,
  manifest: Pick<CatalogReleaseManifest, "releaseId" | "registryVersion">,
  definitions: MessageDefinitions,
  signal?: AbortSignal,
  allowBundledWithoutWebCrypto = false,
): Promise<CatalogMessages> {
  throwIfCancelled(signal);
  // Size comes first because it is cheap and spares hashing bytes that can't match.
  if (!(bytes instanceof Uint8Array) || bytes.byteLength !== item.bytes) refuse("resource-size");
  // The digest is awaited, and the reader may still hold its buffer. Hashing and parsing one
  // private copy ensures that the parsed bytes are the hashed ones.
  const copy = new Uint8Array(bytes);
  // The option alone skips nothing: where a digest can be taken, it is taken. Without the option
  // the digest is tried regardless, and its failure refuses the resource.
  if (hasDigestFacility() || !allowBundledWithoutWebCrypto) {
    const digest = await sha256Hex(copy).catch(() => refuse("resource-integrity"));
    throwIfCancelled(signal);
    if (digest !== item.sha256) refuse("resource-integrity");
  }
  const stored = readCatalog(copy);
  const header = {
    schemaVersion: 1,
    releaseId: manifest.releaseId,
    registryVersion: manifest.registryVersion,
    namespace: item.namespace,
    locale: item.locale,
    sourceRevision: item.sourceRevision,
  };
  // The digest ties the bytes to the manifest entry but not to what they say of themselves, so a
  // catalogue for another locale or release is caught here.
  for (const [member, value] of Object.entries(header)) {
    if (stored[member] !== value) refuse("resource-invalid");
  }
  const messages = plainObject(stored.messages, "messages-incompatible");
  const rows = definitions[item.namespace] ?? {};
  // Must precede the loop, which relies on rows having an entry for each key. A namespace without
  // definitions passes only with no messages.
  if (!sameSet(Object.keys(messages), Object.keys(rows))) refuse("messages-incompatible");
  for (const [key, text] of Object.entries(messages)) {
    if (typeof text !== "string") refuse("messages-incompatible");
    validateMessage(text, item.locale, rows[key]);
  }
  return Object.freeze(messages) as CatalogMessages;
}

function hasDigestFacility(): boolean {
  try {
    return Boolean(globalThis.crypto?.subtle);
  } catch {
    // Even reading the property may throw. That refuses the resource, also where a missing
    // facility would have been tolerated.
    return refuse("resource-integrity");
  }
}

function readCatalog(bytes: Uint8Array): Record<string, unknown> {
  const code = "resource-invalid";
  let parsed: unknown;
  try {
    // With fatal set, malformed UTF-8 throws and is refused like bad JSON, where the default would
    // put replacement characters into the texts.
    parsed = JSON.parse(new TextDecoder("utf-8", { fatal: true }).decode(bytes));
  } catch {
    refuse(code);
  }
  return plainObject(parsed, code, CATALOG_MEMBERS);
}

/** The snapshots of one source, the least recently used going first. */
function createSnapshotCache(capacity: number) {
  // A Map iterates in order of insertion, so the first key is the least recently used. Both
  // methods keep this by deleting an entry before setting it again, as set alone leaves an
  // existing key in its place.
  const held = new Map<string, CatalogSnapshot>();
  return {
    take(locale: string) {
      const snapshot = held.get(locale);
      if (snapshot) {
        held.delete(locale);
        held.set(locale, snapshot);
      }
      return snapshot;
    },
    remember(snapshot: CatalogSnapshot) {
      held.delete(snapshot.locale);
      held.set(snapshot.locale, snapshot);
      // With a capacity of 2 and zh-CN, en-US held, remembering ja-JP removes zh-CN. The capacity
      // is at least 1, so the newcomer stays.
      for (const locale of held.keys()) {
        if (held.size <= capacity) break;
        held.delete(locale);
      }
    },
    clear: () => held.clear(),
    get size() {
      return held.size;
    },
  };
}

type RemoteDecision =
  | { manifest: CatalogReleaseManifest; loadResource: ResourceReader; refusal?: undefined }
  | { refusal: string }
  | undefined;

function decideRemote(
  options: CatalogReleaseLoaderOptions,
  baseline: CatalogReleaseManifest,
): RemoteDecision {
  // Undefined means that no remote was given, which later leaves snapshots without a reason,
  // unlike a refusal.
  if (!options.remote) return undefined;
  try {
    const manifest = validateCatalogManifest(
      options.remote.manifest,
      options.clientContractVersion,
    );
    validateCatalogCompatibility(manifest, baseline);
    return { manifest, loadResource: options.remote.loadResource };
  } catch (error) {
    return { refusal: error instanceof CatalogReleaseError ? error.code : "manifest-invalid" };
  }
}

/**
 * Reads one locale's catalogues from the baseline release, or from a compatible remote one. A
 * broken remote release costs nothing but the reason that the snapshot then carries.
 */
export function createCatalogReleaseLoader(options: CatalogReleaseLoaderOptions) {
  const baseline = validateCatalogManifest(options.baselineManifest, options.clientContractVersion);
  const definitions = copyDefinitions(options.definitions, baseline);
  const budgets = {
    maxResourceBytes: options.maxResourceBytes ?? CATALOG_BUDGETS.maxResourceBytes,
    maxSnapshotBytes: options.maxSnapshotBytes ?? CATALOG_BUDGETS.maxSnapshotBytes,
    maxCatalogs: options.maxCatalogs ?? CATALOG_BUDGETS.maxCatalogs,
  };
  // Zero, negative, fractional and unsafe numbers are all refused, before any cache is made with
  // them.
  if (!Object.values(budgets).every(isPositiveInteger)) {
    throw new TypeError("Invalid catalog resource budget");
  }
  const remote = decideRemote(options, baseline);
  const baselineCache = createSnapshotCache(budgets.maxCatalogs);
  const remoteCache = createSnapshotCache(budgets.maxCatalogs);
  const skipDigest = options.allowBundledWithoutWebCrypto === true;
  let disposed = false;

  const check = (signal?: AbortSignal) => {
    if (disposed) refuse("disposed");
    throwIfCancelled(signal);
  };

  async function readSnapshot(
    source: CatalogSnapshot["source"],
    manifest: CatalogReleaseManifest,
    read: ResourceReader,
    locale: string,
    signal?: AbortSignal,
  ): Promise<CatalogSnapshot> {
    // Judges the sizes that the manifest declares, before any read. decodeResource later holds the
    // real bytes to the same figures.
    const entries = manifest.resources.filter((entry) => entry.locale === locale);
    const total = entries.reduce((sum, entry) => sum + entry.bytes, 0);
    if (
      total > budgets.maxSnapshotBytes ||
      entries.some(({ bytes }) => bytes > budgets.maxResourceBytes)
    ) {
      refuse("resource-size");
    }
    const messages: Record<string, string> = Object.create(null);
    for (const entry of entries) {
      check(signal);
      // Calling read inside then turns a synchronous throw into a rejection, so the one catch
      // covers both.
      const bytes = await Promise.resolve()
        .then(() => read(entry, signal))
        .catch(() => {
          // Comes first so that a read which failed because of a cancellation or disposal is
          // reported as that and not as "resource-load".
          check(signal);
          return refuse("resource-load");
        });
      check(signal);
      const maySkip = source === "baseline" && skipDigest;
      // No text overwrites another here, because copyDefinitions refuses a key that occurs in two
      // namespaces.
      Object.assign(
        messages,
        await decodeResource(bytes, entry, manifest, definitions, signal, maySkip),
      );
      check(signal);
    }
    const { releaseId, registryVersion } = manifest;
    return Object.freeze({
      locale,
      releaseId,
      registryVersion,
      source,
      messages: Object.freeze(messages),
    });
  }

  async function prepareBaseline(locale: string, signal?: AbortSignal): Promise<CatalogSnapshot> {
    // Only finished snapshots are held, so overlapping calls for one locale each do their own
    // reading.
    const held = baselineCache.take(locale);
    if (held) return held;
    const snapshot = await readSnapshot(
      "baseline",
      baseline,
      options.loadBaselineResource,
      locale,
      signal,
    );
    // Keeps a load that outlived dispose from refilling the cleared cache.
    check(signal);
    baselineCache.remember(snapshot);
    return snapshot;
  }

  async function prepare(locale: string, signal?: AbortSignal): Promise<CatalogSnapshot> {
    check(signal);
    if (!baseline.availableLocales.includes(locale)) refuse("locale-unavailable");
    // Runs even if the remote snapshot is already held. A baseline that fails to load therefore
    // rejects the call, however sound the remote is.
    const fallback = await prepareBaseline(locale, signal);
    // Makes a new object, so the cached baseline snapshot never carries a reason from one call
    // into the next.
    const fallBack = (fallbackReason: string) => Object.freeze({ ...fallback, fallbackReason });
    if (!remote) return fallback;
    if (remote.refusal !== undefined) return fallBack(remote.refusal);
    if (!remote.manifest.availableLocales.includes(locale)) return fallback;
    const held = remoteCache.take(locale);
    if (held) return held;
    try {
      const snapshot = await readSnapshot(
        "remote",
        remote.manifest,
        remote.loadResource,
        locale,
        signal,
      );
      check(signal);
      remoteCache.remember(snapshot);
      return snapshot;
    } catch (error) {
      // Without this, a cancelled or disposed call would resolve with the baseline instead of
      // rejecting.
      check(signal);
      // The failure itself is not remembered, so the next call for this locale tries the remote
      // again.
      return fallBack(error instanceof CatalogReleaseError ? error.code : "resource-invalid");
    }
  }

  return {
    baseline,
    prepare,
    loadMessages: async (locale: string, signal?: AbortSignal) =>
      (await prepare(locale, signal)).messages,
    get cacheInfo() {
      return Object.freeze({
        capacityPerSource: budgets.maxCatalogs,
        baselineCatalogs: baselineCache.size,
        remoteCatalogs: remoteCache.size,
      });
    },
    dispose() {
      // Calls under way stop at their next check, and later ones reject at once. Snapshots already
      // handed out stay usable, since they don't depend on the caches.
      disposed = true;
      baselineCache.clear();
      remoteCache.clear();
    },
  };
}
