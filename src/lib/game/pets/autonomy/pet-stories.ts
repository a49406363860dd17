/** Short scripts of motions that give a pet its character. */
import { motionsForPet } from "../catalog/pet-motions.ts";
import type { SceneActivity } from "../habitat/scene-activity-policy.ts";

export interface PetStoryDefinition {
  id: string;
  /** A looping motion is played `cycles` times. */
  steps: { id: string; cycles?: number }[];
}

/** A perch is a surface without room to sit or lie. */
export type PetStoryScope = "ground" | "surface" | "perch";

/**
 * By story id, what a place must allow, all of it: a nap needs both rest and sleep. A story that
 * isn't listed can be played at any place.
 */
const NEEDS: Record<string, readonly SceneActivity[]> = {
  "short-nap": ["rest", "sleep"],
  "rest-and-rise": ["rest"],
  "sit-and-look": ["sit"],
};

const story = (id: string, ...motions: string[]): PetStoryDefinition => ({
  id,
  steps: motions.map((motion) => ({ id: motion })),
});

/**
 * For the family `Sit` this gives `Sit_start`, `Sit_loop_2`, `Sit_end`, so the pet gets up again
 * by itself.
 */
const posed = (id: string, family: string) =>
  story(id, `${family}_start`, `${family}_loop_2`, `${family}_end`);

/**
 * Sleep is nested within lying, so each start has its end, in reverse order. The loop is
 * recognised by its id, which therefore must differ from the other four.
 */
function nap(lie: string, sleep: string, loop: string): PetStoryDefinition {
  const steps = [`${lie}_start`, `${sleep}_start`, loop, `${sleep}_end`, `${lie}_end`];
  return { id: "short-nap", steps: steps.map((id) => (id === loop ? { id, cycles: 3 } : { id })) };
}

function repertoire(isCat: boolean, scope: PetStoryScope, bark: string): PetStoryDefinition[] {
  const idles = (isCat ? [2, 3, 4, 5, 6, 7] : [2, 3, 4, 6, 7]).map((number) =>
    story(`observe:Idle_${number}`, `Idle_${number}`),
  );
  if (scope === "perch") return idles;
  // The named idles are spread between the longer stories below. This relies on at least three: a
  // cat has six and leaves three in `later`, another pet five and leaves two.
  const [first, second, third, ...later] = idles;
  const lie = isCat ? "Lie_belly" : "Lie";
  const sit = posed("sit-and-look", isCat ? "Sit" : "Sitting");
  const rest = posed("rest-and-rise", lie);
  if (scope === "surface") {
    const sleep = isCat
      ? nap(lie, "Lie_belly_sleep", "Lie_belly_sleep")
      : nap(lie, "Lie_Sleep", "Lie_Sleep_loop");
    return [sleep, sit, rest, first, second];
  }
  const shared = [first, story("scratch", "Scratching"), second, sit, third, rest, ...later];
  return isCat ? [story("groom", "Lick"), ...shared] : [...shared, story("greet", bark)];
}

/** Those that this pet has the motions and the room for. They are played in turn, in this order. */
export function petStories(
  id: string,
  scope: PetStoryScope = "ground",
  activities: readonly SceneActivity[] = ["stand", "sit", "rest", "sleep", "look"],
): PetStoryDefinition[] {
  // One unknown motion drops the whole story, so none breaks off halfway. A pet with neither
  // spelling of the bark has no `greet`.
  const known = new Set(motionsForPet(id).map((motion) => motion.id));
  return repertoire(id.startsWith("cat-"), scope, known.has("Bark") ? "Bark" : "bark").filter(
    ({ id, steps }) =>
      (NEEDS[id] ?? []).every((activity) => activities.includes(activity)) &&
      steps.every((step) => known.has(step.id)),
  );
}
