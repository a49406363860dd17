import { expect, test } from "vitest";
import { openSamplePerson } from "../../../../sample-world/testing/sample-person.ts";
import { localCharacterClips, localCharacterProfile } from "./character-local-profile.ts";

const open = async () => (await openSamplePerson("nitro-preview")).gltf;
type Model = Awaited<ReturnType<typeof open>>;
const withRecord = (fields: object) => (model: Model) =>
  Object.assign(model.scene.userData.tolvaneLocalRig, fields);
const run = ({ animations }: Model) => animations.find(({ name }) => name === "Run")!;

test.each<[string, (model: Model) => unknown, string]>([
  ["another revision", withRecord({ revision: 2 }), "本地角色适配版本无效"],
  ["another's asset id", withRecord({ runtimeKey: "dazoziva-casual" }), "本地角色适配版本无效"],
  ["a digest in capitals", withRecord({ sourceSha256: "A".repeat(64) }), "本地角色适配版本无效"],
  [
    "no left foot",
    ({ scene }) => scene.getObjectByName("LeftFoot")!.removeFromParent(),
    "本地角色身体骨架不完整",
  ],
  [
    "a broken key",
    (model) => run(model).tracks[0].values.fill(Number.NaN),
    "本地角色缺少已适配的完整动作",
  ],
  [
    "a track for no node",
    (model) => Object.assign(run(model).tracks[0], { name: "tail.quaternion" }),
    "本地角色动作关节未绑定",
  ],
  [
    "a run without the head",
    (model) =>
      Object.assign(run(model), {
        tracks: run(model).tracks.filter(({ name }) => !name.startsWith("Head.")),
      }),
    "本地角色动作没有覆盖身体关节",
  ],
])("a model with %s is refused", async (_, spoil, message) => {
  const model = await open();
  spoil(model);
  expect(() => localCharacterProfile(model)).toThrow(message);
});

test("a local model must come under its own id, and any other under any", async () => {
  const model = await open();
  expect(localCharacterClips(model, "owned:local-character-nitro-preview")).toBe(true);
  for (const id of [
    "catalog:local-character-dazoziva-casual",
    "lent:local-character-nitro-preview",
  ]) {
    expect(() => localCharacterClips(model, id)).toThrow("角色商品与模型适配身份不一致");
  }
  expect(localCharacterClips((await openSamplePerson()).gltf, "lent:anyone")).toBe(false);
});
