/** The one state of a room's pets. The other modules of this folder are routines over it. */
import { abortError } from "../../../lib/abort.ts";
import type { PetChoice } from "../../../lib/game/pets/catalog/pet-catalog.ts";
import type { PetHabitat } from "../../../lib/game/pets/habitat/pet-habitat.ts";
import type { PetActivityMap } from "../../../lib/game/pets/habitat/surface-discovery.ts";
import type { PetSquad } from "../../../lib/game/pets/squad/pet-squad.ts";
import type {
  createPresenceLoadingDiagnostics,
  StageObserver,
} from "../diagnostics/presence-loading-diagnostics.ts";
import type { PresenceContext } from "../presence-context.ts";
import type { PresenceReactionGate } from "../reaction-gate.ts";
import { resolveScenePetIds } from "../scene-pet-selection.ts";
import { pageShown, type Stage } from "../shown-stage.ts";
import type { PetModelByteCache } from "./bytes/pet-model-byte-cache.ts";
import type { PetModelPreparation } from "./bytes/pet-model-preparation.ts";
import type { PetFootprintDiagnostics } from "./pet-footprint-diagnostics.ts";
import type { DeferredReveal, Owned, RoomPetsOptions } from "./pet-records.ts";
import type { PetRuntime } from "./pet-runtime-import.ts";
import type { PetPlacementPreparation } from "./placement/pet-placement-preparation.ts";
import type { PublishedPetSpawn } from "./placement/published-pet-spawn.ts";

/** One load of one room, whatever canvas shows it. */
export type RoomLoad = Pick<PresenceContext, "root" | "scene" | "loadGeneration">;

/** A room's geometry as its pets meet it. */
export interface RoomHabitat {
  habitat: PetHabitat;
  batch<Result>(query: () => Result): Result;
}

export interface Attachment {
  readonly room: RoomLoad;
  readonly squad: PetSquad;
  readonly runtime: PetRuntime;
  readonly batch: RoomHabitat["batch"];
}

export interface RevealOwner extends DeferredReveal {
  readonly stage: Stage;
  readonly key: string;
  /** Set by its promotion. */
  currentHuman?(): boolean;
  /** That of the load which serves this reveal. */
  initialGeneration?: number;
  /** That load has ended; later pets don't wait. */
  initialSettled: boolean;
  /** Resolves after the room's first real draw, and rejects when the owner is retired. */
  readonly foreground: Promise<void>;
  /** Retires it, or opens the foreground, when the time has come. */
  refresh(): void;
}

/** A load that runs under the room's cover while the resident is still starting. */
export interface DetachedPreparation {
  reveal?: RevealOwner;
  /** That of its load. */
  generation?: number;
  /** The resident stands, and this preparation still owns the room. */
  readonly ready: Promise<void>;
  current(): boolean;
  /** From now on the resident's start-up may end without ending it. */
  promote(): void;
  /** With `detach`, its pets go too. */
  retire(options?: { detach?: boolean }): void;
}

/** The early read of the models of one selection in one room. */
export interface RawAssets {
  readonly room: RoomLoad;
  readonly key: string;
  readonly life: AbortController;
  assets?: PetModelPreparation;
  readonly ready: Promise<PetRuntime>;
}

export interface NextRoom {
  readonly owner: object;
  readonly roomId: string;
  promoted: boolean;
  readonly assets: PetModelPreparation;
}

/** One attempt to bring pets into a room. */
export interface PetLoad extends Owned {
  readonly context: PresenceContext;
  readonly key: string;
  /** The controller's generation at its start. */
  readonly token: number;
  readonly prepared?: DetachedPreparation;
}

export interface Controller {
  readonly options: RoomPetsOptions;
  readonly dataset: DOMStringMap;
  readonly life: AbortController;
  readonly byteCache: PetModelByteCache;
  readonly placement: PetPlacementPreparation;
  readonly publishedSpawn: PublishedPetSpawn;
  readonly reactions: PresenceReactionGate;
  readonly footprints: PetFootprintDiagnostics;
  /** Only under `?presenceTasks`. */
  readonly diagnostics: ReturnType<typeof createPresenceLoadingDiagnostics>;
  readonly stages?: StageObserver;

  /** Grows with every detaching; work that began under an older one is dropped. */
  generation: number;
  /** The catalogue with the names that the room's author gave. Empty before the first load. */
  choices: readonly PetChoice[];
  /** The selection that the squad holds or is loading. */
  desiredKey: string;
  pending?: RoomLoad;
  loadAbort?: AbortController;
  /** Loads and reselections in flight, each with its generation. */
  readonly loads: Map<Promise<unknown>, number>;
  ground?: RoomHabitat;
  attachment?: Attachment;
  /** The last load failed before there was a squad: no pet is in anybody's way. */
  settledEmpty?: PetLoad;
  lastReportMs: number;
  reportedMap?: PetActivityMap;

  reveal?: RevealOwner;
  detached?: DetachedPreparation;
  readonly coveredWarmups: Map<Promise<unknown>, Stage>;
  raw?: RawAssets;
  rawSerial: number;
  next?: NextRoom;
}

export const isDisposed = ({ life }: Controller) => life.signal.aborted;

export const sameRoom = (one: RoomLoad | undefined, other: RoomLoad) =>
  one !== undefined &&
  one.root === other.root &&
  one.scene === other.scene &&
  one.loadGeneration === other.loadGeneration;

/** Work for the pets may go on in this context. */
export const isOpen = (pets: Controller, { blocked, presenceBlocked }: PresenceContext) =>
  !isDisposed(pets) && pageShown() && !blocked && !presenceBlocked;

/** The same, and the live context is still this room. */
export function ownsRoom(pets: Controller, room: RoomLoad): boolean {
  const live = pets.options.getContext();
  return isOpen(pets, live) && sameRoom(room, live);
}

/** The resident goes first, unless it has let the pets prepare beside it. */
export const isDeferred = ({ options, detached }: Controller) =>
  options.deferLoading?.() === true && !detached?.current();

/** Not checked against the catalogue, which may not be loaded yet. */
export const requestedIds = ({ options }: Controller) =>
  resolveScenePetIds(options.getContext().room);

export const selectionKey = (pets: Controller) => requestedIds(pets).join("|");

export const isInFlight = ({ loads, generation }: Controller) =>
  [...loads.values()].includes(generation);

/** The squad, if it belongs to this context. */
export const squadIn = ({ attachment }: Controller, context: RoomLoad) =>
  sameRoom(attachment?.room, context) ? attachment?.squad : undefined;

/** Throws the signal's reason, or an `AbortError` with this message, once the owner is gone. */
export function checkOwner({ signal, current }: Owned, message: string): void {
  signal.throwIfAborted();
  if (!current()) throw abortError(message);
}
