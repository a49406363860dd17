/** Admits the chair action for one resident in one light, and keeps its room view. No host makes one. */
import { isAbortError, throwIfAborted } from "../../../lib/abort.ts";
import type { Character } from "../../../lib/game/character/character.ts";
import { SIDES } from "../../../lib/game/character/character-rig.ts";
import { ui } from "../../../localization/ui-text.ts";
import { readLoadedRoomIdentity } from "../../room-files/loaded-room-identity.ts";
import { type AdaptiveRoom, preparePresenceRoom } from "../../room-model/presence-room.ts";
import type { RoomContext } from "../../room-model/room-context.ts";
import type { LightingSample } from "../../scene/light/lighting.ts";
import type { PresenceMotion } from "../contact-pose/motion-types.ts";
import type { ChairActionOptions } from "./chair-action.ts";
import {
  type ChairRoomOptions,
  type PreparedChair,
  prepareChair16Adapter,
} from "./chair-adapter.ts";
import { type ChairController, createChairEnvironmentController } from "./chair-controller.ts";
import { CAFE_CHAIR16 } from "./chair-port.ts";
import { loadChair16Resources } from "./chair-resources.ts";

/** The one resident whose reach the grips were tried with. */
export const CHAIR_ACTOR_SCOPE = Object.freeze({
  modelSha256: "4ed2e2465c481cb6f3b0eb6e94ab23a648eefbb1fd48314581d19d98194e3600",
  height: 1.66,
});

export interface ChairContext extends RoomContext {
  lightingState?: string;
  lightingSample?: Pick<LightingSample, "from" | "to" | "mix">;
  blocked?: boolean;
  furnitureBusy?: boolean;
}

export interface ChairActor {
  character: Character;
  motion: PresenceMotion;
  /** Of the bytes that the character was made from. */
  modelSha256: string;
}

export interface ChairRuntimeOptions {
  getContext(): ChairContext;
  getActor(): ChairActor | null | undefined;
  hasPets?(): boolean;
  room?: ChairRoomOptions;
  onChange?(): void;
  /** The room to live in after a run; null once the chair is back in its place for good. */
  onView?(view: AdaptiveRoom | null): void;
}

/** One load of one room with one resident. */
interface Scope {
  readonly abort: AbortController;
  isCurrent(): boolean;
  adapter?: PreparedChair | null;
  controller?: ChairController;
}

interface Runtime extends ChairRuntimeOptions {
  scope: Scope | null;
  reason: string | null;
  /** The chair or a view is being prepared. */
  preparing: boolean;
  disposed: boolean;
}

const IDLE = Object.freeze({
  moving: false,
  id: "idle",
  phase: "free",
  sleeping: false,
  reading: false,
  tired: false,
});
const NORMAL_ENDS = ["user-cancelled", "paused", "request-replaced", "cancelled"];
const TEMPORARY_OWNERS: readonly unknown[] = ["chair-context-blocked", "chair-other-owner"];
const MESSAGES = new Map<unknown, string>([
  ["chair-source-revision-unavailable", "这间房还没有可移动椅子的资源"],
  ["chair-pets-present", "宠物在场时暂不能移动椅子"],
  ["chair-lighting-unsupported", "椅子仅能在稳定夜景下移动"],
  ["no-supported-reachable-grip-retreat", "暂时走不到椅背后方，可先走到椅后再试"],
  ["actor-not-on-verified-floor", "当前位置还没有到椅后的安全路线"],
  ["chair-other-owner", "请先结束当前家具互动"],
  ["chair-context-blocked", "请先返回房间再移动椅子"],
  ["chair-actor-source-unverified", "这个人物暂不支持移动椅子"],
  ["chair-rig-unverified", "这个人物暂不支持移动椅子"],
]);
const LIMBS = ["Arm", "ForeArm", "Hand", "UpLeg", "Leg", "Foot"];
const BONES = ["Hips", "Spine", ...SIDES.flatMap((side) => LIMBS.map((limb) => side + limb))];

/** Whether the light is the chair's, with nothing of another blended in. */
export function pureChairNight({ lightingState, lightingSample }: ChairContext): boolean {
  const { state } = CAFE_CHAIR16;
  if (lightingState !== state || !lightingSample) return false;
  const { from, to, mix } = lightingSample;
  return mix >= 0 && mix <= 1 && (from === state || mix === 1) && (to === state || mix === 0);
}

/** The room with the moved chair, on which the resident's own routine never sits. */
async function buildChairView(
  context: RoomContext,
  { viewOptions }: PreparedChair,
  { root }: Character,
  signal?: AbortSignal,
): Promise<AdaptiveRoom> {
  const room = await preparePresenceRoom(context, root.position, { ...viewOptions, signal });
  throwIfAborted(signal);
  if (!room.graph.nodes.length) throw new Error("chair-full-room-unavailable");
  const isOther = (seat: { key: string } | null) => seat?.key !== CAFE_CHAIR16.key;
  const { anchors, relax, work } = room;
  return {
    ...room,
    anchors: { ...anchors, seats: anchors.seats.filter(isOther) },
    relax: isOther(relax) ? relax : null,
    work: isOther(work) ? work : null,
  };
}

const hasUsableRig = ({ disposed, height, bones }: Character) =>
  !disposed && height === CHAIR_ACTOR_SCOPE.height && BONES.every((name) => bones[name]);

/** Why the chair can't be moved now. Lasting reasons come first, so that none hides behind an owner. */
function gate({ getContext, getActor, hasPets }: Runtime): string | null {
  const [context, actor] = [getContext(), getActor()];
  if (!readLoadedRoomIdentity(context)?.modelSha256) return "chair-source-revision-unavailable";
  if (actor?.modelSha256 !== CHAIR_ACTOR_SCOPE.modelSha256) return "chair-actor-source-unverified";
  if (!hasUsableRig(actor.character)) return "chair-rig-unverified";
  if (hasPets?.()) return "chair-pets-present";
  if (!pureChairNight(context)) return "chair-lighting-unsupported";
  if (context.blocked) return "chair-context-blocked";
  return context.furnitureBusy ? "chair-other-owner" : null;
}

function notify(runtime: Runtime, reason: string | null): false {
  runtime.reason = reason;
  runtime.onChange?.();
  return false;
}

function retire(runtime: Runtime, reason: string | null): false {
  const { scope } = runtime;
  Object.assign(runtime, { scope: null, preparing: false });
  scope?.abort.abort();
  scope?.controller?.dispose();
  scope?.adapter?.dispose();
  if (scope?.controller) runtime.onView?.(null);
  return notify(runtime, reason);
}

function validate(runtime: Runtime): boolean {
  const { scope, disposed, reason } = runtime;
  if (disposed) return false;
  const refusal = gate(runtime);
  const isStale = scope && (!scope.isCurrent() || scope.adapter?.isCurrent() === false);
  if (isStale || (refusal && !TEMPORARY_OWNERS.includes(refusal))) {
    const why = refusal ?? "chair-context-changed";
    return scope || why !== reason ? retire(runtime, why) : false;
  }
  if (TEMPORARY_OWNERS.includes(reason) && !refusal) notify(runtime, null);
  return true;
}

/** Work that fails retires the scope; work whose scope was retired meanwhile changes nothing. */
async function prepare(runtime: Runtime, scope: Scope, work: () => Promise<void>): Promise<void> {
  runtime.preparing = true;
  runtime.onChange?.();
  try {
    await work();
  } catch (error) {
    const isFault = error instanceof Error && !isAbortError(error);
    if (runtime.scope === scope) retire(runtime, isFault ? error.message : "chair-context-changed");
  }
  if (runtime.scope !== scope) return;
  runtime.preparing = false;
  runtime.onChange?.();
}

function publishView(runtime: Runtime, scope: Scope, character: Character): Promise<void> {
  return prepare(runtime, scope, async () => {
    const context = runtime.getContext();
    const view = await buildChairView(context, scope.adapter!, character, scope.abort.signal);
    if (validate(runtime)) runtime.onView?.(view);
  });
}

function openScope(runtime: Runtime): Promise<void> {
  const { getContext, getActor } = runtime;
  const [context, { character, motion }] = [getContext(), getActor()!];
  const identity = readLoadedRoomIdentity(context);
  const isCurrent = () =>
    readLoadedRoomIdentity(getContext()) === identity &&
    getActor()?.character === character &&
    pureChairNight(getContext());
  const scope: Scope = { abort: new AbortController(), isCurrent };
  const options = { ...runtime.room, signal: scope.abort.signal, current: isCurrent };
  runtime.scope = scope;
  return prepare(runtime, scope, async () => {
    const resources = await loadChair16Resources(context, options);
    const adapter =
      resources && (await prepareChair16Adapter({ ...options, context, resources, character }));
    throwIfAborted(options.signal);
    if (!adapter) throw new Error("chair-source-revision-unavailable");
    scope.adapter = adapter;
    if (!adapter.room.graph.nodes.length) throw new Error("actor-not-on-verified-floor");
    scope.controller = createChairEnvironmentController({
      character,
      motion,
      adapter,
      onChange: ({ reason }) => notify(runtime, reason),
      onRoom: () => void publishView(runtime, scope, character),
    });
  });
}

const isBusy = ({ preparing, scope }: Runtime) =>
  preparing || scope?.controller?.snapshot().done === false;

/** Null while something stands in the way; the runtime's reason says what. */
async function idleController(runtime: Runtime): Promise<ChairController | null> {
  const isFree = () => {
    if (!validate(runtime) || isBusy(runtime)) return false;
    const owner = gate(runtime);
    return !owner || notify(runtime, owner);
  };
  if (!isFree()) return null;
  if (!runtime.scope) await openScope(runtime);
  return (runtime.scope && isFree() && runtime.scope?.controller) || null;
}

export function createChairRuntime(options: ChairRuntimeOptions) {
  const idle = { scope: null, reason: null, preparing: false, disposed: false };
  const runtime: Runtime = { ...options, ...idle };
  return {
    validate: () => validate(runtime),
    /** Answers whether the resident has set off. It must stand still until then. */
    async pull(pull?: Pick<ChairActionOptions, "pullDistance" | "target">): Promise<boolean> {
      const controller = await idleController(runtime);
      if (!controller) return false;
      const hasBegun = controller.start({ ...pull, pullOnly: true });
      return hasBegun || notify(runtime, "no-supported-reachable-grip-retreat");
    },
    sit: async () => (await (await idleController(runtime))?.sit()) ?? false,
    cancel: (reason?: string) => runtime.scope?.controller?.cancel(reason),
    /** Takes the place of the director's frame while the runtime is busy. */
    tick(dt: number, time: number) {
      if (!validate(runtime)) return IDLE;
      const { phase, done } = runtime.scope?.controller?.tick(dt, time) ?? { done: true };
      return done ? IDLE : { ...IDLE, moving: true, id: "chairMove", phase };
    },
    snapshot() {
      const { reason, preparing, scope } = runtime;
      const message = MESSAGES.get(reason);
      return {
        phase: preparing ? "preparing" : (scope?.controller?.snapshot().phase ?? "idle"),
        busy: isBusy(runtime),
        reason,
        error: reason && !NORMAL_ENDS.includes(reason) ? reason : null,
        message: message ? ui(message) : null,
      };
    },
    dispose(): void {
      if (!runtime.disposed) retire(runtime, null);
      runtime.disposed = true;
    },
  };
}
