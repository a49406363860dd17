// Not built yet: the receipt that names a published room's owner.
import type { SceneResult } from "../room-files/scene-result.ts";

export interface FurniturePublicOwner {
  readonly roomId: string;
  readonly ownerId: string;
  readonly modelUrl: string;
  readonly manifestUrl: string;
}

export function captureFurniturePublicOwner(
  _share: unknown,
  _expected: { roomId: string; result: SceneResult | undefined },
): FurniturePublicOwner | undefined {
  return undefined;
}
