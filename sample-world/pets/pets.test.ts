/*
 * Checks the finished pet files the way a page would use them: models and packs are parsed, their
 * clips are played on the real skeleton, and the positions of paws and vertices are measured. Most
 * checks go through `film`, which steps a clip through evenly spaced moments and hands back one
 * reading for each. `openWithClips` gathers the clips of the model and its packs, so that a motion
 * can be looked up wherever it is stored. The scene is shared by successive films, so each film
 * has to release it before the next begins.
 */
import sharp from "sharp";
import {
  type AnimationClip,
  AnimationMixer,
  Box3,
  LoopOnce,
  type Object3D,
  type SkinnedMesh,
  Vector3,
} from "three";
import { describe, expect, test } from "vitest";
import { catTravel } from "../../src/lib/game/pets/catalog/cat-motions.ts";
import { huskyTravel } from "../../src/lib/game/pets/catalog/husky-motions.ts";
import type { PetMotion } from "../../src/lib/game/pets/catalog/motion-records.ts";
import { petCatalog } from "../../src/lib/game/pets/catalog/pet-catalog.ts";
import { motionsForPet, petMotionUrl } from "../../src/lib/game/pets/catalog/pet-motions.ts";
import { mix } from "../figures/fields.ts";
import { parseModel } from "../testing/sample-person.ts";
import { openSamplePet, samplePetFile } from "../testing/sample-pet.ts";
import { PAWS } from "./anatomy.ts";
import { makePetFiles } from "./pet-files.ts";

const UP = new Vector3(0, 1, 0);

/** A pet with the clips of all its motions, each from where the actor would take it. */
async function openWithClips(id: string) {
  const { gltf, choice } = await openSamplePet(id);
  const motions = motionsForPet(id);
  // Aliased motions are found in the model, so they ask for no pack of their own.
  const urls = new Set(
    motions.flatMap(({ baseAlias, group }) => (baseAlias ? [] : petMotionUrl(group, id))),
  );
  const packs = await Promise.all(
    [...urls].map(async (url) => parseModel((await samplePetFile(url))!)),
  );
  const clips = [gltf, ...packs].flatMap(({ animations }) => animations);
  // The model's clips come first in the list, and an aliased motion is looked up by its alias
  // rather than its id.
  const clipOf = (motion: PetMotion) =>
    clips.find(({ name }) => name === (motion.baseAlias ?? motion.id))!;
  return { root: gltf.scene, choice, motions, packs, clipOf };
}

/** What `read` gives at evenly spaced moments of a clip, its ends included. */
function film<T>(
  root: Object3D,
  clip: AnimationClip,
  frames: number,
  read: (phase: number) => T,
): T[] {
  const mixer = new AnimationMixer(root);
  // Playing once and clamping holds the last pose when the time reaches the full duration. A
  // repeating action would wrap round to the start there, and the check for closed loops would
  // compare the first pose with itself.
  mixer.clipAction(clip).setLoop(LoopOnce, 1).play().clampWhenFinished = true;
  const readings = Array.from({ length: frames + 1 }, (_, frame) => {
    mixer.setTime((clip.duration * frame) / frames);
    root.updateMatrixWorld(true);
    return read(frame / frames);
  });
  // Stopping the action gives the bones back the pose they had before it played, so the next film
  // and any reading at rest are not affected.
  mixer.stopAllAction();
  return readings;
}

const pawsOf = (root: Object3D) =>
  PAWS.map((paw) => root.getObjectByName(`foot_${paw}`)!.getWorldPosition(new Vector3()));

function lowestPoint(root: Object3D): number {
  const mesh = root.getObjectByProperty("isSkinnedMesh", true) as SkinnedMesh;
  const point = new Vector3();
  let lowest = Number.POSITIVE_INFINITY;
  // Looks at one vertex in seven to save time. `getVertexPosition` applies the bones, so this is
  // the skin as posed, not as modelled.
  for (let at = 0; at < mesh.geometry.attributes.position!.count; at += 7)
    lowest = Math.min(lowest, mesh.getVertexPosition(at, point).y);
  return lowest;
}

test.each(petCatalog)(
  "$id stands on the floor at its height, with a portrait and paws that keep apart",
  async ({ id, height, thumbnail, coat }) => {
    const { scene, animations } = (await openSamplePet(id)).gltf;
    const { min, max } = new Box3().setFromObject(scene, true);
    expect(min.y).toBeCloseTo(0, 2);
    expect(max.y).toBeCloseTo(height, 3);
    for (const url of coat ? [thumbnail, coat] : [thumbnail])
      expect((await sharp(await samplePetFile(url)).metadata()).format).toBe("webp");
    const walk = film(scene, animations.find(({ name }) => name === "walk")!, 31, () =>
      pawsOf(scene),
    );
    // Compares the rearmost place of a fore paw in the whole walk with the foremost place of a
    // hind paw, so the two can't meet at any moment.
    expect(Math.min(...walk.map(([fore]) => fore!.z))).toBeGreaterThan(
      Math.max(...walk.map(([, , hind]) => hind!.z)),
    );
  },
);

describe.each(["cat-orange", "red-deer-husky", "free-shiba_inu", "free-great_dane"])("%s", (id) => {
  test("has each motion at its length, in flat packs that fit its bones", async () => {
    const { root, motions, packs, clipOf } = await openWithClips(id);
    for (const motion of motions)
      expect(clipOf(motion).duration, motion.id).toBeCloseTo(motion.duration, 4);
    for (const { scene, animations } of packs) {
      expect(
        scene.children.every(
          ({ name, children }) => root.getObjectByName(name) && children.length === 0,
        ),
      ).toBe(true);
      // A pack doesn't state its group, so the group is taken from the motion that its first clip
      // is named after.
      const { group } = motions.find((motion) => motion.id === animations[0]!.name)!;
      const members = motions.filter(
        (motion) => motion.group === group && motion.id !== motion.baseAlias,
      );
      expect(animations.map(({ name }) => name)).toEqual(members.map((motion) => motion.id));
    }
  });

  test("never sinks into the floor, and closes its loops", async () => {
    const { root, motions, clipOf } = await openWithClips(id);
    // Faults are gathered as text, so that one failure lists all the motions concerned.
    const faults = motions.flatMap((motion) => {
      const lowest = Math.min(...film(root, clipOf(motion), 12, () => lowestPoint(root)));
      // One frame gives two readings, the start and the end of the clip. The tongue is compared
      // along with the paws to catch a jump in the head.
      const [first, last] = film(root, clipOf(motion), 1, () => [
        ...pawsOf(root),
        root.getObjectByName("tongue")!.getWorldPosition(new Vector3()),
      ]);
      const gap = Math.max(...first!.map((point, index) => point.distanceTo(last![index]!)));
      return [
        lowest > -0.012 ? [] : `${motion.id} sinks to ${lowest.toFixed(3)}`,
        motion.loop && gap > 0.001 ? `${motion.id} jumps` : [],
      ].flat();
    });
    expect(faults).toEqual([]);
  });

  test("keeps planted paws still while the actor moves or turns it", async () => {
    const { root, choice, motions, clipOf } = await openWithClips(id);
    // A paw counts as planted while it is less than half a millimetre above its height at rest.
    const floor = pawsOf(root)[0]!.y + 0.0005;
    const travelOf = ({ id, travel, baseAlias }: PetMotion) => {
      const native = (choice.species === "cat" ? catTravel : huskyTravel).get(id);
      // Without a `travel` record, the speed comes from the model's own data: an alias of "walk"
      // reads `walkSpeed`. The native table is next in line, and then zero.
      const stated = id === "Walk_F_IP" ? 0.8 : root.userData.petLocomotion?.[`${baseAlias}Speed`];
      // The turn is read from the id: "_L" makes it positive, and "180" makes it a half turn
      // instead of a quarter.
      const turn = /^(Crouch_?)?turn/i.test(id)
        ? (id.includes("_L") ? 1 : -1) * (id.includes("180") ? Math.PI : Math.PI / 2)
        : 0;
      return (
        travel ?? {
          speed: stated ?? native?.speed ?? 0,
          offset: native ? Math.atan2(native.x, native.z) : 0,
          turn,
        }
      );
    };
    const travelling = motions.filter((motion) => travelOf(motion).speed || travelOf(motion).turn);
    expect(travelling.length).toBeGreaterThan(2);
    for (const motion of travelling) {
      const { speed, offset, turn } = travelOf(motion);
      // About 48 steps for each second of motion, so a clip of 1.5 seconds is read at 73 moments.
      const frames = film(root, clipOf(motion), Math.round(48 * motion.duration), (phase) => {
        const course = motion.travel?.heading?.values ?? [0, turn];
        // Headings are spread evenly over the clip. With five values, phase 0.6 gives 2.4, which
        // lies 0.4 of the way from the third value to the fourth. At phase 1 floor and ceiling
        // meet on the last value, so nothing is read past the end.
        const at = phase * (course.length - 1);
        const heading = mix(course[Math.floor(at)]!, course[Math.ceil(at)]!, at % 1);
        // Repeats what the actor does to the pet: the paw is first turned about the actor's own
        // axis, then carried along by the distance gone.
        const gone = new Vector3(0, 0, speed * motion.duration * phase).applyAxisAngle(UP, offset);
        return pawsOf(root).map((paw) => paw.applyAxisAngle(UP, heading).add(gone));
      });
      // After `slice(1)`, `frames[frame]` is the reading just before `paws`. A step counts only if
      // the paw is planted in both.
      const slips = frames
        .slice(1)
        .flatMap((paws, frame) =>
          paws.flatMap((paw, index) =>
            Math.max(paw.y, frames[frame]![index]!.y) < floor
              ? paw.distanceTo(frames[frame]![index]!)
              : [],
          ),
        );
      // Without enough planted steps the next check would mean nothing: the maximum of an empty
      // list is minus infinity, which passes.
      expect(slips.length, motion.id).toBeGreaterThan(3);
      expect(Math.max(...slips), motion.id).toBeLessThan(0.002);
    }
  });

  test.each([
    ["walk", "bl fl br fr"],
    ["trot", "fr+bl fl+br"],
    ["run", "bl br fr fl"],
  ])("sets its paws down in the order of a %s", async (gait, order) => {
    const { scene, animations } = (await openSamplePet(id)).gltf;
    const floor = pawsOf(scene)[0]!.y + 0.003;
    const down = film(scene, animations.find(({ name }) => name === gait)!, 48, () =>
      pawsOf(scene).map(({ y }) => y < floor),
    );
    // A paw falls in the frame where it is down but was up in the one before. Paws that land in
    // the same frame are joined by a plus sign.
    const falls = down
      .slice(1)
      .map((paws, frame) =>
        PAWS.filter((_, index) => paws[index] && !down[frame]![index]).join("+"),
      )
      .filter(Boolean);
    // A clip may begin anywhere in the gait, so the falls are written twice. "br fr bl fl" doubled
    // contains "bl fl br fr".
    expect([...falls, ...falls].join(" ")).toContain(order);
  });
});

test("the same sources make the same bytes", async () => {
  const { bytes, choice } = await openSamplePet("free-dalmatian");
  // Sculpts the model afresh and compares it byte for byte with the one that was opened.
  expect(Buffer.compare((await makePetFiles([choice.id]))[choice.url]!, bytes)).toBe(0);
});
