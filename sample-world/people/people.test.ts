import { mkdtemp, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { AnimationMixer, Box3, type Object3D, type SkinnedMesh, Vector3 } from "three";
import { beforeAll, describe, expect, it } from "vitest";
import { deploymentOrigins } from "../../src/distribution/deployment-origins.ts";
import { bindCharacterClips } from "../../src/lib/game/character/character-rig.ts";
import { readRoomCast, roomCharacterChoice } from "../../src/mobile-opening/feed/room-cast.ts";
import { withStores } from "../server/world.ts";
import { openSamplePerson } from "../testing/sample-person.ts";
import { castRooms, EMPTY_ROW } from "./casts.ts";
import { RUN, WALK } from "./clips.ts";
import { personFiles } from "./person-cache.ts";
import { makePersonFiles } from "./person-files.ts";
import { publishPeople } from "./publish-people.ts";
import { PERSON_KEYS, type PersonKey } from "./roster.ts";

const SCULPTING_MS = 180_000;

beforeAll(() => Promise.all(PERSON_KEYS.map(personFiles)), SCULPTING_MS);

/** The person, and a way to put it at a phase of a clip as the runtime binds it. */
async function playing(key: PersonKey, name: string) {
  const { gltf, animations } = await openSamplePerson(key);
  const clips = bindCharacterClips(animations.animations, animations.scene, gltf.scene);
  const clip = clips.find((each) => each.name === name)!;
  const mixer = new AnimationMixer(gltf.scene);
  mixer.clipAction(clip).play();
  const show = (phase: number) => {
    mixer.setTime(phase * clip.duration);
    gltf.scene.updateMatrixWorld(true);
  };
  return { scene: gltf.scene, show };
}

const placeOf = (scene: Object3D, bone: string) =>
  scene.getObjectByName(bone)!.getWorldPosition(new Vector3());

describe.each(PERSON_KEYS)("%s", (key) => {
  it("stands on flat soles at a person's height, with no tear in the skin when running", async () => {
    const { scene, show } = await playing(key, "Run");
    scene.updateMatrixWorld(true);
    const { min, max } = new Box3().setFromObject(scene, true);
    expect(Math.abs(min.y)).toBeLessThan(0.002);
    expect(Math.abs(max.y - 1.68)).toBeLessThan(0.04);
    show(0.9);
    for (const mesh of scene.getObjectsByProperty("isSkinnedMesh", true) as SkinnedMesh[]) {
      expect(greatestStretch(mesh), mesh.name).toBeLessThan(0.04);
    }
  });
});

/** The most that an edge has grown from the length it was sculpted with, in metres. */
function greatestStretch(mesh: SkinnedMesh): number {
  const { index, attributes } = mesh.geometry;
  const posed = (at: number) => mesh.getVertexPosition(index!.getX(at), new Vector3());
  const sculpted = (at: number) =>
    new Vector3().fromBufferAttribute(attributes.position!, index!.getX(at));
  let most = 0;
  for (let at = 0; at < index!.count; at += 3) {
    const grown = posed(at).distanceTo(posed(at + 1)) - sculpted(at).distanceTo(sculpted(at + 1));
    most = Math.max(most, grown);
  }
  return most;
}

it.each([
  ["xiaoman", WALK],
  ["laochen", WALK],
  ["nora", RUN],
  ["nitro-preview", RUN],
] as const)(
  "keeps the planted foot of %s in its place and above the floor",
  async (key, gait) => {
    const { scene, show } = await playing(key, gait.name);
    const onGround: Vector3[] = [];
    for (let phase = 0; phase < 1; phase += 0.01) {
      show(phase);
      expect(new Box3().setFromObject(scene, true).min.y).toBeGreaterThan(-0.006);
      const travelled = new Vector3(0, 0, gait.speed * gait.seconds * phase);
      if (phase > gait.flatAt && phase < gait.leavesAt - 0.02)
        onGround.push(placeOf(scene, "LeftToeBase").add(travelled));
    }
    const slip = new Box3().setFromPoints(onGround).getSize(new Vector3());
    expect(slip.length()).toBeLessThan(0.005);
  },
  60_000,
);

it("makes the same bytes again", { timeout: SCULPTING_MS }, async () => {
  const [kept, again] = [await personFiles("lizi"), await makePersonFiles("lizi")];
  for (const name of ["model", "portrait", "fullbody"] as const) {
    expect(Buffer.compare(kept[name], again[name]), name).toBe(0);
  }
});

it("casts rooms in records that the page accepts, with files that are there", async () => {
  const worldDir = await mkdtemp(join(tmpdir(), "people-"));
  try {
    await publishPeople(worldDir);
    const ids = Array.from({ length: 66 }, (_, row) => String(row).padStart(32, "0"));
    const casts = JSON.parse(withStores(JSON.stringify(castRooms(ids)), deploymentOrigins));
    const choices = ids.map((id) => roomCharacterChoice(readRoomCast(casts[id], id)));
    expect(choices.flatMap((choice, row) => (choice ? [] : row))).toEqual([EMPTY_ROW]);
    const urls = new Set(choices.flatMap((each) => (each ? [each.modelUrl, each.thumbnail] : [])));
    expect(urls.size).toBe(2 * PERSON_KEYS.length);
    for (const url of urls) {
      const bytes = await readFile(join(worldDir, "store", new URL(url!).pathname));
      expect(bytes.toString("latin1", 0, 4)).toBe(url!.endsWith(".glb") ? "glTF" : "RIFF");
    }
  } finally {
    await rm(worldDir, { recursive: true, force: true });
  }
});
