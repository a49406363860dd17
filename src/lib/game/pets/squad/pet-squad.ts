/** The door of this folder: the pets of one room, at most three, which keep out of each other's way. */
import type { Box3, Object3D, Raycaster, Vector3 } from "three";
import type { PetBehavior, PetGait, PetSnapshot, PetState } from "../actor/pet-actor.ts";
import { createPetAutonomy, type PetAutonomyInfo } from "../autonomy/pet-autonomy.ts";
import type { PetDanceCue } from "../autonomy/pet-dance.ts";
import { emptyPetState, type PetChoice, petCatalog } from "../catalog/pet-catalog.ts";
import { groundDistance, type PetPoint } from "../ground/ground-step.ts";
import type { PetContact } from "../habitat/pet-habitat.ts";
import { petPlacementOccupants } from "./pet-placement-occupancy.ts";
import { dropSlot, retryOptionalResource, setSelection } from "./squad-selection.ts";
import type { PetSquadOptions, SquadState } from "./squad-state.ts";

export type { PetSquadOptions };

export interface PetSquadMember extends PetSnapshot {
  autonomy?: PetAutonomyInfo;
}

/** Its own fields are those of the target, or else of the first pet. */
export interface PetSquadState extends PetState {
  selectedIds: string[];
  pendingIds: string[];
  members: PetSquadMember[];
}

/** Metres from the dancer within which a pet belongs in the picture. */
const DANCE_FRAME = { reach: 2.8, rise: 1.5 };

function membersOf({ slots, autonomy }: SquadState): PetSquadMember[] {
  return Array.from(slots, ([id, { actor }]) => {
    const member: PetSquadMember = actor.getState();
    member.autonomy = autonomy.getState(id);
    if (member.autonomy?.mode === "auto") member.behavior = "auto";
    return member;
  });
}

function getState(squad: SquadState): PetSquadState {
  const members = membersOf(squad);
  const loaded = members.filter(({ selectedId }) => selectedId);
  const head = loaded.find(({ selectedId }) => selectedId === squad.target) ?? loaded[0];
  return {
    ...(head ?? emptyPetState()),
    ...squad.failure,
    selectedIds: members.flatMap(({ selectedId }) => selectedId ?? []),
    pendingIds: members.flatMap(({ pendingId }) => pendingId ?? []),
    members,
  };
}

function dancePetFrames({ cue, slots, autonomy }: SquadState): { id: string; bounds: Box3 }[] {
  const isNear = (point?: PetPoint) =>
    cue &&
    point &&
    groundDistance(point, cue.anchor) <= DANCE_FRAME.reach &&
    Math.abs(point.y - cue.anchor.y) <= DANCE_FRAME.rise;
  return autonomy.danceParticipants().flatMap((id) => {
    const actor = slots.get(id)?.actor;
    const frame = isNear(actor?.getPosition()) && actor?.getFocusFrame();
    return frame ? { id, bounds: frame.bounds } : [];
  });
}

/** The nearest pet on the ray becomes the target. */
function hitTest(squad: SquadState, ray: Raycaster): number | null {
  let nearest: number | null = null;
  for (const [id, { actor }] of squad.slots) {
    const distance = actor.hitTest(ray);
    if (distance === null || (nearest !== null && distance >= nearest)) continue;
    nearest = distance;
    squad.target = id;
  }
  return nearest;
}

function createCommands(squad: SquadState) {
  const { autonomy, slots } = squad;
  function focus(id: string): void {
    if (slots.get(id)?.actor.getPosition()) squad.target = id;
  }
  return {
    focus,
    react: autonomy.react,
    moveTo(id: string, point: PetPoint, gait?: PetGait): Promise<boolean> {
      focus(id);
      return autonomy.moveTo(id, point, gait);
    },
    async playMotion(motionId: string): Promise<void> {
      if (squad.target) await autonomy.playMotion(squad.target, motionId);
    },
    stopMotion(): void {
      if (squad.target) autonomy.stopMotion(squad.target);
    },
    setBehavior(behavior: PetBehavior): void {
      if (squad.target) autonomy.setBehavior(squad.target, behavior);
    },
  };
}

export type PetSquad = ReturnType<typeof createPetSquad>;

/** `anchor` is the point around which new pets look for a place. */
export function createPetSquad(
  scene: Object3D,
  contact: PetContact,
  anchor: () => Vector3,
  choices: readonly PetChoice[] = petCatalog,
  options: PetSquadOptions = {},
) {
  const squad: SquadState = {
    scene,
    contact,
    anchor,
    choices,
    options,
    autonomy: createPetAutonomy(options.autonomy),
    slots: new Map(),
    desiredIds: [],
    failedResources: new Set(),
    generation: 0,
    disposed: false,
  };
  const { slots, autonomy } = squad;
  return {
    ...createCommands(squad),
    setSelection: (ids: readonly string[]) => setSelection(squad, ids),
    /** Adds the pet, or takes it out if it is there. Null takes all out. */
    select(id: string | null): Promise<void> {
      const others = [...slots.keys()].filter((each) => each !== id);
      if (id === null) return setSelection(squad, []);
      return setSelection(squad, slots.has(id) ? others : [...others, id]);
    },
    retryOptionalResource: (path: string) => retryOptionalResource(squad, path),
    getState: () => getState(squad),
    /** The members without their autonomy, for those who ask in every frame. */
    getSnapshots: () => Array.from(slots.values(), ({ actor }) => actor.getState()),
    /** Whether any pet stands in the room. */
    hasPets: () => [...slots.values()].some(({ actor }) => actor.getPosition()),
    getPlacementOccupants() {
      if (squad.disposed) throw new Error("pet-placement-owner-retired");
      return petPlacementOccupants(membersOf(squad), choices, autonomy.getReservation);
    },
    getFocusFrame: (id: string) => slots.get(id)?.actor.getFocusFrame() ?? null,
    dancePetFrames: () => dancePetFrames(squad),
    hitTest: (ray: Raycaster) => hitTest(squad, ray),
    update(dt: number, lightingPosition: number, cue?: PetDanceCue | null): void {
      squad.cue = cue ?? undefined;
      for (const { actor } of slots.values()) actor.update(dt, lightingPosition);
      autonomy.update(dt, cue);
    },
    updateLighting(lightingPosition: number): void {
      for (const { actor } of slots.values()) actor.updateLighting(lightingPosition);
    },
    dispose(): void {
      squad.disposed = true;
      squad.generation += 1;
      autonomy.dispose();
      for (const id of slots.keys()) dropSlot(squad, id);
    },
  };
}
