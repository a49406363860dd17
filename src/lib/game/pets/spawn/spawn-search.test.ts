import { Vector3 } from "three";
import { expect, it } from "vitest";
import {
  confirmSpawn,
  createSpawnSearch,
  type PetSpawnOptions,
  type SpawnSearch,
  searchSpawn,
  spawnAdmission,
} from "./spawn-search.ts";

const anchor = new Vector3();
const along = (...xs: number[]) => xs.map((x) => new Vector3(x, 0, 0));

function searchOn(
  contact: SpawnSearch["contact"],
  points: Vector3[],
  options: PetSpawnOptions = {},
) {
  const owner = { signal: new AbortController().signal, current: () => true };
  const spawnCandidates = async () => points;
  return createSpawnSearch({
    contact,
    size: 1,
    hasProfile: true,
    owner,
    options: { allowHumanOverlap: true, spawnCandidates, ...options },
  });
}

it("prefers a stance from which the pet can turn, and keeps the first in reserve", async () => {
  let isTaken = false;
  const search = searchOn(
    (x, _z, _y, _yaw, turn) => ((x < 5 ? turn : isTaken) ? null : 0),
    along(1, 9),
  );
  const stance = (await searchSpawn(search, anchor))!;
  expect([stance.point.x, spawnAdmission(search).preferred]).toEqual([9, true]);
  isTaken = true;
  expect((await confirmSpawn(search, stance))?.point.x).toBe(1);
  expect(spawnAdmission(search)).toMatchObject({ preferred: false, fallback: true });
});

it("settles for the first stance after 190 more checks", async () => {
  const points = along(...Array.from({ length: 100 }, (_, x) => x + 1));
  const search = searchOn((_x, _z, _y, _yaw, turn) => (turn ? null : 0), points);
  expect((await searchSpawn(search, anchor))?.point.x).toBe(1);
  expect(spawnAdmission(search)).toMatchObject({ preferenceChecks: 190, fallback: true });
});

it("announces each check, lets other tasks run, and gives up within its budget", async () => {
  let [announced, checked, sinceTask, longestSlice] = [0, 0, 0, 0];
  const ticker = setInterval(() => (sinceTask = 0));
  const contact = () => {
    expect(++checked).toBe(announced);
    longestSlice = Math.max(longestSlice, ++sinceTask);
    return null;
  };
  const search = searchOn(contact, along(...Array<number>(200).fill(3)), {
    allowHumanOverlap: false,
    prepareContact: () => (announced += 1),
    spawnAnchor: async () => new Vector3(9, 0, 9),
  });
  search.budget.left -= 500;
  expect(await searchSpawn(search, anchor)).toBeNull();
  clearInterval(ticker);
  expect(search.budget.left).toBe(0);
  expect(longestSlice).toBeLessThan(100);
});

it.each([true, false])(
  "stands close to the anchor only when it may (%s)",
  async (allowHumanOverlap) => {
    const search = searchOn((x, z) => (Math.hypot(x, z) < 0.7 ? 0 : null), along(0.1), {
      allowHumanOverlap,
    });
    expect((await searchSpawn(search, anchor)) !== null).toBe(allowHumanOverlap);
  },
);
