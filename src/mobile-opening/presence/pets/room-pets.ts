// Not built yet: the pets of a room. Every host gets the controller of a host without pets.
import type { Box3, Raycaster, Vector3 } from "three";
import type { CharacterLightingSample } from "../../../lib/game/character-lighting.ts";
import type { NextCompanionOwners } from "../../feed/next-companions.ts";
import type { PublishedStartup } from "../../published-floor/published-startup.ts";
import type { PresenceMenuTarget } from "../menu/menu-records.ts";
import type { PresenceContext } from "../presence-context.ts";
import type { PetSoundFrame } from "./pet-vocalization.ts";

export interface PetRevealStatus {
  loading: boolean;
  ready: boolean;
  requestedIds: string[];
  selectedIds: string[];
  error?: string | null;
}

/** The beat of a resident's dance, which the pets near `anchor` follow. */
export interface PetDanceCue {
  id: string;
  elapsed: number;
  beat: number;
  anchor: Vector3;
  reducedMotion: boolean;
}

export interface PetInteraction extends PresenceMenuTarget {
  id: string;
  pet: true;
  /** Along the ray that picked it. */
  distance: number;
  current(): boolean;
  position(): Vector3 | null;
  moveTo(point: Vector3): Promise<boolean>;
}

/** Keeps the pets back until the room has been drawn with its resident. */
export interface DeferredReveal {
  current(): boolean;
  retire(): void;
}

interface Owned {
  signal: AbortSignal;
  current(): boolean;
}

/** None of these is called while the controller is being made. */
export interface RoomPetsOptions {
  enabled: boolean;
  viewport: HTMLElement;
  getContext(): PresenceContext;
  getHuman(): Vector3 | undefined;
  getCharacterLighting(): CharacterLightingSample | undefined;
  /** Asked before a load starts; true while the resident goes first. */
  deferLoading(): boolean;
  onChange(): void;
  onSoundFrame(frame: PetSoundFrame): void;
}

type NextPets = NextCompanionOwners["pets"];

export interface RoomPets extends NextPets {
  /** At least one pet is in the shown room. */
  readonly active: boolean;
  update(dt: number, lightingPosition: number, danceCue?: PetDanceCue): void;
  beforeDraw(lightingPosition: number): void;
  sync(options?: { retryFailed?: boolean; resumeCancelled?: boolean }): Promise<void>;
  revealStatus(): PetRevealStatus;
  canRetainReveal(context: PresenceContext): boolean;
  isRevealDeferred(): boolean;
  /** The open one again while it is current. */
  beginDeferredReveal(): DeferredReveal;
  promoteDeferredReveal(reveal: DeferredReveal, currentHuman: () => boolean): Promise<void>;
  drainLoading(): Promise<void> | undefined;
  preparePlacement(point: Vector3, owner: Owned & { publishedStartup?: PublishedStartup }): void;
  /** Work without the GPU, which goes on there once `ready` has resolved. */
  prepareDetached(owner: Owned & { ready: Promise<void> }): Promise<unknown> | undefined;
  furnitureAvailabilityRevision?(): number;
  dancePetFrames?(): { id: string; bounds: Box3 }[];
  pick(ray: Raycaster, maxDistance: number): PetInteraction | null;
  /** Without an id, of the selected or the first pet. */
  interaction(id?: string): PetInteraction | null;
  detach(): void;
  dispose(): void;
}

export function createRoomPets(_options: RoomPetsOptions): RoomPets {
  return {
    active: false,
    update() {},
    beforeDraw() {},
    sync: async () => {},
    revealStatus: () => ({
      ready: true,
      loading: false,
      requestedIds: [],
      selectedIds: [],
      error: null,
    }),
    canRetainReveal: () => true,
    isRevealDeferred: () => false,
    beginDeferredReveal: () => ({ current: () => true, retire() {} }),
    promoteDeferredReveal: async () => {},
    drainLoading: () => undefined,
    preparePlacement() {},
    prepareDetached: () => undefined,
    pick: () => null,
    interaction: () => null,
    prefetchNext: async () => ({ status: "complete", bytes: 0 }),
    detach() {},
    dispose() {},
  };
}
