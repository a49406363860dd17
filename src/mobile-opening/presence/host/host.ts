/**
 * One host keeps one resident in whatever room is shown. This record lives with the page; a start-up
 * (`admission/`) lives for one attempt, and a `Resident` from its commit to its detach.
 */
import type { Object3D } from "three";
import type { StageFrame } from "../../../lib/game/motion/motion-definition.ts";
import type { createNextCompanionPreparation } from "../../feed/prefetch/next-companions.ts";
import type { Startups } from "../admission/startup-run.ts";
import type { PresenceFreeActivity } from "../commands/presence-free-activity.ts";
import type { PresenceDanceSession } from "../dance/presence-dance.ts";
import type { StageObserver } from "../diagnostics/presence-loading-diagnostics.ts";
import type { RouteInputDiagnostics } from "../diagnostics/published-route-input-diagnostics.ts";
import type { StartupTrace } from "../diagnostics/startup-trace.ts";
import type { Engine } from "../engines/engine.ts";
import type { Ground } from "../engines/legacy/ground.ts";
import type { Road } from "../engines/roads.ts";
import type { PresenceFrameLoop } from "../frame-loop.ts";
import type { PresenceActions } from "../menu/presence-actions.ts";
import type { PresenceHumanActions } from "../menu/presence-human-actions.ts";
import type { PetDanceCue, PetInteraction, RoomPets } from "../pets/room-pets.ts";
import type { RoomPresence, RoomPresenceOptions } from "../presence-operations.ts";
import type { PresenceReactionGate } from "../reaction-gate.ts";
import type { PresenceResourceOwner } from "../resources/presence-resource-owner.ts";
import { pageShown } from "../shown-stage.ts";
import type { ResidentChoice } from "./choice.ts";
import type { FrameStatistics } from "./frame-statistics.ts";
import type { RawPrefetch } from "./raw-prefetch.ts";
import type { Resident } from "./resident.ts";
import type { Speech } from "./speech.ts";
import type { PresenceStatus } from "./status.ts";

export interface Host {
  readonly options: RoomPresenceOptions;
  /** Runs a step in which all share one reading of the home's context. */
  withinFrame(step: () => void): void;
  readonly status: PresenceStatus;
  /** Ends with the host, and every listener with it. */
  readonly life: AbortController;
  readonly reducedMotion: MediaQueryList;
  readonly road: Road;
  readonly engine: Engine;
  readonly choice: ResidentChoice;
  readonly resources: PresenceResourceOwner;
  readonly prefetch: RawPrefetch;
  readonly nextCompanions: ReturnType<typeof createNextCompanionPreparation>;
  readonly startup: Startups;
  readonly pets: RoomPets;
  readonly loop: PresenceFrameLoop;
  readonly statistics: FrameStatistics;
  readonly speech: Speech;
  readonly reactions: PresenceReactionGate;
  readonly menu: PresenceActions;
  readonly catalogue: PresenceHumanActions;
  readonly dance: PresenceDanceSession;
  readonly freeActivity: PresenceFreeActivity;
  readonly ground: Ground;
  readonly actorHitAt: RoomPresence["actorHitAt"];
  /** These observe, and only under `?presenceTasks`. */
  readonly loading: StageObserver | undefined;
  readonly traceStartup: StartupTrace;
  readonly routeInputs: RouteInputDiagnostics;

  resident?: Resident;
  /** Seconds that have been animated. Cue, ring and dance keep this time, not the wall's. */
  time: number;
  /** Counts the changes of what furniture can be used. */
  furnitureRevision: number;
  /** The room whose exported lights were last used. */
  lightRigRoot?: Object3D;
  dancing?: { stage: StageFrame; petCue?: PetDanceCue };
  /** The pet that floor taps go to. Each move has a number, so that a late answer is dropped. */
  petMove: { sequence: number; selected?: { pet: PetInteraction; root?: Object3D } };
}

export const isDisposed = (host: Pick<Host, "life">) => host.life.signal.aborted;

/** Somebody is in the shown room, and the visitor sees it. */
export function visible(host: Host): boolean {
  const { options, resident, pets } = host;
  if (isDisposed(host) || !pageShown() || !(resident || pets.active)) return false;
  if (options.viewport.dataset.loadState !== "ready") return false;
  const { blocked, root } = options.getContext();
  return !blocked && (pets.active || resident?.stage.root === root);
}

export const animates = (host: Host) =>
  (host.resident?.director !== undefined || host.pets.active) && visible(host);

/** Draws the change, and keeps the frames coming. The loop itself asks whether it may run. */
export function changed(host: Pick<Host, "options" | "loop">) {
  host.options.draw();
  host.loop.start();
}

export const lightingPosition = ({ viewport }: RoomPresenceOptions) =>
  Number(viewport.dataset.lightingPosition) || 0;

export function sceneMinutes(options: RoomPresenceOptions): number {
  const minutes = Number(options.viewport.dataset.sceneMinutes);
  return Number.isFinite(minutes) ? minutes : options.sceneTime(lightingPosition(options)).minutes;
}
