/**
 * "Go to bed" in the resident's menu. It stays there, whatever the hour, until the visitor wants
 * something else; the director does the walking, the lying down and the getting up.
 */
import {
  furnitureActionState,
  type ManualFurnitureRequest,
} from "../../commands/presence-furniture-state.ts";
import type {
  FurnitureRuntimeState,
  HumanFurnitureRuntime,
  ResidentFrame,
} from "../engine-parts.ts";
import {
  createPresenceFurniturePreparation,
  type PreparationOwner,
} from "./presence-furniture-preparation.ts";

export interface BedRuntimeOptions {
  getOwner(): PreparationOwner | undefined;
  /** The resident stands again. */
  onFinish(): void;
  /** No way into the bed was found. */
  onRefused(): void;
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
      if (status === "rejected") host.onRefused();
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
    if (phase !== "preparing") {
      if (!director?.commandInPlace("idle", "放松一下")) return false;
      enter("leaving", why);
    }
    preparation.cancel(why);
    return true;
  }

  function followCommand(state: ResidentFrame) {
    if (!request || !director) return;
    const { actionRequest, actionRejection: rejection, contactRetirement: retirement } = director;
    const progress = furnitureActionState({
      key: request.key,
      request,
      state,
      rejection,
      retirement,
    });
    if (actionRequest !== request.requestToken) enter("leaving", "superseded");
    else if (progress?.status === "contact") enter("lying");
    else if (progress?.status !== "pending") enter("leaving", progress?.reason);
  }

  function followExit(frame: ResidentFrame) {
    // Only this director knows the way that the body came, so a blocked one is not replaced.
    if (frame.blocked) return enter("idle", frame.reason ?? reason);
    if (frame.phase !== "free" || frame.moving) return;
    enter("idle", reason);
    host.onFinish();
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
    observe(_dt, frame) {
      if (phase === "entering" || phase === "lying") followCommand(frame);
      else if (phase === "leaving") followExit(frame);
    },
    reset,
    dispose() {
      reset();
      preparation.dispose();
    },
  };
}
