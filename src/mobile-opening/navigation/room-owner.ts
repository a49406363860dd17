import type { Object3D } from "three";
import { abortError } from "../../lib/abort.ts";
import { createPresencePreparation } from "../room-model/presence-preparation.ts";
import {
  geometryRootOf,
  type RoomBuildOptions,
  type RoomContext,
} from "../room-model/room-context.ts";

export type RoomOwner = ReturnType<typeof pinRoom>;

/** Holds a room that is being built, and later used, to its owner and to the geometry as it is now. */
export function pinRoom(
  context: RoomContext,
  root: Object3D,
  { signal, current = () => true }: RoomBuildOptions,
) {
  const isCurrent = () => !signal?.aborted && current() && geometryRootOf(context) === root;
  function checkOwner(): void {
    signal?.throwIfAborted();
    if (!isCurrent()) throw abortError("Navigation artifact owner changed");
  }
  checkOwner();
  const preparation = createPresencePreparation({ root, signal });
  /** Throws an `AbortError` when the owner is gone or the geometry has changed. */
  function check(): void {
    checkOwner();
    preparation.check();
  }
  function isUnchanged(): boolean {
    try {
      check();
      return true;
    } catch {
      return false;
    }
  }
  return { isCurrent, isUnchanged, check };
}
