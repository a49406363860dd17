import { Vector3 } from "three";
import { isTriple } from "../../../numbers.ts";
import type { PetSnapshot } from "../actor/pet-actor.ts";
import type { PetChoice } from "../catalog/pet-catalog.ts";
import { finitePetPoint, type PetPoint } from "../ground/ground-step.ts";
import { BODY_MARGIN, bodyRadius } from "../ground/pet-size.ts";

/** An upright cylinder that a pet takes up, or with `reserved` is on its way to. */
export interface PetOccupant {
  id: string;
  kind: "pet";
  position: Vector3;
  radius: number;
  minY: number;
  maxY: number;
  reserved: boolean;
}

/** Throws rather than leave a pet out. */
export function petPlacementOccupants(
  members: readonly Pick<PetSnapshot, "selectedId" | "pendingId" | "position">[],
  choices: readonly PetChoice[],
  reservation: (id: string) => PetPoint | undefined,
): PetOccupant[] {
  return members.flatMap(({ selectedId: id, pendingId, position }) => {
    if (pendingId) throw new Error("pet-placement-pending");
    if (!id) return [];
    const height = choices.find((choice) => choice.id === id)?.height ?? 0;
    if (!(Number.isFinite(height) && height > 0))
      throw new Error("pet-placement-profile-unavailable");
    if (!isTriple(position)) throw new Error("pet-placement-position-unavailable");
    const occupant = ({ x, y, z }: PetPoint, reserved: boolean): PetOccupant => ({
      id,
      kind: "pet",
      position: new Vector3(x, y, z),
      radius: bodyRadius(height),
      minY: y - BODY_MARGIN,
      maxY: y + height + BODY_MARGIN,
      reserved,
    });
    const body = occupant(new Vector3(...position), false);
    const target = reservation(id);
    if (target === undefined) return [body];
    if (!finitePetPoint(target)) throw new Error("pet-placement-reservation-unavailable");
    return [body, occupant(target, true)];
  });
}
