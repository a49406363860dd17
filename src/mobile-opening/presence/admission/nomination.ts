/** A start-up's first stage: all that needs only the room is done while the model downloads. */
import { linkAbort } from "../../../lib/abort.ts";
import { openingAssets } from "../../room-files/opening-assets.ts";
import { createOwnedRoomSemantics } from "../../room-files/owned-room-semantics.ts";
import type { RoomContext } from "../../room-model/room-context.ts";
import { readRoomSemantics } from "../../room-model/room-semantics.ts";
import { startNavigation } from "./navigation.ts";
import { liveRoom, overlap, type StartupRun, take } from "./startup-run.ts";

function readSemantics(run: StartupRun) {
  const { host } = run;
  const begun = performance.now();
  const semantics = createOwnedRoomSemantics(run.context as RoomContext, {
    signal: run.signal,
    current: run.currentNavigationOwner,
    getContext: () => liveRoom(host),
    read: (room, { signal }) => readRoomSemantics(room, signal, { reader: openingAssets.read }),
    onStage({ phase }) {
      if (!run.currentNavigationOwner()) return;
      const wallMs = performance.now() - begun;
      host.status.json("presenceSemanticsPreparation", { phase, wallMs });
      host.traceStartup(`semantics-overlap-${phase}`);
    },
  });
  run.releases.push(() => semantics.dispose());
  return semantics;
}

async function loadModel({ host, choice, signal }: StartupRun) {
  const finish = host.loading?.begin("resource-wait");
  try {
    const loaded = await host.resources.get(choice, signal);
    finish?.("ready");
    return loaded;
  } finally {
    finish?.(signal.aborted ? "cancelled" : "failed");
  }
}

/** The loaded model and a point to stand on, whose room is being built by now. */
export async function nominate(run: StartupRun) {
  const { road, engine, traceStartup } = run.host;
  run.check();
  run.occupants = road.pointSpawnOccupants?.(run);
  if (engine.algorithm === "legacy") run.semantics = readSemantics(run);
  const search = linkAbort(run.signal);
  run.releases.push(search.abort, search.release);
  traceStartup("placement-overlap-start");
  const nomination = overlap(async () => {
    run.check();
    const found = await road.findSpawn(run, search.signal);
    if (found) startNavigation(run, found);
    return found;
  });
  const loaded = await loadModel(run);
  run.signal.throwIfAborted();
  run.stage = "placement";
  const point = await take(run, nomination);
  traceStartup("placement-overlap-end", { candidateOnly: true });
  if (run.navigation && road.onRoom) road.onRoom(run, await take(run, run.navigation.room));
  return { loaded, point };
}
