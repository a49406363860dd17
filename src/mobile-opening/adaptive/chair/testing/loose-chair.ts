import { Box3, Group } from "three";
import { openSampleRoom } from "../../../../../sample-world/testing/sample-room.ts";
import {
  bindLoadedRoomIdentity,
  captureLoadedRoomIdentity,
} from "../../../room-files/loaded-room-identity.ts";
import { createPresenceMotion } from "../../contact-pose/presence-motion.ts";
import { FRAME, sampleCharacter } from "../../contact-pose/testing/sample-resident.ts";
import { prepareChair16Adapter } from "../chair-adapter.ts";
import { CAFE_CHAIR16 } from "../chair-port.ts";
import { loadChair16Resources } from "../chair-resources.ts";
import type { ChairContext } from "../chair-runtime.ts";

const FOLDER = "https://models.example/rooms/";
const SWAPPED = new Map([
  [3, 16],
  [16, 3],
]);

function renumber(record: Record<string, unknown>): void {
  for (const field of ["sourceInstance", "source_instance"]) {
    if (field in record) record[field] = SWAPPED.get(record[field] as number) ?? record[field];
  }
}

/** The studio at night, with a resident on its rug. If `loose`, its desk chair has the key 16. */
export async function openStudio({ loose = true } = {}) {
  const { root, document } = openSampleRoom("studio");
  if (loose) {
    root.traverse(({ userData }) => renumber(userData));
    for (const row of document.objects) renumber(row);
  }
  const result = {
    model_url: `${FOLDER}scene.glb`,
    manifest_url: `${FOLDER}manifest.json`,
    objects_url: `${FOLDER}objects.json`,
  };
  const load = { generation: 1, roomId: "studio", result };
  bindLoadedRoomIdentity(root, await captureLoadedRoomIdentity(new Uint8Array(1), load), load);
  const { state } = CAFE_CHAIR16;
  const context: ChairContext = {
    root,
    bounds: new Box3().setFromObject(root),
    result,
    roomId: load.roomId,
    loadGeneration: load.generation,
    lightingState: state,
    lightingSample: { from: state, to: state, mix: 0 },
  };
  const character = await sampleCharacter();
  new Group().add(character.root);
  character.root.position.set(0.2, 0.006, -0.1);
  const pacing = { reader: async () => document, yieldControl: async () => {}, useWorker: false };
  return { root, context, character, motion: createPresenceMotion(character), pacing };
}

export async function openLooseChair() {
  const studio = await openStudio();
  const { context, character, pacing } = studio;
  const resources = (await loadChair16Resources(context, pacing))!;
  const adapter = (await prepareChair16Adapter({ ...pacing, context, resources, character }))!;
  return { ...studio, resources, adapter };
}

/** Ticks until `isDone` accepts a result, and answers that. Planning ends between two frames. */
export async function runUntil<Result>(
  { tick }: { tick(dt: number, time: number): Result },
  isDone: (result: Result) => unknown,
): Promise<Result> {
  for (let frame = 1; ; frame += 1) {
    const result = tick(FRAME, frame * FRAME);
    await new Promise((resolve) => setImmediate(resolve));
    if (isDone(result)) return result;
    if (frame * FRAME > 40) throw new Error(`Stuck in ${(result as { phase?: string }).phase}`);
  }
}
