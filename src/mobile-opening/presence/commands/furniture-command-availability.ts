import type { Object3D } from "three";
import { passes } from "../../../lib/passes.ts";
import { type FurnitureAction, useOfAction } from "../../body/furniture-categories.ts";
import type { PreparedRequestStatus } from "../../room-model/action-request.ts";
import { anchorOf } from "../../room-model/furniture-lookups.ts";
import type { FurnitureAnchor, ResidentRoom } from "../../room-model/resident-room.ts";
import { PREPARING_LABEL, UNAVAILABLE_LABEL } from "./furniture-recipes.ts";
import { plantOf, plantRefusal } from "./plant-reach.ts";

export interface FurnitureCommandStatus {
  ready: boolean;
  preparable?: boolean;
  pending?: boolean;
  reason?: string;
  /** A source text. */
  label?: string;
}

/** What is read of the host's resident. */
interface AskedResident {
  actor?: Object3D | null;
  room?: ResidentRoom | null;
  actorHeight?: number;
  peekPreparedRequest?(id: FurnitureAction, key: string): PreparedRequestStatus | null | undefined;
  canPrepareFurniture?(id: FurnitureAction, key: string): boolean;
}

export interface FurnitureCommandQuestion {
  action: { command?: string; anchorKey?: string | number | null };
  resident?: AskedResident | null;
  /** The viewport's `data-presence` and `data-presence-navigation`. */
  presenceStatus?: string;
  navigationStatus?: string;
}

const LOADING_LABEL = "加载中";
const NO_PREPARATION = "preparation-unavailable";

const refusal = (reason: string, label = UNAVAILABLE_LABEL) => ({ ready: false, reason, label });

function withoutActor(presenceStatus?: string): FurnitureCommandStatus {
  if (presenceStatus === "loading") return refusal("actor-loading", LOADING_LABEL);
  if (presenceStatus === "unavailable") return refusal("actor-unavailable", "加载失败");
  if (presenceStatus === "no-clear-floor") return refusal("actor-no-floor");
  return refusal("actor-empty", "暂无人物");
}

function isQualified(
  resident: AskedResident,
  room: ResidentRoom,
  id: FurnitureAction,
  key: string,
): boolean {
  if (room.movementPolicy === "placement")
    return passes(() => room.availableAction?.(id, key) === true);
  if (anchorOf<FurnitureAnchor>(room.anchors, id, key)) return true;
  if (typeof resident.peekPreparedRequest !== "function") return false;
  return passes(() => resident.canPrepareFurniture?.(id, key) === true);
}

function preparationStatus(answer?: PreparedRequestStatus | null): FurnitureCommandStatus {
  const idle = { ready: false, preparable: false, pending: false };
  const { status, ready, pending, preparable, reason } = answer ?? {};
  if (status === "ready" && ready) return { ...idle, ready };
  if (status === "pending" && pending) {
    return { ...idle, ...refusal("contact-preparing", PREPARING_LABEL), pending };
  }
  if (status === "not-prepared" && preparable) {
    return { ...idle, ...refusal("contact-not-prepared", PREPARING_LABEL), preparable };
  }
  if (status === "blocked" && preparable) {
    const blocked = refusal(reason ?? "contact-preparation-blocked", PREPARING_LABEL);
    return { ...idle, ...blocked, preparable };
  }
  return { ...idle, ...refusal(reason ?? NO_PREPARATION) };
}

function askPreparation(resident: AskedResident, id: FurnitureAction, key: string) {
  if (!("peekPreparedRequest" in resident)) return { ready: true };
  if (typeof resident.peekPreparedRequest !== "function") return refusal(NO_PREPARATION);
  try {
    return preparationStatus(resident.peekPreparedRequest(id, key));
  } catch {
    return refusal(NO_PREPARATION);
  }
}

/** Whether a panel may start its command now. The driver still has the last word. */
export function furnitureCommandAvailability(
  question: FurnitureCommandQuestion,
): FurnitureCommandStatus {
  const { action, resident } = question;
  if (!resident?.actor) return withoutActor(question.presenceStatus);
  const { room } = resident;
  if (!room) {
    const willCome = question.navigationStatus !== "stationary";
    return refusal("navigation-pending", willCome ? LOADING_LABEL : UNAVAILABLE_LABEL);
  }
  const id = useOfAction(action.command)?.actions.find((known) => known === action.command);
  const key = String(action.anchorKey);
  if (!id || !isQualified(resident, room, id, key)) return refusal("anchor-unqualified");
  const plant = id === "plant" ? plantOf(room, key) : undefined;
  const outOfReach = plant && plantRefusal(plant, resident.actorHeight, room);
  return outOfReach ? refusal(outOfReach) : askPreparation(resident, id, key);
}
