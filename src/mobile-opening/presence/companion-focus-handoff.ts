import { type CompanionTarget, currentCompanionTarget } from "./companion-target.ts";
import type { FocusCallbacks, PresenceMenuTarget } from "./menu/menu-records.ts";
import type { CompanionFocusContext } from "./presence-context.ts";

export interface FurnitureTransition {
  active: boolean;
  busy: boolean;
  cameraOwned: boolean;
  returnRecovery: boolean;
  phase: "idle" | "entering" | "viewing" | "held" | "finishing" | "leaving";
  /** Raised whenever the room is cleared. */
  generation: number;
  /** Raised when another furniture action is selected. */
  selectionEpoch: number;
  disposed: boolean;
  owner?: unknown;
}

/** What the hand-off asks of the room's furniture. */
export interface FocusFurniture {
  transitionSnapshot(): FurnitureTransition;
  subscribeTransition(listener: () => void): () => void;
  /** True once the object view has left through its normal exit. */
  requestClose(): Promise<boolean>;
  panelState(): { confirmation?: unknown } | null;
}

type Recipient = Partial<
  Pick<FocusCallbacks, "onFocusPending" | "onFocusUnavailable" | "onFocusDeferred">
>;

export interface FocusRequest {
  focus: "resident";
  interaction?: CompanionTarget & Pick<PresenceMenuTarget, "position"> & Recipient;
  performance?: Recipient & { onClose?(): void };
}

type Entered = Promise<boolean | undefined>;

export interface CompanionFocusHandoffOptions {
  getContext(): CompanionFocusContext;
  getFurniture(): FocusFurniture | undefined;
  /** The ambient mode's entry. */
  enter(request: FocusRequest): Entered;
  /** Its hidden flag cancels a waiting request. */
  events?: Document;
}

type Options = Required<CompanionFocusHandoffOptions>;

const PATIENCE_MS = 20_000;
const FINISH_FIRST = "请先完成当前操作";
const ROOM = [
  "root",
  "geometryRoot",
  "camera",
  "loadGeneration",
  "roomRevision",
  "identityEpoch",
] as const;

const isOpen = ({ active, busy, cameraOwned }: FurnitureTransition) =>
  active || busy || cameraOwned;
const isSettled = (state?: FurnitureTransition) =>
  !state || !(isOpen(state) || state.returnRecovery);

/** A test that holds while room, furniture session and target are the ones of this moment. */
function pinScene(options: Options, furniture: FocusFurniture, { interaction }: FocusRequest) {
  const [room, session] = [options.getContext(), furniture.transitionSnapshot()];
  const anyResident = interaction?.person && interaction.current;
  return () => {
    try {
      const [now, state] = [options.getContext(), furniture.transitionSnapshot()];
      return (
        !options.events.hidden &&
        options.getFurniture() === furniture &&
        now.canPrepare &&
        ROOM.every((field) => now[field] === room[field]) &&
        state.generation === session.generation &&
        state.selectionEpoch === session.selectionEpoch &&
        !state.disposed &&
        (!state.owner || state.owner === session.owner) &&
        Boolean(anyResident || now.resident?.actor === room.resident?.actor) &&
        currentCompanionTarget(now, interaction)
      );
    } catch {
      return false;
    }
  };
}

/** Closes the furniture's session, waits until its camera is back, and then enters the focus. */
async function handOver(
  options: Options,
  furniture: FocusFurniture,
  request: FocusRequest,
  life: AbortController,
): Entered {
  const { signal } = life;
  const recipient = request.interaction ?? request.performance;
  const session = furniture.transitionSnapshot();
  const sameScene = pinScene(options, furniture, request);
  const valid = () => !signal.aborted && sameScene();
  const cancel = () => life.abort();
  const cancelled = new Promise((resolve) => signal.addEventListener("abort", resolve));
  let wake = () => {};

  function refuse(message: string) {
    if (valid()) recipient?.onFocusUnavailable?.(message);
    cancel();
    return false;
  }

  async function closeSession(): Promise<boolean> {
    if (!isOpen(session) || session.phase === "finishing" || session.phase === "leaving")
      return true;
    if ((await Promise.race([furniture.requestClose(), cancelled])) === true) return true;
    if (!valid() || !furniture.panelState()?.confirmation) return refuse(FINISH_FIRST);
    recipient?.onFocusDeferred?.();
    return false;
  }

  options.events.addEventListener("visibilitychange", () => valid() || cancel(), { signal });
  const unsubscribe = furniture.subscribeTransition(() => (valid() ? wake() : cancel()));
  const timer = setTimeout(refuse, PATIENCE_MS, "当前操作还未结束，请稍后重试");
  try {
    // Before the close, which can change the owner at once.
    recipient?.onFocusPending?.(cancel);
    if (!valid() || !(await closeSession())) return false;
    while (valid()) {
      const state = furniture.transitionSnapshot();
      if (isSettled(state) && options.getContext().ready) return options.enter(request);
      if (state.phase === "held") return refuse("请先退出当前操作");
      await Promise.race([
        new Promise<void>((resolve) => {
          wake = resolve;
        }),
        cancelled,
      ]);
    }
    return false;
  } catch {
    return refuse(FINISH_FIRST);
  } finally {
    clearTimeout(timer);
    unsubscribe();
    cancel();
  }
}

/** Gets the camera from an open piece of furniture before the ambient mode takes it for a focus. */
export function createCompanionFocusHandoff({
  events = document,
  ...rest
}: CompanionFocusHandoffOptions) {
  const options = { ...rest, events };
  let pending: AbortController | undefined;
  return {
    async enter(request: FocusRequest): Entered {
      pending?.abort();
      const furniture = options.getFurniture();
      if (!furniture || isSettled(furniture.transitionSnapshot())) return options.enter(request);
      const { canPrepare, root, bounds } = options.getContext();
      if (!canPrepare || !root || !bounds) return false;
      pending = new AbortController();
      return handOver(options, furniture, request, pending);
    },
    /** A waiting request ends with false, and its recipient is told nothing. */
    cancel: () => pending?.abort(),
  };
}
