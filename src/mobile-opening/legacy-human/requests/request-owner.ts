import type { Character } from "../../../lib/game/character/character.ts";
import type { ResidentRoom } from "../../room-model/resident-room.ts";

/** How a request finds whom it works for. Each may answer another one after any wait. */
export interface RequestHost<Driver> {
  getRoom(): ResidentRoom | null | undefined;
  getActor(): Character | null | undefined;
  getDirector(): Driver | null | undefined;
  /** Whether the resident is on screen. */
  active?(): boolean;
}

/** Room, body and driver as they were when some work began. */
export interface RequestOwner<Driver> {
  room: ResidentRoom;
  actor: Character;
  director: Driver;
  actorRoot: Character["root"];
  actorModel: Character["model"];
  actorRest: Character["rest"];
  actorBones: Character["bones"];
  actorHeight: number;
}

export const isActive = (host: RequestHost<unknown>) => host.active?.() ?? true;

/** Null unless all three are there. */
export function takeOwner<Driver>(host: RequestHost<Driver>): RequestOwner<Driver> | null {
  const [room, actor, director] = [host.getRoom(), host.getActor(), host.getDirector()];
  if (!room || !actor || !director) return null;
  return {
    room,
    actor,
    director,
    actorRoot: actor.root,
    actorModel: actor.model,
    actorRest: actor.rest,
    actorBones: actor.bones,
    actorHeight: actor.height,
  };
}

export function isSameOwner<Driver>(host: RequestHost<Driver>, owner: RequestOwner<Driver>) {
  const { actor } = owner;
  return (
    host.getRoom() === owner.room &&
    host.getActor() === actor &&
    host.getDirector() === owner.director &&
    actor.root === owner.actorRoot &&
    actor.model === owner.actorModel &&
    actor.rest === owner.actorRest &&
    actor.bones === owner.actorBones &&
    actor.height === owner.actorHeight
  );
}

export const isOwnerCurrent = <Driver>(host: RequestHost<Driver>, owner: RequestOwner<Driver>) =>
  isActive(host) && isSameOwner(host, owner) && owner.room.isCurrent?.() === true;
