// Not built yet: the resident and the pets. The signature is final, the object behind it shows nobody.
import type { Object3D } from "three";
import type { RoomEntry } from "../feed/plaza-rooms.ts";
import type { MovedInstance } from "../room-model/room-context.ts";
import type { TapPosition } from "../scene/scene-gestures.ts";
import type { PresenceContext } from "./presence-context.ts";

/** What a tap or a menu picked: a resident, a pet or a piece of furniture. Opaque to the home. */
export type InteractionTarget = Record<string, unknown>;
export type TapKind = "ground" | "scene";
/** Where a body part or a piece of furniture is busy; further fields belong to the host. */
export type BusyState = { busy: boolean };

export interface ResidentContext {
  /** The room root, or a copy of it in which furniture was moved. */
  geometryRoot?: Object3D;
  movedInstances?: readonly MovedInstance[];
  chairState?(): BusyState;
  bedState?(): BusyState;
}

export interface PetRevealStatus {
  loading: boolean;
  ready: boolean;
  requestedIds: string[];
  selectedIds: string[];
  error?: string;
}

export interface RoomPresenceOptions {
  movementPolicy?: "walk" | "artifact-first";
  humanAlgorithm?: "legacy" | "adaptive";
  viewport: HTMLElement;
  getContext(): PresenceContext;
  /** Asks for one paced frame of the room. */
  draw(): void;
  onPetsChange(): void;
  /** The resident's sounds of one frame; null while it rests. */
  onSoundFrame(frame: unknown): void;
  getEnvironmentActions(): unknown[];
  onCompanion(): void;
  onInteraction(target: InteractionTarget): void;
  onNote(): void;
  onDances(): void;
  getInlineDances(): unknown[];
  onBeforeCompanionAction(action: { kind: string }): void;
  onDanceFrame(frame: unknown): void;
  onGeometryViewChange(): void;
}

export interface RoomPresence {
  sync(): Promise<void>;
  detach(): void;
  pause(): void;
  /** Drops what is held for the next room; called while the scene is released. */
  trim(): void;
  beforeDraw(): void;
  beforeLightingChange(sample: { from: string; to: string; mix: number }): void;
  prepareReveal(options: {
    signal: AbortSignal;
    current(): boolean;
    deferPets: boolean;
  }): Promise<{ human: boolean; pets: boolean; petsDeferred: boolean }>;
  /** Whether a prepared resident was kept. */
  retireReveal(reason: string): boolean;
  canRetainReveal(): boolean;
  resumeBackgroundPets(): Promise<void>;
  petRevealStatus(): PetRevealStatus | undefined;
  retryPets(options: { signal: AbortSignal; current(): boolean }): Promise<PetRevealStatus>;
  /** Takes over what was fetched ahead for this room. */
  promoteNext(room: RoomEntry): boolean;
  prefetchNext(
    room: RoomEntry,
    options: { signal?: AbortSignal; rank?: number; remainingBytes?: number },
  ): Promise<{ status: string; bytes: number }>;
  prefetchSelected(): void;
  /** True when a resident or a pet took the tap. */
  interactActorAt(tap: TapPosition, onAccepted: (kind: TapKind) => void): boolean;
  interactAt(tap: TapPosition, onAccepted: (kind: TapKind) => void): boolean;
  commandFurniture(command: "relax" | "sleep" | "plant", anchorKey: string): boolean;
  releaseFurniture(): void;
  beginCompanion(options: Record<string, unknown>): unknown;
  tourContext(): ResidentContext;
  dispose(): void;
}

export function createRoomPresenceGroup(_options: RoomPresenceOptions): RoomPresence {
  const noPets = (): PetRevealStatus => ({
    loading: false,
    ready: true,
    requestedIds: [],
    selectedIds: [],
  });
  return {
    sync: async () => {},
    detach() {},
    pause() {},
    trim() {},
    beforeDraw() {},
    beforeLightingChange() {},
    prepareReveal: async () => ({ human: false, pets: false, petsDeferred: false }),
    retireReveal: () => false,
    canRetainReveal: () => true,
    resumeBackgroundPets: async () => {},
    petRevealStatus: noPets,
    retryPets: async () => noPets(),
    promoteNext: () => false,
    prefetchNext: async () => ({ status: "skipped", bytes: 0 }),
    prefetchSelected() {},
    interactActorAt: () => false,
    interactAt: () => false,
    commandFurniture: () => false,
    releaseFurniture() {},
    beginCompanion: () => null,
    tourContext: () => ({}),
    dispose() {},
  };
}
