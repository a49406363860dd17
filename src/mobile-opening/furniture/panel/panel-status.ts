import {
  completedPlantWateringFact,
  isActorPlantWateringAction,
  isPouring,
  ownedPlantWateringFact,
  plantWateringLabel,
} from "../service/plant-watering-intent.ts";
import type { PanelRequest } from "./furniture-panel-content.ts";
import type { PanelError } from "./panel-records.ts";

export const FURNITURE_PANEL_CONTROLS = Object.freeze([
  "care",
  "daily",
  "range",
  "actor",
  "album",
  "guestbook",
  "graffiti",
  "sound",
  "none",
] as const);

export type PanelControl = (typeof FURNITURE_PANEL_CONTROLS)[number];
export type PanelStatus =
  | "selected"
  | "paused"
  | "inactive"
  | "closing"
  | "ready"
  | "preparable"
  | "preparing"
  | "executing"
  | "operating"
  | "loading"
  | "saving"
  | "completed"
  | "rejected";

/** In source texts. */
interface Verdict {
  status: PanelStatus;
  label?: string;
  detail?: string;
  canOperate?: boolean;
}

const UNAVAILABLE: Verdict = { status: "rejected", label: "暂不可用" };
const ENDED: Verdict = { status: "completed", label: "已结束" };
const PREPARING: Verdict = { status: "preparing", label: "准备动作" };
const LOADING: Verdict = { status: "loading", label: "加载中" };
const SAVING: Verdict = { status: "saving", label: "保存中" };
const SAVED: Verdict = { status: "completed", label: "已保存" };
const DRAFT: Verdict = { status: "operating", label: "草稿" };
const READY: Verdict = { status: "ready" };

const REFUSALS = new Map<unknown, string>([
  ["actor-empty", "暂无人物"],
  ["actor-loading", "加载中"],
  ["actor-unavailable", "加载失败"],
]);
const SAVED_NOTES: readonly unknown[] = ["已保存 · 本机", "已保存 · 本机私记"];

export const errorText = (error?: PanelError) =>
  (typeof error === "string" ? error : error?.message) || "";

const running = (isRunning?: boolean): Verdict => (isRunning ? { status: "operating" } : READY);

function wateringVerdict({ action = {}, actionState }: PanelRequest): Verdict {
  const fact = ownedPlantWateringFact(action, actionState);
  const label = plantWateringLabel(action, actionState);
  if (["cancelled", "failed", "unavailable"].includes(fact?.phase ?? ""))
    return { status: "rejected", label };
  if (completedPlantWateringFact(action, fact)) return { status: "completed", label };
  return { status: isPouring(fact) ? "executing" : "preparing", label };
}

function startedVerdict(request: PanelRequest): Verdict {
  const { action = {}, actionState: state } = request;
  const waters = action.kind === "plant" || isActorPlantWateringAction(action);
  if (state?.status === "preparing") return PREPARING;
  if (!request.owned) return ENDED;
  const status = "executing";
  if (state?.status === "contact" && state.owned)
    return waters ? wateringVerdict(request) : { status };
  if (state?.phase === "exit") return { status, label: waters ? "回到空间" : "起身" };
  if (state?.phase !== "enter") return { status, label: "走过去" };
  if (action.kind === "bed") return { status, label: "躺下" };
  return { status, label: waters ? "准备浇水" : "坐下" };
}

function actorVerdict(request: PanelRequest): Verdict {
  const { actionState: state, availability: { ready, preparable, pending, reason } = {} } = request;
  if (request.ended || state?.status === "ended") return ENDED;
  if (state?.status === "rejected" || state?.status === "blocked") return UNAVAILABLE;
  if (request.started) return startedVerdict(request);
  if (pending) return PREPARING;
  if (!ready && !preparable)
    return { status: "rejected", label: REFUSALS.get(reason) ?? UNAVAILABLE.label };
  if (request.attempted) return UNAVAILABLE;
  return { status: preparable ? "preparable" : "ready", canOperate: true };
}

/** Whether the content itself can take input, errors and prompts aside. */
function isOperable(control: PanelControl, { draft = {}, value, availability }: PanelRequest) {
  const isLive = draft.active && draft.ready && !draft.paused;
  switch (control) {
    case "range":
      return value !== undefined && availability?.ready !== false;
    case "daily":
      return isLive && draft.available;
    case "album":
    case "sound":
      return isLive;
    case "guestbook":
      return isLive && !draft.conflicted && !draft.finalizing && !draft.busy;
    case "graffiti":
      return draft.active && !draft.paused && !draft.disposed && !draft.saving;
    default:
      return false;
  }
}

const VERDICTS: Record<PanelControl, (request: PanelRequest) => Verdict> = {
  care: () => UNAVAILABLE,
  none: () => READY,
  actor: actorVerdict,
  daily: ({ operation }) => running(operation),
  range({ value, availability, operation }) {
    if (availability?.ready === false) return UNAVAILABLE;
    return value === undefined ? { status: "rejected", label: LOADING.label } : running(operation);
  },
  album({ draft }) {
    if (draft?.loading) return { ...LOADING, canOperate: false };
    return draft?.flipping ? { status: "operating", label: "翻页中", canOperate: false } : READY;
  },
  sound: ({ draft }) => (draft?.loading ? LOADING : running(draft?.playing)),
  guestbook({ draft = {} }) {
    if (draft.busy || draft.finalizing) return SAVING;
    if (draft.conflicted) return { ...UNAVAILABLE, detail: "留言已被其他页面更新" };
    if (draft.sessionDirty || draft.unpersisted || draft.hasDraft) return DRAFT;
    return SAVED_NOTES.includes(draft.status) ? SAVED : READY;
  },
  graffiti({ draft = {} }) {
    if (draft.saving) return SAVING;
    if (draft.drawing) return { status: "operating", label: "涂画中" };
    if (draft.dirty) return DRAFT;
    return draft.saved ? SAVED : READY;
  },
};

/** What waits while the visitor is asked something before the view closes. */
const HELD_BY_PROMPT: readonly PanelControl[] = ["daily", "guestbook", "graffiti"];

/** `value` is in per cent here, and only there when it is valid. */
export function panelVerdict(control: PanelControl, request: PanelRequest): Verdict {
  const { phase, viewReady, confirmation } = request;
  if (request.blocked) return { status: "paused" };
  if (phase === "idle") return { status: "inactive" };
  const isArriving = phase === "viewing" && !viewReady && control !== "actor";
  if (phase === "entering" || isArriving) return { status: "selected" };
  if (phase === "finishing" || phase === "leaving") return { status: "closing" };

  const detail = errorText(request.error) || errorText(request.draft?.error);
  const isHeld = confirmation && (detail || HELD_BY_PROMPT.includes(control));
  const canOperate = !isHeld && isOperable(control, request);
  if (!detail) return { canOperate, ...VERDICTS[control](request) };
  // These two have panels of their own that say what went wrong.
  if (control === "daily" || control === "care") return { status: "rejected", canOperate };
  return { ...UNAVAILABLE, detail, canOperate };
}
