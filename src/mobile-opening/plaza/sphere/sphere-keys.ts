import type { SphereRoom } from "./sphere-types.ts";

/** What tells rooms apart on the sphere; empty for a room that can't be shown. */
export function roomKey(room: SphereRoom | null | undefined): string {
  return String(room?.id ?? room?.share_id ?? "");
}

/** One room a key: a later one takes the place of the earlier. */
export function distinctRooms(rooms: readonly SphereRoom[]): SphereRoom[] {
  const byKey = new Map(rooms.map((room) => [roomKey(room), room]));
  byKey.delete("");
  return [...byKey.values()];
}

/** A fraction from 0 to below 1 that stays with its text: FNV-1a, then MurmurHash3's finaliser. */
export function phaseFor(value: string | number): number {
  const text = String(value);
  let hash = 0x811c9dc5;
  for (let at = 0; at < text.length; at++) hash = Math.imul(hash ^ text.charCodeAt(at), 0x01000193);
  hash = Math.imul(hash ^ (hash >>> 16), 0x85ebca6b);
  hash = Math.imul(hash ^ (hash >>> 13), 0xc2b2ae35);
  return ((hash ^ (hash >>> 16)) >>> 0) / 2 ** 32;
}
