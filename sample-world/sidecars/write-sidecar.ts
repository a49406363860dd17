/** Measures a written room and stores its navigation sidecar beside the model. Runs in a worker. */
import { mkdir, rm, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { produceGroundedNavigationArtifact } from "../../src/mobile-opening/grounded-navigation/producer.ts";
import { produceLegacyNavigationArtifact } from "../../src/mobile-opening/navigation/legacy-navigation-producer.ts";
import type { NavigationArtifactDescriptor } from "../../src/mobile-opening/navigation/sidecar/sidecar-reader.ts";
import { sidecarPath } from "../../src/mobile-opening/navigation/sidecar/sidecar-url.ts";
import type { WholeRoomOptions } from "../../src/mobile-opening/navigation/whole-room/legacy-human-room.ts";
import { createTolvanePlayableRoom } from "../../src/mobile-opening/published-floor/tolvane-playable-floor.ts";
import type { RoomContext } from "../../src/mobile-opening/room-model/room-context.ts";
import { sha256 } from "../export/room-files.ts";
import type { MadeRoom } from "../make-room.ts";
import { openStoredRoom } from "../stored-room.ts";

export interface SidecarOrder {
  made: MadeRoom;
  outDir: string;
  version: 2 | 3;
}

const PRODUCERS = {
  2: produceLegacyNavigationArtifact,
  3: (context: RoomContext, options: WholeRoomOptions) =>
    produceGroundedNavigationArtifact(context, { ...options, waysOnly: true }),
};

export async function writeSidecar(order: SidecarOrder): Promise<NavigationArtifactDescriptor> {
  const { made, outDir, version } = order;
  const { context, reader } = await openStoredRoom(outDir, made.result, made.room.key);
  // In the page the resident walks on this floor, so every approach must lie on it too.
  const playable = createTolvanePlayableRoom(context);
  const artifact = await PRODUCERS[version](context, {
    reader,
    qualifyStation: (point) => playable.graph.destination(point) !== null,
  });
  const text = JSON.stringify(artifact);
  const digest = sha256(text);
  const path = made.room.root + sidecarPath(version, digest);
  const file = join(outDir, "store", path);
  await rm(dirname(dirname(file)), { recursive: true, force: true });
  await mkdir(dirname(file), { recursive: true });
  await writeFile(file, text);
  return { url: `{{models}}${path}`, sha256: digest, identity: artifact.identity, version };
}
