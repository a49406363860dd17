/** The door of this folder: one pet in a room, and all that can be asked of it. */
import type { Object3D, Raycaster, Vector3 } from "three";
import type { Triple } from "../../../numbers.ts";
import { type PetChoice, petCatalog } from "../catalog/pet-catalog.ts";
import { copyPoint, type PetPoint } from "../ground/ground-step.ts";
import type { PetJumpPlan } from "../ground/jump-arc.ts";
import type { PetFootprintProfile } from "../model/footprint.ts";
import { hitPet, type PetFocusFrame } from "../model/pet-bounds.ts";
import {
  type ActorState,
  createActorState,
  isLive,
  type LoadedPet,
  type PetActorOptions,
  type PetBehavior,
  type PetGait,
  type PetNativeContact,
  type PetReverseDiagnostics,
  type PetReverseGait,
  type PetState,
  type PetTravel,
} from "./actor-state.ts";
import { NO_REVERSE, reverseOf } from "./backward.ts";
import { cancelTravel, release } from "./cancel.ts";
import { update, updateLighting } from "./frame.ts";
import { jumpTo } from "./jump.ts";
import { playMotion, reactionMotion, stopMotion } from "./motion.ts";
import { retryOptionalResource } from "./pet-files.ts";
import { prepareRest } from "./pose.ts";
import { select } from "./selection.ts";
import { movePath, moveTo } from "./travel.ts";
import { facePoint } from "./turn.ts";

export type { PetActorOptions, PetBehavior, PetGait, PetNativeContact, PetState, PetTravel };

export interface PetSnapshot
  extends PetState,
    Partial<Pick<LoadedPet, "footprintProfile" | "footprintReason" | "spawnAdmission">> {
  /** Seconds since the motion started. */
  motionTime?: number;
  position?: Triple;
  yaw: number;
  /** Metres travelled, horizontally. */
  distance: number;
  blocked: boolean;
  arrived: boolean;
  travel: PetTravel;
  reverseAvailable: boolean;
  reverseMode: PetReverseGait["mode"] | null;
  reverseUnavailableReason: string | null;
  reverseDiagnostics: Readonly<PetReverseDiagnostics>;
}

/** Without a model, commands do nothing and answer false or null. */
export interface PetActor {
  select(id: string | null): Promise<void>;
  retryOptionalResource(path: string): Promise<boolean>;
  /** The file for want of which the latest selection failed. */
  getResourceRecoveryPath(): string | null;
  /** `atmosphere` is 0 by day, 1 in the evening and 2 at night. */
  update(dt: number, atmosphere: number): void;
  updateLighting(atmosphere: number): void;
  playMotion(id: string): Promise<void>;
  stopMotion(): void;
  reactionMotion(): string | null;
  hitTest(raycaster: Raycaster): number | null;
  getFocusFrame(): PetFocusFrame | null;
  /** Answers whether the pet sets out; `travel.status` tells how it ends. */
  moveTo(target: PetPoint, speed?: PetGait, options?: { reverse?: boolean }): boolean;
  movePath(points: readonly PetPoint[], speed?: PetGait): boolean;
  jumpTo(plan: PetJumpPlan): Promise<boolean>;
  cancelTravel(): void;
  facePoint(point: PetPoint): void;
  setBehavior(behavior: PetBehavior): void;
  getState(): PetSnapshot;
  /** These two copy nothing, for those who ask at every probe. The position is the live one. */
  getPosition(): Readonly<PetPoint> | undefined;
  getFootprintProfile(): PetFootprintProfile | null;
  dispose(): void;
}

/** Taken several times in a frame, and a spread of the state would make it many times dearer. */
function snapshot(pet: ActorState): PetSnapshot {
  const { state, actor, travel } = pet;
  const { gait, diagnostics } = actor ? reverseOf(actor) : NO_REVERSE;
  return {
    selectedId: state.selectedId,
    pendingId: state.pendingId,
    behavior: state.behavior,
    behaviors: state.behaviors,
    loadMs: state.loadMs,
    bytes: state.bytes,
    triangles: state.triangles,
    clip: state.clip,
    motionId: state.motionId,
    motionSequence: state.motionSequence,
    pendingMotion: state.pendingMotion,
    motionPlaying: state.motionPlaying,
    error: state.error,
    errorSource: state.error ? state.errorSource : undefined,
    motionTime: state.motionId ? pet.motionElapsed : undefined,
    position: actor ? pet.position.toArray() : undefined,
    distance: pet.distance,
    blocked: pet.blocked,
    yaw: pet.heading,
    footprintProfile: actor?.footprintProfile,
    footprintReason: actor?.footprintReason,
    spawnAdmission: actor?.spawnAdmission,
    reverseAvailable: gait !== null,
    reverseMode: gait?.mode ?? null,
    reverseUnavailableReason: diagnostics.reason,
    reverseDiagnostics: diagnostics,
    arrived: travel.status === "arrived",
    travel: travel.target ? { ...travel, target: copyPoint(travel.target) } : { ...travel },
  };
}

/** `anchor` is where the search for a place begins, and what the behaviour "follow" keeps near. */
export function createPets(
  scene: Object3D,
  nativeContact: PetNativeContact,
  anchor: () => Vector3,
  choices: readonly PetChoice[] = petCatalog,
  options: PetActorOptions = {},
): PetActor {
  const pet = createActorState({ scene, nativeContact, anchor, choices, options });
  return {
    select: (id) => select(pet, id),
    retryOptionalResource: (path) => retryOptionalResource(pet, path),
    getResourceRecoveryPath: () =>
      pet.selectionRecovery?.current() ? pet.selectionRecovery.path : null,
    update(dt, atmosphere) {
      if (isLive(pet)) update(pet, dt, atmosphere);
    },
    updateLighting(atmosphere) {
      pet.isLitBeforeDraws = true;
      if (isLive(pet)) updateLighting(pet, atmosphere);
    },
    async playMotion(id) {
      if (isLive(pet)) await playMotion(pet, id);
    },
    stopMotion() {
      if (isLive(pet)) stopMotion(pet);
    },
    reactionMotion: () => (isLive(pet) ? reactionMotion(pet) : null),
    hitTest: (raycaster) => pet.actor && hitPet(pet.actor.root, raycaster),
    getFocusFrame: () =>
      pet.actor?.root.visible && pet.actor.root.parent ? pet.actor.focusFrame() : null,
    moveTo: (target, speed = "walk", { reverse = false } = {}) =>
      isLive(pet) && moveTo(pet, target, speed, reverse),
    movePath: (points, speed = "walk") => isLive(pet) && movePath(pet, points, speed),
    jumpTo: async (plan) => isLive(pet) && jumpTo(pet, plan),
    cancelTravel() {
      if (isLive(pet)) cancelTravel(pet);
    },
    facePoint(point) {
      if (isLive(pet)) facePoint(pet, point);
    },
    setBehavior(behavior) {
      if (isLive(pet)) prepareRest(pet, behavior);
    },
    getState: () => snapshot(pet),
    getPosition: () => (pet.actor ? pet.position : undefined),
    getFootprintProfile: () => pet.actor?.footprintProfile ?? null,
    dispose() {
      pet.disposed = true;
      pet.controller?.abort();
      release(pet);
    },
  };
}
