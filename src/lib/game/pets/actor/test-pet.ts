/** Actors with the sample world's pets, for tests in Node, which has no network and no images. */
import { Group, Vector3 } from "three";
import { afterEach, beforeEach, vi } from "vitest";
import { samplePetFile } from "../../../../../sample-world/testing/sample-pet.ts";
import { yieldTask } from "../../../yielding.ts";
import {
  createPets,
  type PetActorOptions,
  type PetNativeContact,
  type PetSnapshot,
} from "./pet-actor.ts";

export const FRAME = 1 / 30;

const nothingServed = () => ({
  faults: new Map<string, () => Response>(),
  read: [] as string[],
  images: new Set<object>(),
});

/** Answers for the network and the browser until `vi.unstubAllGlobals`. */
export function stubPetFiles(served = nothingServed()): void {
  const realFetch = globalThis.fetch;
  vi.stubGlobal("self", globalThis);
  vi.stubGlobal("createImageBitmap", async () => {
    const image = { close: () => void served.images.delete(image) };
    served.images.add(image);
    return image;
  });
  vi.stubGlobal("fetch", async (url: string) => {
    if (url.startsWith("blob:")) return realFetch(url);
    served.read.push(url);
    const fault = [...served.faults].find(([part]) => url.includes(part));
    return fault?.[1]() ?? new Response(new Uint8Array((await samplePetFile(url))!));
  });
}

/** Serves the pets' files to each test. Addresses that contain a key of `faults` get its answer. */
export function servePetFiles() {
  const served = nothingServed();
  beforeEach(() => stubPetFiles(served));
  afterEach(() => {
    vi.unstubAllGlobals();
    served.faults.clear();
    served.images.clear();
    served.read.length = 0;
  });
  return served;
}

/** On endless level ground, unless `contact` says otherwise, it starts at (0, 0, 0.85) facing +z. */
export async function placePet(
  id: string | null,
  contact: PetNativeContact = () => 0,
  options: PetActorOptions = {},
) {
  const scene = new Group();
  const anchor = new Vector3();
  const pet = createPets(scene, contact, () => anchor, undefined, {
    assetBase: "https://rooms.test/marquil-roam/",
    nativeFootprintCalibration: true,
    ...options,
  });
  await pet.select(id);

  /** Runs frames up to the one that satisfies `isDone`, and answers the state after each. */
  async function until(isDone: (state: PetSnapshot, seconds: number) => unknown) {
    const states: PetSnapshot[] = [];
    const deadline = Date.now() + 20_000;
    while (Date.now() < deadline) {
      pet.update(FRAME, 0);
      states.push(pet.getState());
      if (isDone(states.at(-1)!, states.length * FRAME)) return states;
      await yieldTask();
    }
    throw new Error(`The pet never got there: ${clipsOf(states)}, ${states.at(-1)?.travel.status}`);
  }
  const wait = (seconds: number) => until((_, passed) => passed >= seconds);
  return { pet, scene, anchor, until, wait };
}

/** The clips in the order in which they began. */
export const clipsOf = (states: PetSnapshot[]) =>
  states.map(({ clip }) => clip).filter((clip, at, all) => clip !== all[at - 1]);
