/** Three pets in an odd home, left to themselves for ten minutes. */
import { Vector3 } from "three";
import { vi } from "vitest";
import { createRandom, pick } from "../../../../../sample-world/random.ts";
import { stubPetFiles } from "../../../../lib/game/pets/actor/test-pet.ts";
import { findPetChoice } from "../../../../lib/game/pets/catalog/pet-catalog.ts";
import type { PetSquadMember } from "../../../../lib/game/pets/squad/pet-squad.ts";
import { moveIn } from "../../../../lib/game/pets/testing/pets-at-home.ts";
import type { OddHome } from "./home.ts";
import type { Judge } from "./judge/judge.ts";

const CASTS = [
  ["cat-orange", "cat-tuxedo", "red-deer-husky"],
  ["cat-tabby", "red-deer-husky", "free-shiba_inu"],
  ["cat-white", "cat-black", "free-border_collie"],
];
const SECONDS = 600;
/** A pet that gets no further than this from one spot in so many seconds is stuck. */
const STUCK = { metres: 0.5, seconds: 120 };
/** Metres between two tests of a pet's place. */
const STRIDE = 0.15;

const placeOf = ({ position }: PetSquadMember) => new Vector3(...position!);

/** From its hips to its chest. */
function spineOf(pet: PetSquadMember): [Vector3, Vector3] {
  const { height } = findPetChoice(pet.selectedId)!;
  const forward = new Vector3(Math.sin(pet.yaw), 0, Math.cos(pet.yaw));
  const hips = placeOf(pet).addScaledVector(forward, -0.3 * height);
  hips.y += 0.6 * height;
  return [hips, hips.clone().addScaledVector(forward, 0.65 * height)];
}

export interface PetFinding {
  pet: string;
  /** What is wrong where it appears; absent where all is right. */
  arrival?: string;
  /** What is wrong later on. */
  life?: string;
}

/** `at` is where the resident stands. */
export async function keepPets(home: OddHome, judge: Judge, at: Vector3): Promise<PetFinding[]> {
  const cast = pick(createRandom(home.seed), CASTS);
  let end = () => {};
  stubPetFiles();
  try {
    const onEnd = (dispose: () => void) => {
      end = dispose;
    };
    const { squad, live } = await moveIn(home, cast, { seed: home.seed, at, onEnd });
    const { members } = squad.getState();
    const diaries = cast.map((pet) => {
      const member = members.find(({ selectedId }) => selectedId === pet);
      if (!member?.position) return { pet, arrival: member?.error ?? "doesn't come" };
      const arrival = judge.petStands(placeOf(member), spineOf(member));
      return { pet, arrival, spot: placeOf(member), tested: placeOf(member), since: 0 };
    });
    const findings: PetFinding[] = diaries.map(({ pet, arrival }) => ({ pet, arrival }));
    await live(SECONDS, (pets, elapsed) => {
      for (const pet of pets) {
        const which = cast.indexOf(pet.selectedId!);
        const [diary, finding, place] = [diaries[which], findings[which], placeOf(pet)];
        if (!diary.spot) continue;
        if (place.distanceTo(diary.tested) > STRIDE) {
          diary.tested = place;
          finding.life ??= judge.petRoams(place, spineOf(pet));
        }
        if (place.distanceTo(diary.spot) > STUCK.metres) {
          Object.assign(diary, { spot: place, since: elapsed });
        }
        if (elapsed - diary.since > STUCK.seconds) finding.life ??= "stays where it is";
      }
    });
    return findings;
  } finally {
    end();
    vi.unstubAllGlobals();
  }
}
