/**
 * One attempt to bring a resident into a room. It takes no lock: after every wait it asks whether the
 * host has been detached since, whether the same room is shown, and whether it was aborted.
 */
import type { Box3, Object3D, PerspectiveCamera, Scene, Vector3, WebGLRenderer } from "three";
import { abortError, type LinkedAbort, linkAbort } from "../../../lib/abort.ts";
import { markStaticDisplayError } from "../../../localization/display-errors.ts";
import type { CharacterChoice } from "../../feed/room-cast.ts";
import type { OwnedRoomSemantics } from "../../room-files/owned-room-semantics.ts";
import type { ResidentRoom, RoomSemantics } from "../../room-model/resident-room.ts";
import type { PlacementOccupant, RoomContext } from "../../room-model/room-context.ts";
import type { Motion } from "../engines/engine-parts.ts";
import type { PublishedStartup } from "../engines/roads.ts";
import { characterKey } from "../host/choice.ts";
import type { Figure } from "../host/figure.ts";
import { type Host, isDisposed } from "../host/host.ts";
import type { PresenceContext } from "../presence-context.ts";
import { pageShown, type Stage, sameStage } from "../shown-stage.ts";

/** A resident in a room: the choice's key on its stage. */
export type Identity = Stage & { key: string };

export const sameIdentity = (one: Identity | undefined, other: Identity) =>
  one?.key === other.key && sameStage(one, other);

/** A host's start-ups, of which at most one is current. */
export interface Startups {
  /** Every detach raises it, and so retires whatever was begun before. */
  generation: number;
  /** The room whose resident is being started. */
  pending?: Object3D;
  /** Outlasts a finished start-up: its room goes on using it, until the next detach. */
  admission?: AbortController;
  running?: StartupRun;
  /** What a second `sync` for the same resident and room waits for. */
  joinable?: Identity & {
    operation: Promise<void>;
    ready: Promise<void>;
    starting: boolean;
    generation: number;
  };
  /** The automatic retries of one identity, and the failure that used them up. */
  retries?: Identity & { count: number; exhausted?: { error: string; detail: string } };
  /** For whom the last start-up ended for good, with a resident or without. */
  settled?: { root: Object3D; key: string };
}

export interface RoomOnStage extends PresenceContext {
  root: Object3D;
  bounds: Box3;
  scene: Scene;
  renderer: WebGLRenderer;
  camera: PerspectiveCamera;
}

export const isOnStage = (context: PresenceContext): context is RoomOnStage =>
  Boolean(context.root && context.bounds && context.scene && context.renderer && context.camera);

/** Overlapped work never rejects unobserved: whoever needs its result calls it. */
export type Outcome<T> = Promise<() => T>;

export const overlap = <T>(work: () => Promise<T>): Outcome<T> =>
  Promise.resolve()
    .then(work)
    .then(
      (value) => () => value,
      (error: unknown) => () => {
        throw error;
      },
    );

export function gate() {
  let open!: () => void;
  const opened = new Promise<void>((resolve) => {
    open = resolve;
  });
  return { opened, open };
}

export interface StartupRun {
  readonly host: Host;
  /** As it was at the start. */
  readonly context: RoomOnStage;
  readonly choice: CharacterChoice;
  readonly key: string;
  /** The host's generation that it belongs to. */
  readonly token: number;
  readonly signal: AbortSignal;
  readonly gl: ReturnType<WebGLRenderer["getContext"]>;
  /** Opens at the commit, or else at the end. */
  readonly ready: ReturnType<typeof gate>;
  readonly done: ReturnType<typeof gate>;
  /** Run when it ends, however it ends. */
  readonly releases: (() => void)[];
  /** The same room is shown, and admits actors. */
  currentSourceOwner(): boolean;
  /** That, on the same living GPU context. Enough for work on the floor. */
  currentNavigationOwner(): boolean;
  /** That, and no panel covers the room. Needed for work on the actor. */
  currentOwner(): boolean;
  check(): void;

  /** Whose fault a failure is. */
  stage: "resources" | "placement" | "actor-setup" | "semantics" | "navigation";
  /** It ended with a resident, or with the knowledge that there is no place for one. */
  finished: boolean;
  retry: boolean;
  petsOverlap: boolean;
  occupants?: () => readonly PlacementOccupant[];
  semantics?: OwnedRoomSemantics<RoomContext, RoomSemantics>;
  published?: PublishedStartup;
  /** Replaced when the spawn changes. */
  navigationOwner: LinkedAbort;
  navigation?: { point: Vector3; startedAt: number; room: Outcome<ResidentRoom> };
  /** The run's own, until the commit hands them to the resident. */
  candidate?: { figure: Figure; motion?: Motion };
}

/** The shown room as its builders know it, which is by its id. */
export function liveRoom({ options }: Host): PresenceContext {
  const context = options.getContext();
  return { ...context, roomId: context.roomId ?? options.viewport.dataset.roomId };
}

const SCENE_CHANGED = "人物加载场景已变化";

/** Takes the host over; it must just have been detached. */
export function beginRun(host: Host, context: RoomOnStage, choice: CharacterChoice): StartupRun {
  const { startup, options } = host;
  const { renderer } = context;
  const admission = new AbortController();
  const { signal } = admission;
  const token = startup.generation;
  const gl = renderer.getContext();
  const lose = () => admission.abort(abortError("人物加载上下文已丢失"));
  renderer.domElement.addEventListener("webglcontextlost", lose);

  function currentSourceOwner(live = options.getContext()) {
    const current = token === startup.generation && !isDisposed(host) && pageShown();
    return current && sameStage(live, context) && !live.presenceBlocked;
  }
  const sameGpu = () => renderer.getContext() === gl && !gl.isContextLost();
  function currentOwner(live = options.getContext()) {
    return currentSourceOwner(live) && !live.blocked && sameGpu();
  }

  const run: StartupRun = {
    host,
    context,
    choice,
    key: characterKey(choice),
    token,
    signal,
    gl,
    ready: gate(),
    done: gate(),
    releases: [() => renderer.domElement.removeEventListener("webglcontextlost", lose)],
    currentSourceOwner: () => currentSourceOwner(),
    currentNavigationOwner: () => currentSourceOwner() && sameGpu(),
    currentOwner: () => currentOwner(),
    check() {
      signal.throwIfAborted();
      if (!currentOwner()) throw markStaticDisplayError(abortError(SCENE_CHANGED), SCENE_CHANGED);
    },
    stage: "resources",
    finished: false,
    retry: false,
    petsOverlap: false,
    navigationOwner: linkAbort(signal),
  };
  startup.pending = context.root;
  startup.admission = admission;
  startup.running = run;
  return run;
}

/** Waits for overlapped work; a lost owner goes before that work's own failure. */
export async function take<T>(run: StartupRun, outcome: Outcome<T>): Promise<T> {
  const result = await outcome;
  run.check();
  return result();
}

/** Ends a start-up that has found no place to stand. */
export function noClearFloor(run: StartupRun, reason = "no-clear-floor") {
  run.host.status.set("presence", "no-clear-floor");
  run.host.status.set("presenceError", reason);
  run.finished = true;
}

/** The resident that is shown is the chosen one, and was prepared for exactly this stage. */
export function preparedHumanForReveal(
  host: Host,
  context: Stage = host.options.getContext(),
  allowHidden = false,
): boolean {
  const { resident } = host;
  if (!resident || isDisposed(host) || !(allowHidden || pageShown())) return false;
  const { character, stage, choice } = resident;
  return (
    !character.disposed &&
    character.root.parent === context.scene &&
    sameStage(stage, context) &&
    characterKey(choice) === host.choice.selectedKey() &&
    host.status.get("presence") === "ready" &&
    !context.renderer?.getContext().isContextLost()
  );
}

/** The pets wait while the resident of the shown room, or its seats, are still to come. */
export function deferPetLoading({ options, choice, resident, startup }: Host): boolean {
  const { root } = options.getContext();
  const key = choice.selectedKey();
  if (!key) return false;
  if (resident && resident.stage.root === root && characterKey(resident.choice) === key)
    return resident.seatsFollow;
  const { pending, settled } = startup;
  return pending !== undefined || settled?.root !== root || settled?.key !== key;
}
