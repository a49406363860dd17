import { AnimationMixer, Bone, Group, Quaternion, Vector3 } from "three";
import { afterEach, describe, expect, test, vi } from "vitest";
import {
  type CapturedMotion,
  loadCapturedMotion,
  retargetCapturedMotion,
  validateCapturedMotion,
} from "./motion-library.ts";

const STILL = [0, 0, 0, 1];
const row = (shift = [0, 0, 0], hips = STILL, arm = STILL) => [
  ...shift,
  ...hips,
  ...hips,
  ...hips,
  ...arm,
];
const motion = (changes: object = {}): CapturedMotion => ({
  id: "test",
  duration: 2,
  names: ["Hips", "LeftFoot", "RightFoot", "LeftArm"],
  bind: [
    [0, 1, 0],
    [0, 0, 1],
    [0, 0, 1],
    [1, 0, 0],
  ],
  samples: [row(), row(), row()],
  ...changes,
});

test.each([
  [{ id: "Test" }, "动作资源不完整"],
  [{ loopBlend: null }, "动作资源不完整"],
  [{ duration: 0.4, loopBlend: 0.4 }, "动作资源不完整"],
  [{ names: ["Hips", "LeftFoot", "RightFoot", "Hips"] }, "动作资源不完整"],
  [{ names: ["Hips", "LeftFoot", "Head", "Neck"] }, "动作资源不完整"],
  [{ samples: [row()] }, "动作资源不完整"],
  [
    {
      bind: [
        [0, 1],
        [0, 0, 1],
        [0, 0, 1],
        [1, 0, 0],
      ],
      samples: [0, 0],
    },
    "动作参考姿势无效",
  ],
  [{ samples: [row(), row().slice(1)] }, "动作包含无效骨骼数据"],
  [{ samples: [row(), row([0, -101, 0], [0, 0, 0, 2])] }, "动作包含无效骨骼数据"],
  [{ samples: [row([0, 0, 0], [0, 0, 0, 0.94]), null] }, "动作旋转数据无效"],
])("a document with %j is refused", (changes, message) => {
  expect(() => validateCapturedMotion(motion(changes))).toThrow(message);
});

test("a document on the limits passes", () => {
  const samples = [row([100, 0, 0], [0, 0, 0, 0.95]), row([0, 0, 0], [1.05, 0, 0, 0])];
  expect(() =>
    validateCapturedMotion(motion({ duration: 120, loopBlend: 0.5, samples })),
  ).not.toThrow();
});

describe("loading", () => {
  afterEach(() => {
    vi.unstubAllGlobals();
    vi.useRealTimers();
  });
  const serve = () => {
    const request = vi.fn<typeof fetch>(async () => Response.json(motion()));
    vi.stubGlobal("fetch", request);
    return request;
  };

  test("shares loads and keeps the six that were used last", async () => {
    const request = serve();
    await Promise.all([..."aabcdefagacb"].map(loadCapturedMotion));
    expect(request.mock.calls.map(([url]) => url).join("")).toBe("abcdefgb");
  });

  test.each([
    [{ status: 404 }, "动作加载失败，请重试"],
    [{ headers: { "content-length": "4194305" } }, "动作资源过大"],
    [{}, "动作资源不完整"],
  ])("an answer with %j fails, and a retry works", async (init, message) => {
    serve().mockResolvedValueOnce(new Response("{}", init));
    await expect(loadCapturedMotion(message)).rejects.toThrow(message);
    expect(await loadCapturedMotion(message)).toEqual(motion());
  });

  test("a document without a declared length may be long", async () => {
    serve().mockResolvedValueOnce(new Response(JSON.stringify(motion()).padEnd(5_000_000)));
    expect(await loadCapturedMotion("long")).toEqual(motion());
  });

  test("a stalled load fails with a sentence, not as a cancelled one", async () => {
    vi.useFakeTimers();
    serve().mockImplementation(
      (_, init) =>
        new Promise((_, reject) =>
          init?.signal?.addEventListener("abort", () => reject(init.signal?.reason)),
        ),
    );
    const failure = loadCapturedMotion("stalled").catch((error) => error.message);
    await vi.advanceTimersByTimeAsync(20_000);
    expect(await failure).toBe("动作加载失败，请重试");
  });
});

describe("retargeting", () => {
  /** In centimetres under a turned and moved root, with an arm that hangs down and no toes. */
  function createRig() {
    const root = new Group().translateX(3).rotateY(1);
    const armature = new Group();
    armature.scale.setScalar(0.01);
    root.add(armature);
    const bone = (name: string, parent: Group | Bone, x: number, y: number) => {
      const made = Object.assign(new Bone(), { name }).translateX(x).translateY(y);
      parent.add(made);
      return made;
    };
    const Hips = bone("pelvis", armature, 0, 110);
    const LeftArm = bone("arm", Hips, 20, 40);
    const bones = {
      Hips,
      LeftArm,
      LeftForeArm: bone("forearm", LeftArm, 0, -30),
      LeftFoot: bone("left", Hips, 10, -100),
      RightFoot: bone("right", Hips, -10, -100),
    };
    const play = (source: CapturedMotion, time: number) => {
      const clip = retargetCapturedMotion(source, root, bones);
      const mixer = new AnimationMixer(root);
      mixer.clipAction(clip).play();
      mixer.update(time);
      return clip;
    };
    const place = (name: keyof typeof bones) =>
      root.worldToLocal(bones[name].getWorldPosition(new Vector3()));
    return { root, bones, play, place };
  }
  const roll = new Quaternion().setFromAxisAngle(new Vector3(0, 0, 1), 0.5).toArray();

  test("lays the bones as the capture's, caps the travel and keeps the lower foot on the floor", () => {
    const { bones, play, place } = createRig();
    bones.LeftArm.rotateZ(0.4);
    play(motion({ samples: [row(), row([0.6, 5, 0.5], roll), row([0, 0, 1])] }), 1);
    expect(
      place("LeftForeArm")
        .sub(place("LeftArm"))
        .distanceTo(new Vector3(0.3, 0, 0)),
    ).toBeLessThan(1e-5);
    expect(place("Hips").x).toBeCloseTo(0.45, 5);
    expect(place("Hips").z).toBeCloseTo(0, 5);
    expect(place("RightFoot").y).toBeCloseTo(0.1, 5);
  });

  test.each([
    [{ loopBlend: 0.5 }, 2, 2],
    [{}, 2.6, 20],
    [{ loopBlend: 0.5, loop: false }, 2.65, 20],
  ])("with %j the clip returns to its first pose after %d s", (changes, seconds, keys) => {
    const clip = createRig().play(
      motion({ samples: [row(), row([0, 0, 0], roll)], ...changes }),
      0,
    );
    expect(clip.duration).toBe(seconds);
    for (const track of clip.tracks) {
      const size = track.getValueSize();
      expect(track.times).toHaveLength(keys);
      expect([...track.values.slice(-size)]).toEqual(
        [...track.values.slice(0, size)].map((value) => expect.closeTo(value, 5)),
      );
    }
  });

  test("leaves the rig as it stood, and refuses one without feet", () => {
    const { root, bones } = createRig();
    retargetCapturedMotion(motion({ samples: [row(), row([0, 0, 0], roll, roll)] }), root, bones);
    expect([bones.Hips.quaternion.toArray(), bones.LeftArm.quaternion.toArray()]).toEqual([
      STILL,
      STILL,
    ]);
    expect(() => retargetCapturedMotion(motion(), root, { Hips: bones.Hips })).toThrow(
      "动作片段不完整",
    );
  });
});
