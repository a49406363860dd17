/**
 * "Go to bed" in the resident's menu. It stays there, whatever the hour, until the visitor wants
 * something else; the director does the walking, the lying down and the getting up.
 */

import {
  createPresenceFurniturePreparation,
  type PreparationOwner,
} from "../../commands/presence-furniture-preparation.ts";
import type { ManualFurnitureRequest } from "../../commands/presence-furniture-state.ts";
import type {
  FurnitureRuntimeState,
  HumanFurnitureRuntime,
} from "../../commands/presence-human-host-ports.ts";
import type { ResidentFrame } from "../../host/resident.ts";

export interface BedRuntimeOptions {
  getOwner(): PreparationOwner | undefined;
  /** The resident stands again. */
  onFinish(): void;
  onChange(state: FurnitureRuntimeState): void;
}

type Phase = "idle" | "preparing" | "entering" | "lying" | "leaving";

const NOTICES: Record<Phase, string> = {
  idle: "",
  preparing: "正在上床",
  entering: "正在上床",
  lying: "躺一会儿",
  leaving: "正在起身下床",
};

export function createBedRoomRuntime(host: BedRuntimeOptions): HumanFurnitureRuntime {
  let phase: Phase = "idle";
  let reason: string | null = null;
  let request: ManualFurnitureRequest | null = null;
  let director: PreparationOwner["director"] | undefined;

  const snapshot = (): FurnitureRuntimeState => ({
    phase,
    active: phase !== "idle",
    busy: phase !== "idle",
    reason,
    evidence: "native-action-session",
  });

  function enter(next: Phase, why: string | null = null) {
    if (next === phase) return;
    [phase, reason] = [next, why];
    host.onChange(snapshot());
  }

  const preparation = createPresenceFurniturePreparation({
    getOwner: host.getOwner,
    getRequest: () => request,
    onState(next) {
      request = next;
    },
    onChange({ status, reason: why }) {
      if (status === "commanded") enter("entering");
      else if (status === "preparing") enter("preparing");
      else if (phase === "preparing") enter("idle", why);
    },
  });

  function goToBed(): boolean {
    const owner = host.getOwner();
    const anchor = owner?.room.bed;
    if (!anchor || phase !== "idle") return false;
    director = owner.director;
    return preparation.start({ id: "sleep", key: anchor.key, anchor, label: NOTICES.lying });
  }

  function cancel(why = "cancelled"): boolean {
    if (phase === "idle" || phase === "leaving") return false;
    const isOnItsWay = phase !== "preparing";
    if (isOnItsWay) enter("leaving", why);
    preparation.cancel(why);
    if (isOnItsWay) director?.commandInPlace("idle", "放松一下");
    return true;
  }

  function follow(frame: ResidentFrame) {
    const isOurs = frame.requestToken === request?.requestToken && frame.id === "sleep";
    if (phase === "entering" && isOurs && frame.phase === "contact") enter("lying");
    const hasEnded =
      director?.sessionSnapshot?.terminal || director?.actionRequest !== request?.requestToken;
    if ((phase === "entering" || phase === "lying") && hasEnded) {
      enter("leaving", director?.sessionSnapshot?.reason);
    } else if (phase === "leaving" && !frame.moving && (frame.phase === "free" || frame.blocked)) {
      enter("idle", reason);
      host.onFinish();
    }
  }

  function reset() {
    enter("idle");
    preparation.cancel();
    director = undefined;
  }

  return {
    get busy() {
      return phase !== "idle";
    },
    get notice() {
      return NOTICES[phase];
    },
    menu: () => (host.getOwner()?.room.bed ? [{ id: "bed", label: "上床休息", run: goToBed }] : []),
    snapshot,
    cancel,
    tick: () => null,
    observe: (_dt, frame) => follow(frame),
    reset,
    dispose() {
      reset();
      preparation.dispose();
    },
  };
}
