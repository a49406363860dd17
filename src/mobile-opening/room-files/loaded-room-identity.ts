import { abortError } from "../../lib/abort.ts";
import { modelDigest } from "../../lib/model-digest.ts";
import { sameItems } from "../../lib/same-items.ts";
import type { SceneResult } from "./scene-result.ts";

/**
 * Receipt that ties a rendered room to the load that made it, and above all to the model bytes that
 * were really downloaded. Sidecars and cached plans are trusted only after reading it.
 */
export interface LoadedRoomIdentity {
  readonly version: 1;
  /** The load that captured or last renewed the receipt. */
  readonly generation: number;
  readonly roomId: string;
  readonly revision: string | null;
  readonly modelUrl: string;
  readonly key: string;
  /** 64 hexadecimal digits, or null where the platform has no digest: then no pinned file is accepted. */
  readonly modelSha256: string | null;
  readonly reason: "digest-unavailable" | null;
}

/** The load that writes the receipt. */
export interface RoomIdentityOwner {
  generation: number;
  roomId: string;
  result: SceneResult;
  revision?: unknown;
  signal?: AbortSignal | null;
  isCurrent?: () => boolean;
}

export interface RoomIdentityContext {
  root?: object | null;
  result?: SceneResult | null;
  loadGeneration?: number;
  roomId?: string;
  roomRevision?: unknown;
}

interface Binding {
  receipt: LoadedRoomIdentity;
  result: SceneResult;
  /** What last gave the receipt's key. Frames ask, and comparing these is cheaper than making the key. */
  proven?: readonly unknown[];
}

const pending = new WeakSet<LoadedRoomIdentity>();
const bound = new WeakMap<object, Binding>();

function revisionText(revision: unknown): string | null {
  return typeof revision === "string" || typeof revision === "number" ? String(revision) : null;
}

function keyParts(result: SceneResult, revision: unknown): unknown[] {
  return [
    result.model_url,
    result.manifest_url,
    result.bindings_url,
    result.objects_url,
    result.model_sha256,
    result.source_digest,
    result.interaction_bindings,
    result.contact_surfaces,
    revisionText(revision),
  ];
}

/** Published action plans record this text, so its form is fixed. */
export function roomArtifactIdentityKey(result: SceneResult, revision?: unknown): string {
  return JSON.stringify(keyParts(result, revision));
}

function keyHolds(binding: Binding, revision: unknown): boolean {
  const { result, receipt, proven } = binding;
  const parts = keyParts(result, revision).map((part) =>
    part && typeof part === "object" ? JSON.stringify(part) : part,
  );
  if (proven && sameItems(parts, proven)) return true;
  if (receipt.key !== roomArtifactIdentityKey(result, revision)) return false;
  binding.proven = parts;
  return true;
}

function checkOwner({ signal, isCurrent }: RoomIdentityOwner): void {
  if (signal?.aborted) throw signal.reason ?? abortError();
  if (isCurrent && !isCurrent()) throw abortError();
}

/** Digests the downloaded bytes, before any preparation of the model; the bytes are not retained. */
export async function captureLoadedRoomIdentity(
  bytes: ArrayBuffer | ArrayBufferView,
  owner: RoomIdentityOwner,
  { digest = modelDigest }: { digest?: (bytes: unknown) => Promise<string> } = {},
): Promise<LoadedRoomIdentity> {
  checkOwner(owner);
  const { generation, roomId, result, revision } = owner;
  const key = roomArtifactIdentityKey(result, revision);
  const modelUrl = result.model_url;
  const value = await digest(bytes).catch(() => "");
  checkOwner(owner);
  if (roomArtifactIdentityKey(result, revision) !== key) throw abortError();
  const modelSha256 = /^[0-9a-f]{64}$/.test(value) ? value : null;
  const receipt: LoadedRoomIdentity = Object.freeze({
    version: 1,
    generation,
    roomId,
    revision: revisionText(revision),
    modelUrl,
    key,
    modelSha256,
    reason: modelSha256 ? null : "digest-unavailable",
  });
  pending.add(receipt);
  return receipt;
}

/** Binds a captured receipt, once, to the parsed room; false when it belongs to another load. */
export function bindLoadedRoomIdentity(
  root: object | null | undefined,
  receipt: LoadedRoomIdentity,
  owner: RoomIdentityOwner,
): boolean {
  checkOwner(owner);
  const matches =
    pending.has(receipt) &&
    receipt.generation === owner.generation &&
    receipt.roomId === owner.roomId &&
    receipt.key === roomArtifactIdentityKey(owner.result, owner.revision);
  if (!root || !matches) return false;
  pending.delete(receipt);
  bound.set(root, { receipt, result: owner.result });
  return true;
}

/** Hands a room that is kept on screen to a new load of the same files, without a new digest. */
export function renewLoadedRoomIdentity(
  root: object | null | undefined,
  owner: RoomIdentityOwner,
): boolean {
  checkOwner(owner);
  const receipt = root && bound.get(root)?.receipt;
  if (!receipt || receipt.roomId !== owner.roomId) return false;
  if (receipt.key !== roomArtifactIdentityKey(owner.result, owner.revision)) return false;
  const renewed = Object.freeze({ ...receipt, generation: owner.generation });
  bound.set(root, { receipt: renewed, result: owner.result });
  return true;
}

/**
 * The receipt while the room still belongs to the context's load. It stays the same object for as
 * long as nothing changed owner, so comparing it before and after a wait detects any change.
 */
export function readLoadedRoomIdentity(context: RoomIdentityContext): LoadedRoomIdentity | null {
  const { root, result, loadGeneration, roomId, roomRevision } = context;
  const binding = root && bound.get(root);
  if (!binding || !result || binding.result !== result) return null;
  const { receipt } = binding;
  const current =
    receipt.generation === loadGeneration &&
    receipt.roomId === roomId &&
    keyHolds(binding, roomRevision);
  return current ? receipt : null;
}

export function forgetLoadedRoomIdentity(root: object | null | undefined): void {
  if (root) bound.delete(root);
}
