import { Vector3 } from "three";
import { passes } from "../../../../lib/passes.ts";
import { useOfAction } from "../../../body/furniture-categories.ts";
import { anchorOf } from "../../../room-model/furniture-lookups.ts";
import type {
  FurnitureAnchor,
  ResidentRoom,
  RoomWalker,
} from "../../../room-model/resident-room.ts";
import type { FurnitureCommandStatus } from "../../commands/furniture-command-availability.ts";
import { plantOf, plantWithinReach } from "../../commands/plant-reach.ts";

export interface FurnitureDisplayQuestion {
  room?: ResidentRoom | null;
  actor?: RoomWalker | null;
  /** Whether the host is visible. */
  active?: boolean;
  id: string;
  key: string | number;
}

/** A published floor bears upright bodies only. Who lies now will stand there, so the floor alone is asked. */
const asStanding = (character: RoomWalker) =>
  new Vector3(0, 1, 0).applyQuaternion(character.root.quaternion).y < 1 ? undefined : character;

function canWater(room: ResidentRoom, character: RoomWalker, key: string): boolean {
  const plant = plantOf(room, key);
  if (plant && !plantWithinReach(plant, character, room)) return false;
  const approach = plant?.approach;
  if (!approach || !room.inspectFloor) return true;
  const standing = { character: asStanding(character), role: "standing" } as const;
  return passes(() => room.inspectFloor?.(approach, standing).status === "supported");
}

function isOffered({ room, actor, active = true, id, key }: FurnitureDisplayQuestion): boolean {
  if (!active || !actor || actor.disposed || room?.isCurrent?.() !== true) return false;
  if (!useOfAction(id) || (id === "plant" && !canWater(room, actor, String(key)))) return false;
  if (anchorOf<FurnitureAnchor>(room.anchors, id, key)) return true;
  return passes(() => room.availableAction?.(id, String(key)) === true);
}

/** Whether a dot may offer the action at all. It solves no route, and so never says `ready`. */
export const furnitureDisplayAvailability = (
  question: FurnitureDisplayQuestion,
): FurnitureCommandStatus => ({ ready: false, preparable: isOffered(question), pending: false });
