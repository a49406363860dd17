import { isLabel, isRecord } from "../../lib/strict-records.ts";
import type { SceneResult } from "../room-files/scene-result.ts";

export interface FurnitureOwnerReceipt {
  readonly roomId: string;
  readonly ownerId: string;
  readonly modelUrl: string;
  readonly manifestUrl: string;
}

const issued = new WeakSet<object>();

export const isIdentityText = (value: unknown): value is string => isLabel(value, 2048);

/** Only the very record that this page issued counts: no copy, and nothing that was stored. */
export const isOwnerReceipt = (value: unknown): value is FurnitureOwnerReceipt =>
  isRecord(value) && issued.has(value);

/** Names the owner of a room, when its public share speaks of the very files that were loaded. */
export function captureFurniturePublicOwner(
  share: unknown,
  { roomId, result }: { roomId: string; result: SceneResult | undefined },
): FurnitureOwnerReceipt | undefined {
  if (!isRecord(share) || !isRecord(share.result) || !result) return undefined;
  const { model_url: modelUrl, manifest_url: manifestUrl } = result;
  const ownerId = share.user_id;
  const isSame =
    share.id === roomId &&
    share.state === "ready" &&
    share.result.model_url === modelUrl &&
    share.result.manifest_url === manifestUrl;
  if (!isSame || !isIdentityText(ownerId)) return undefined;
  if (![roomId, modelUrl, manifestUrl].every(isIdentityText)) return undefined;
  const receipt = Object.freeze({ roomId, ownerId, modelUrl, manifestUrl });
  issued.add(receipt);
  return receipt;
}
