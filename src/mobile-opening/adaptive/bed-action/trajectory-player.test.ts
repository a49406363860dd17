import {
  Bone,
  BufferAttribute,
  BufferGeometry,
  Group,
  Skeleton,
  SkinnedMesh,
  Vector3,
} from "three";
import { expect, test, vi } from "vitest";
import { type BedActor, createBedSkinSampler } from "./skin-sampler.ts";
import { applyBedTrackPose, assertBedTrackRig } from "./track.ts";
import { type BedTrack, createBedTrajectoryPlayer } from "./trajectory-player.ts";

const REST = [0, 0, 0, 0, 0, 0, 1, 1, 1, 1];

/** Moves the actor's root one metre a second along x. */
function createTrack(change: Partial<BedTrack> = {}): BedTrack {
  const count = 61;
  const frames = Array.from({ length: count }, (_, frame) => [
    frame / 60,
    ...REST.slice(1),
    ...REST,
  ]);
  return {
    schema: "bed-validated-track-v1",
    status: "planned",
    count,
    hz: 60,
    names: ["Hips"],
    stride: 20,
    values: new Float64Array(frames.flat()),
    diagnostics: frames.map((_, frame) => ({ phase: `frame-${frame}` })),
    recoveries: frames.map((_, frame) => ({
      supportKind: "feet",
      root: [0, 0, 0],
      feet: [frame, 0, 0],
      velocity: [1, 0, 0],
      grounded: true,
    })),
    holdIndex: 30,
    firstFlight: 40,
    ...change,
  };
}

function play(change: Partial<Parameters<typeof createBedTrajectoryPlayer>[0]> = {}) {
  let x = 0;
  const onPose = vi.fn(({ values }: { values: ArrayLike<number> }) => {
    x = values[0];
  });
  const player = createBedTrajectoryPlayer({
    track: createTrack(),
    onPose,
    revision: 1,
    isCurrent: () => true,
    ...change,
  });
  const tick = (seconds: number) => {
    const { status, phase } = player.tick(seconds);
    return [Number(x.toFixed(3)), status ?? phase];
  };
  return { player, tick };
}

test("a track is played with a pause in bed", () => {
  const { player, tick } = play({ holdSeconds: 0.3 });
  expect([tick(0.2), tick(0.2), tick(0.2)]).toEqual([
    [0.2, "frame-12"],
    [0.4, "frame-24"],
    [0.5, "frame-30"],
  ]);
  expect(player.recovery?.feet[0]).toBe(30);
  expect([tick(0.2), tick(0.25), tick(0.25), tick(0.25)].at(-1)).toEqual([1, "done"]);
  expect(player.ownsCharacter).toBe(false);
});

test("an early end goes back as long as it can, else on without the pause", () => {
  const early = play();
  early.tick(0.2);
  early.player.cancel();
  expect(early.tick(0.25)).toEqual([0, "done"]);
  const late = play({ track: createTrack({ firstFlight: 20 }) });
  for (let count = 0; count < 2; count += 1) late.tick(0.25);
  late.player.cancel();
  expect([late.tick(0.25), late.tick(0.25)].at(-1)).toEqual([1, "done"]);
  const gap = play();
  gap.tick(0.2);
  expect([gap.tick(0.26), gap.tick(0.1)]).toEqual([
    [0.2, "recovering"],
    [0.1, "frame-6"],
  ]);
});

test("a room that changes leaves the actor to its recovery", () => {
  let isCurrent = true;
  const { player, tick } = play({ isCurrent: () => isCurrent });
  tick(0.1);
  isCurrent = false;
  expect(tick(0.1)).toEqual([0.1, "blocked"]);
  expect(player.diagnostic).toMatchObject({ requiresRecovery: true, recovery: player.recovery });
  expect(player.ownsCharacter).toBe(true);
  player.releaseRecovery();
  expect(player.ownsCharacter).toBe(false);
});

test("a pose that is refused ends the action there", () => {
  const { player } = play({ onPose: ({ values }) => values[0] > 0.15 && player.fail("no-room") });
  player.tick(0.2);
  const recovery = { root: [expect.closeTo(0.2), 0, 0] };
  expect(player.tick(0.2)).toMatchObject({ status: "blocked", reason: "no-room", recovery });
});

test.each<Partial<BedTrack>>([
  { hz: 30 as 60 },
  { count: 60 },
  { holdIndex: 61 },
  { stride: 10 },
  { recoveries: undefined },
  { values: new Float64Array(61 * 20).fill(Number.NaN) },
])("a track that isn't one is refused (%#)", (change) => {
  expect(() => play({ track: createTrack(change) })).toThrow("Invalid bed trajectory protocol");
});

/** Two triangles on two bones, the second of which is a foot. */
function createActor(): BedActor {
  const [hips, foot] = [new Bone(), new Bone()];
  hips.add(foot);
  const geometry = new BufferGeometry();
  const positions = [0, 1, 0, 1, 1, 0, 0, 1, 1, 0, 0, 0, 1, 0, 0, 0, 0, 1];
  const joints = [0, 0, 0, 1, 1, 1].flatMap((joint) => [joint, 0, 0, 0]);
  const weights = joints.map((_, at) => (at % 4 ? 0 : 1));
  geometry.setAttribute("position", new BufferAttribute(new Float32Array(positions), 3));
  geometry.setAttribute("skinIndex", new BufferAttribute(new Uint16Array(joints), 4));
  geometry.setAttribute("skinWeight", new BufferAttribute(new Float32Array(weights), 4));
  const mesh = new SkinnedMesh(geometry);
  const model = new Group().add(hips, mesh);
  const root = new Group().add(model);
  root.updateMatrixWorld(true);
  mesh.bind(new Skeleton([hips, foot]));
  return { root, model, bones: { Hips: hips, LeftFoot: foot }, height: 1.66 };
}

test("the skin follows its bones, and its bounds hold it", () => {
  const actor = createActor();
  const skin = createBedSkinSampler(actor);
  expect(skin.counts).toEqual({ vertices: 6, feet: 3, meshes: 1 });
  actor.bones.LeftFoot!.position.y = -2;
  actor.root.rotation.y = 1;
  actor.root.position.x = 5;
  expect(skin.footMinimum()).toBeCloseTo(-2);
  const points: Vector3[] = [];
  skin.everyVertex(
    (point) => points.push(point.clone()) > 0,
    (bounds) => {
      points.length = 0;
      return bounds.max.y < 1.01 && bounds.min.y > -2.01;
    },
  );
  expect(points).toHaveLength(6);
  expect(
    skin.everyVertex(
      () => false,
      () => false,
    ),
  ).toMatchObject({ boundsExcluded: 6 });
  const { witness } = skin.everyVertex(({ y }) => y > 0);
  expect(witness).toMatchObject({ index: 3, point: [5, expect.closeTo(-2), expect.closeTo(0)] });
});

test("the skin is where the renderer has it, however it is skinned", () => {
  const actor = createActor();
  const mesh = actor.model.children[1] as SkinnedMesh;
  const { geometry } = mesh;
  const skin = createBedSkinSampler(actor);
  actor.bones.LeftFoot!.rotation.set(1, 2, 3);
  actor.root.position.x = 5;
  const expectSame = (hasBounds: boolean) => {
    const isSame = (point: Vector3, _: unknown, vertex: number) =>
      mesh.localToWorld(mesh.getVertexPosition(vertex, new Vector3())).distanceTo(point) < 1e-5;
    expect(skin.everyVertex(isSame)).toMatchObject({ clear: true, visited: 6 });
    expect(skin.everyVertex(isSame, () => false).visited).toBe(hasBounds ? 0 : 6);
  };
  expectSame(true);
  geometry.attributes.skinWeight.setXY(4, 0.5, 0.4).needsUpdate = true;
  expectSame(false);
  geometry.attributes.skinWeight.setXY(4, 0.5, 0.5).needsUpdate = true;
  expectSame(true);

  geometry.morphAttributes.position = [geometry.attributes.position.clone().setY(0, 3)];
  mesh.morphTargetInfluences = [0.5];
  expectSame(false);
  mesh.morphTargetInfluences = [0];

  mesh.applyBoneTransform = function (this: SkinnedMesh, vertex: number, out: Vector3) {
    SkinnedMesh.prototype.applyBoneTransform.call(this, vertex, out);
    return out.addScalar(vertex === 2 ? 0.1 : 0);
  } as SkinnedMesh["applyBoneTransform"];
  expectSame(false);
  geometry.setAttribute("limbPreserve", new BufferAttribute(new Float32Array(6), 1).setX(2, 0.5));
  expectSame(false);
});

test("a track fits only an actor that is built alike", () => {
  const actor = createActor();
  const initialPose = { names: ["Hips", "LeftFoot"], values: [...REST, ...REST, ...REST] };
  actor.bones.Hips!.position.y = 1;
  expect(assertBedTrackRig(actor, { initialPose })).toBe(true);
  const fails = (change: Partial<BedActor>) => () =>
    assertBedTrackRig({ ...actor, ...change }, { initialPose });
  expect(fails({ height: 1.7 })).toThrow("bed-actor-height-mismatch");
  expect(fails({ bones: {} })).toThrow("bed-actor-rig-mismatch");
  actor.bones.LeftFoot!.position.y = 1;
  expect(fails({})).toThrow("bed-actor-anatomy-mismatch");
  applyBedTrackPose(actor, initialPose.names, initialPose.values);
  expect(fails({})).not.toThrow();
});
