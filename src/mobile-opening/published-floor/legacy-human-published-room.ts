// Not built yet: the navigation sidecar's stage of the start-up. It finds no sidecar in any room.
import type { RoomContext } from "../room-model/room-context.ts";
import type { PublishedStartup, PublishedStartupOptions } from "./published-startup.ts";

export async function prepareLegacyHumanPublishedStartup(
  _context: RoomContext,
  _options: PublishedStartupOptions,
): Promise<PublishedStartup> {
  return { status: "fallback", reason: "navigation-artifact-missing" };
}
