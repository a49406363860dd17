import { readFileSync } from "node:fs";
import { CAN_FILE } from "../../../body/plant-care/watering/can-model.ts";
import type { AdaptiveRoom } from "../../../room-model/adaptive/adaptive-room.ts";
import { createPresenceWatering } from "../../contact-pose/plant/presence-watering.ts";
import type { DirectedResident } from "./directed-resident.ts";

/** Without it a resident goes to a plant empty-handed, and touches a leaf. */
export async function giveCan({ character, motion }: DirectedResident, room: AdaptiveRoom) {
  const watering = createPresenceWatering({
    character,
    motion,
    roomRoot: room.geometryRoot,
    scene: character.root.parent!,
    enabled: true,
    floorGeometry: room.actionGeometry,
    navigationGraph: room.graph,
    fetchResource: async () => new Response(readFileSync(`public/${CAN_FILE}`)),
  });
  await watering.prepare();
  return watering;
}
