/** Plans a room's furniture actions by letting a person try each of them with the page's own engine. */
import { sha256Hex } from "../../src/lib/digest.ts";
import { Character } from "../../src/lib/game/character/character.ts";
import type { FurnitureAction } from "../../src/mobile-opening/body/furniture-categories.ts";
import { createLegacyHumanDriver } from "../../src/mobile-opening/legacy-human/driver/legacy-human-driver.ts";
import {
  FURNITURE_ACTION_PLAN_SCHEMA,
  FURNITURE_ACTION_PLAN_VERSION,
  type FurnitureActionPlan,
  type FurnitureActionPlanNomination,
  type FurnitureActionPlanRow,
  furnitureActionIds,
} from "../../src/mobile-opening/legacy-human/furniture-action-plan-artifact.ts";
import type { PlacementTarget } from "../../src/mobile-opening/legacy-human/placement/placement-types.ts";
import { createLegacyPlacementRequests } from "../../src/mobile-opening/legacy-human/requests/legacy-placement-requests.ts";
import { prepareTolvaneHumanPublishedStartup } from "../../src/mobile-opening/published-floor/tolvane-runtime-published-room.ts";
import type { ResidentRoom } from "../../src/mobile-opening/room-model/resident-room.ts";
import { openStoredRoom } from "../stored-room.ts";
import { openSamplePerson } from "../testing/sample-person.ts";
import type { SceneWireResult } from "../world-format.ts";

export interface PlanOrder {
  worldDir: string;
  result: SceneWireResult;
  roomId: string;
}

const FRAME = 1 / 30;
const PATIENCE_FRAMES = 900;

/** Goes onto the furniture and off it, and then turns back half-way in. Null when it is refused. */
async function rehearse(
  room: ResidentRoom,
  character: Character,
  id: FurnitureAction,
  key: string,
) {
  character.root.position.copy(room.home);
  const driver = createLegacyHumanDriver({ character, room });
  const requests = createLegacyPlacementRequests({
    getRoom: () => room,
    getActor: () => character,
    getDirector: () => driver,
  });
  let time = 0;
  function reaches(phase: string): boolean {
    for (let frame = 0; frame < PATIENCE_FRAMES; frame += 1) {
      time += FRAME;
      if (driver.tick(FRAME, time).phase === phase) return true;
    }
    return false;
  }
  const starts = () => requests.start({ id, key }, { wait: true });
  const leaves = () => driver.release() && reaches("free");
  try {
    if (!(await starts())) return null;
    const target = requests.request?.anchor as PlacementTarget;
    const contact = reaches("contact");
    const isWalked = driver.state.movementPolicy === "walk" && !driver.state.entryFallback;
    const exit = leaves();
    const cancel = (await starts()) && (!isWalked || reaches("enter")) && leaves();
    return { target, isWalked, verification: { contact, exit, cancel } };
  } finally {
    requests.dispose();
    driver.dispose();
  }
}

function nominationOf(
  { target, isWalked, verification }: NonNullable<Awaited<ReturnType<typeof rehearse>>>,
  floorY: number,
  rigSha256: string,
): FurnitureActionPlanNomination {
  const { yaw, surface, exitKind, orientationSource, bedSupportProfile } = target;
  const approach = target.approach.toArray();
  const frame = target.orientationFrame?.current();
  return {
    plannedStatus: isWalked ? "ready" : "point-fallback",
    ...{ verification, rigSha256, approach },
    ...{ yaw, surface, exitKind, orientationSource, bedSupportProfile },
    position: target.position.toArray(),
    quaternion: target.quaternion?.toArray(),
    floorY: target.floorY ?? floorY,
    bedFrame: frame && {
      ...frame,
      centre: frame.centre.toArray(),
      forward: frame.forward.toArray(),
    },
    plannedExit: { endpoint: approach },
  };
}

export async function planActions(order: PlanOrder): Promise<FurnitureActionPlan> {
  const { worldDir, result, roomId } = order;
  const { context, identity, reader } = await openStoredRoom(worldDir, result, roomId);
  const { bytes, gltf, animations } = await openSamplePerson();
  const rigSha256 = await sha256Hex(new Uint8Array(bytes));
  let character: Character | undefined;
  const startup = await prepareTolvaneHumanPublishedStartup(context, {
    reader,
    getCharacter: () => character,
    getOccupants: () => [],
  });
  if (startup.status !== "ready") throw new Error(`No floor to plan on: ${startup.reason}`);
  const { room } = startup;
  const rows: FurnitureActionPlanRow[] = [];
  for (const { key, category, bounds } of room.furniture) {
    for (const id of furnitureActionIds(category)) {
      character = new Character(gltf, true, {
        animationClips: animations.animations,
        animationRig: animations.scene,
        simpleHumanMotion: true,
      });
      const rehearsal = await rehearse(room, character, id, key);
      character.dispose();
      if (!rehearsal || !category) continue;
      const box = { min: bounds.min.toArray(), max: bounds.max.toArray() };
      const nomination = nominationOf(rehearsal, room.floorY, rigSha256);
      rows.push({ key, id, category, bounds: box, nomination });
    }
  }
  return {
    schema: FURNITURE_ACTION_PLAN_SCHEMA,
    version: FURNITURE_ACTION_PLAN_VERSION,
    identity: { roomId, modelSha256: result.model_sha256, key: identity.key },
    rows,
  };
}
