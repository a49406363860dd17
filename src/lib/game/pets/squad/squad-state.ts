import type { Object3D, Vector3 } from "three";
import type { PetActor, PetActorOptions } from "../actor/pet-actor.ts";
import type { PetAutonomy } from "../autonomy/pet-autonomy.ts";
import type { PetDanceCue } from "../autonomy/pet-dance.ts";
import type { PetChoice } from "../catalog/pet-catalog.ts";
import { groundDistance, type PetPoint } from "../ground/ground-step.ts";
import { bodiesMeet, REFERENCE_HEIGHT } from "../ground/pet-size.ts";
import type { PetAutonomyEnvironment, PetContact } from "../habitat/pet-habitat.ts";
import type { PetFailure } from "../pet-errors.ts";

export interface PetSquadOptions extends PetActorOptions {
  autonomy?: Partial<PetAutonomyEnvironment>;
}

export interface Slot {
  readonly choice: PetChoice;
  readonly actor: PetActor;
  /** The room's contact query, with the other pets and the dancer in the way. */
  readonly contact: PetContact;
}

export interface SquadState {
  readonly scene: Object3D;
  readonly contact: PetContact;
  readonly anchor: () => Vector3;
  readonly choices: readonly PetChoice[];
  readonly options: PetSquadOptions;
  readonly autonomy: PetAutonomy;
  /** By pet id, in the order of their making. */
  readonly slots: Map<string, Slot>;
  desiredIds: readonly string[];
  cue?: PetDanceCue;
  /** The files for want of which pets of this selection are missing. */
  readonly failedResources: Set<string>;
  /** Of the last pet of this selection that failed. */
  failure?: PetFailure;
  /** The pet that commands without an id go to. */
  target?: string;
  generation: number;
  disposed: boolean;
}

/** A pet that the dance began too close to may stay there or move out, but not come nearer. */
function crowdsDancer(
  anchor: PetPoint,
  point: PetPoint,
  size: number,
  present?: PetPoint,
): boolean {
  const distance = groundDistance(anchor, point);
  if (Math.abs(anchor.y - point.y) >= 0.9 || distance >= 0.25 + 0.19 * size) return false;
  return !present || distance + 0.002 < groundDistance(anchor, present);
}

function meetsOthers({ slots, autonomy }: SquadState, id: string, point: PetPoint, size: number) {
  for (const [otherId, { choice, actor }] of slots) {
    const meets = (taken?: PetPoint) =>
      taken && bodiesMeet(point, REFERENCE_HEIGHT * size, taken, choice.height);
    if (otherId !== id && (meets(actor.getPosition()) || meets(autonomy.getReservation(otherId))))
      return true;
  }
  return false;
}

/** Arithmetic first: the room is only asked where nobody is in the way. */
export function blockingContact(squad: SquadState, id: string): PetContact {
  return (x, z, y, yaw, size = 1, profile = undefined, turn = false) => {
    const point = { x, y, z };
    const actor = squad.slots.get(id)?.actor;
    if (squad.cue && crowdsDancer(squad.cue.anchor, point, size, actor?.getPosition())) return null;
    if (meetsOthers(squad, id, point, size)) return null;
    const paws = profile === undefined ? actor?.getFootprintProfile() : profile;
    return squad.contact(x, z, y, yaw, size, paws, turn);
  };
}
