/** The one way from a tap, a dot or a menu to the resident's use of furniture, and back. */
import type { FurnitureAction } from "../../body/furniture-categories.ts";
import type { FurnitureCommand, PreparedRequestStatus } from "../../room-model/action-request.ts";
import { anchorsFor } from "../../room-model/furniture-lookups.ts";
import type { ResidentRoom } from "../../room-model/resident-room.ts";
import { plantWithinReach } from "../commands/plant-reach.ts";
import { isSettled } from "../engines/engine.ts";
import { changed, type Host, visible } from "./host.ts";
import { interruptForRelease } from "./interrupts.ts";
import type { Resident } from "./resident.ts";

const UNAVAILABLE: PreparedRequestStatus = Object.freeze({
  status: "unavailable",
  preparable: false,
  pending: false,
  ready: false,
  reason: "furniture-preparation-unavailable",
});

const LABELS = new Map([
  ["relax", "坐一会儿"],
  ["read", "坐到桌边"],
  ["sleep", "躺一会儿"],
  ["plant", "浇水"],
]);

export const labelOf = ({ id, label }: FurnitureCommand) => label ?? LABELS.get(id);

/** The room's own anchor for a command. */
export function commandedAnchor({ anchors }: ResidentRoom, { id, key, anchor }: FurnitureCommand) {
  const source = anchor?.environmentSource ?? anchor;
  return anchorsFor(anchors, id).find((own) => (source ? own === source : own.key === String(key)));
}

function reachesPlant(resident: Resident | undefined, { key, anchor }: FurnitureCommand): boolean {
  const wanted = String(key ?? anchor?.key);
  const listed = resident?.room?.furniture.find((item) => item.key === wanted);
  const plant = listed ?? anchor?.environmentSource ?? anchor;
  return Boolean(
    plant && resident?.room && plantWithinReach(plant, resident.character, resident.room),
  );
}

/** A refusal says nothing; that is the caller's matter. */
export function prepareManualFurniture(host: Host, command: FurnitureCommand, wait = false) {
  const { engine, resident } = host;
  engine.interruptProbe?.();
  host.ground.cancel();
  if (command.id === "plant" && !reachesPlant(resident, command)) return false;
  host.freeActivity.cancel();
  if (engine.bed.busy || !visible(host) || !isSettled(resident)) return false;
  return engine.command(resident, command, wait);
}

export function commandFurniture(host: Host, id: FurnitureAction, key: string): boolean {
  host.catalogue.cancel();
  return prepareManualFurniture(host, { id, key }) === true;
}

export function peekPreparedRequest(host: Host, id: FurnitureAction, key: string) {
  const { engine, resident } = host;
  const own = engine.peek?.(id, key);
  if (own) return own;
  if (!isSettled(resident) || !visible(host) || engine.bed.busy) return UNAVAILABLE;
  const anchor = commandedAnchor(resident.room, { id, key });
  const from = resident.director.navigationOrigin;
  return (
    (anchor && resident.actionContext?.peekPreparedRequest({ id, anchor }, from)) ?? UNAVAILABLE
  );
}

/** A command that was never admitted, or that another has replaced, is not the resident's to leave. */
function leave({ engine, status }: Host, { manual, director }: Resident): boolean {
  const token = manual?.requestToken;
  const held = token ? token === director?.actionRequest : !manual?.preparationToken;
  if (!director || !held || engine.leaveFurniture(director)) return true;
  const { reason = "furniture-exit-refused", phase = null } = director.actionRejection ?? {};
  status.json("presenceFurnitureExit", { status: "rejected", reason, phase });
  return false;
}

export function releaseFurniture(host: Host): boolean {
  const { engine, resident } = host;
  host.ground.cancel();
  if (engine.bed.busy) return false;
  const earlier = resident && engine.releasePreparation?.(resident);
  if (earlier === "nothing-held") return true;
  const released = earlier ? earlier === "released" : !resident || leave(host, resident);
  if (released) {
    host.status.json("presenceFurnitureExit", { status: "accepted" });
    interruptForRelease(host);
  }
  changed(host);
  return released;
}
