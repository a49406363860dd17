import { catTravel } from "../catalog/cat-motions.ts";
import { huskyTravel } from "../catalog/husky-motions.ts";
import type { PetMotion, PetMotionTravel } from "../catalog/motion-records.ts";
import type { PetChoice } from "../catalog/pet-catalog.ts";
import { petMotionTravel } from "../ground/motion-travel.ts";
import { sizeOfHeight } from "../ground/pet-size.ts";

export interface PetLocomotion {
  readonly bodyScale: number;
  /** What the speeds of the travel table are multiplied by. */
  readonly legScale: number;
  /** Metres a second. */
  readonly walkSpeed: number;
  readonly trotSpeed: number;
  readonly runSpeed: number;
}

/** A model's `userData.petLocomotion`. */
type AuthoredSpeeds = Partial<Record<"walkSpeed" | "trotSpeed" | "runSpeed", unknown>>;

/** The authored walk speed of legs that match the husky's table. */
const REFERENCE_WALK_SPEED = 0.30375;

export const petBodyScale = ({ height }: PetChoice) => sizeOfHeight(height);

export const isNativeCat = ({ motionLibrary }: PetChoice) => motionLibrary === "cat-native";

function within(authored: unknown, min: number, max: number): number | undefined {
  const speed = Number(authored);
  return speed >= min && speed <= max ? speed : undefined;
}

export function petLocomotion(choice: PetChoice, authored?: AuthoredSpeeds | null): PetLocomotion {
  const bodyScale = petBodyScale(choice);
  const walk = Number(authored?.walkSpeed);
  const dogLegs =
    Number.isFinite(walk) && walk > 0 ? walk / REFERENCE_WALK_SPEED : Math.sqrt(bodyScale);
  const legScale = isNativeCat(choice) ? 1 : dogLegs;
  const likeHusky = (id: string) => huskyTravel.get(id)!.speed * legScale;
  return {
    bodyScale,
    legScale,
    walkSpeed: within(walk, 0.1, 1) ?? 0.8 * Math.sqrt(bodyScale),
    trotSpeed: within(authored?.trotSpeed, 0.5, 3) ?? likeHusky("Trot_F_IP"),
    runSpeed: within(authored?.runSpeed, 0.5, 5) ?? likeHusky("Run_F_IP"),
  };
}

/** How one of its motions carries this pet, if it does. */
export function motionTravel(
  pet: PetLocomotion & { choice: PetChoice },
  { id, travel }: PetMotion,
): PetMotionTravel | null {
  if (travel) return travel;
  const native = (isNativeCat(pet.choice) ? catTravel : huskyTravel).get(id);
  const speeds = { walk: pet.walkSpeed, trot: pet.trotSpeed, run: pet.runSpeed };
  return petMotionTravel(id, speeds, native && { ...native, speed: native.speed * pet.legScale });
}
