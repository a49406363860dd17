/** Three pets left to themselves in each sample room. `PET_SEED=n` gives them other lives. */
import { DoubleSide, type Mesh, MeshBasicMaterial, type Object3D, Raycaster, Vector3 } from "three";
import { expect, test } from "vitest";
import { ROOM_KEYS, type RoomKey } from "../../../../../sample-world/rooms/index.ts";
import { servePetFiles } from "../actor/test-pet.ts";
import { findPetChoice } from "../catalog/pet-catalog.ts";
import type { PetSquadMember } from "../squad/pet-squad.ts";
import { moveIn } from "./pets-at-home.ts";

const SEED = Number(process.env.PET_SEED ?? 17);
const MINUTES = 30;
/** A pet that gets no further than this from one spot in so many seconds is stuck. */
const STUCK = { metres: 0.5, seconds: 120 };
/** They take the rooms in turn. Each has a test file of its own, so that they live side by side. */
const CASTS = {
  "two cats and a husky": ["cat-orange", "cat-tuxedo", "red-deer-husky"],
  "a cat and two dogs": ["cat-tabby", "red-deer-husky", "free-shiba_inu"],
  "two cats and a collie": ["cat-white", "cat-black", "free-border_collie"],
};

const heightOf = ({ selectedId }: PetSquadMember) => findPetChoice(selectedId)!.height;
const placeOf = ({ position }: PetSquadMember) => new Vector3(...position!);

/** A second opinion, by plain rays: what the line from a pet's hips to its chest runs through. */
function createSpineTest(room: Object3D) {
  const material = new MeshBasicMaterial({ side: DoubleSide });
  for (const mesh of room.getObjectsByProperty("isMesh", true)) (mesh as Mesh).material = material;
  return (pet: PetSquadMember) => {
    const height = heightOf(pet);
    const forward = new Vector3(Math.sin(pet.yaw), 0, Math.cos(pet.yaw));
    const hips = placeOf(pet).addScaledVector(forward, -0.3 * height);
    hips.y += 0.6 * height;
    return new Raycaster(hips, forward, 0, 0.65 * height).intersectObject(room)[0]?.object.userData;
  };
}

function overlap(a: PetSquadMember, b: PetSquadMember): boolean {
  const { x, y, z } = placeOf(b).sub(placeOf(a));
  return (
    y < heightOf(a) && -y < heightOf(b) && Math.hypot(x, z) < 0.45 * (heightOf(a) + heightOf(b))
  );
}

async function liveIn(room: RoomKey, cast: string[]): Promise<void> {
  const { root, squad, live, habitat } = await moveIn(room, cast, { seed: SEED });
  expect(squad.getState()).toMatchObject({ selectedIds: cast });
  const runsThrough = createSpineTest(root);
  const diaries = squad.getState().members.map((pet) => ({
    tested: placeOf(pet).setY(9),
    spot: placeOf(pet),
    since: 0,
    perch: undefined as string | undefined,
    cameDownFrom: new Set<string>(),
  }));
  const faults = new Set<string>();

  await live(MINUTES * 60, (pets, elapsed) => {
    pets.forEach((pet, at) => {
      const [diary, place, id] = [diaries[at], placeOf(pet), pet.selectedId];
      if (pets.slice(0, at).some((other) => overlap(pet, other)))
        faults.add(`${id} is in another pet`);
      if (place.distanceTo(diary.tested) > 0.15) {
        diary.tested = place;
        const thing = runsThrough(pet);
        if (thing) faults.add(`${id} is in piece ${thing.sourceInstance} at ${pet.position}`);
      }
      if (place.distanceTo(diary.spot) > STUCK.metres)
        Object.assign(diary, { spot: place, since: elapsed });
      if (elapsed - diary.since > STUCK.seconds)
        faults.add(`${id} is stuck at ${diary.spot.toArray()}`);
      if (diary.perch && !pet.autonomy?.surfaceId && place.y < 0.1)
        diary.cameDownFrom.add(diary.perch);
      diary.perch = pet.autonomy?.surfaceId;
    });
  });

  expect([...faults]).toEqual([]);
  const { planes } = habitat.getActivityMap();
  const visited = diaries
    .filter((_, at) => cast[at].startsWith("cat-"))
    .flatMap(({ cameDownFrom }) => planes.filter(({ id }) => cameDownFrom.has(id)));
  expect(visited.map(({ role }) => role).join()).toMatch(/bed|seat/);
}

export function testHalfAnHour(name: keyof typeof CASTS): void {
  const names = Object.keys(CASTS);
  servePetFiles();
  test.each(ROOM_KEYS.filter((_, at) => names[at % names.length] === name))(
    `seed ${SEED}: ${name} live ${MINUTES} minutes in the %s`,
    { timeout: 600_000 },
    (room) => liveIn(room, CASTS[name]),
  );
}
