import { personFiles } from "../people/person-cache.ts";
import { PERSON_KEYS } from "../people/roster.ts";
import { sculptPets } from "../pets/publish-pets.ts";

/** Tests share people and pets. On a fresh checkout sculpting them takes longer than a test may. */
export default async function setup(): Promise<void> {
  const telling = setTimeout(console.log, 3_000, "Making people and pets: two minutes, once");
  await Promise.all([...PERSON_KEYS.map(personFiles), sculptPets()]);
  clearTimeout(telling);
}
