/*
 * Checks the two things that a static room does for its picture: it layers carpets that share a
 * plane, and it hides walls that the camera looks through from outside. The carpet tests build
 * boxes with `carpet`, put them under a root with `room` and pass that to
 * `prepareCoplanarFloorLayers`; one of them also counts rendered pixels. The wall tests move a
 * camera around a square outline and compare each `update` with the answer of
 * `cutawayNodeVisibleAt`.
 */
import {
  BoxGeometry,
  Group,
  Mesh,
  MeshBasicMaterial,
  PerspectiveCamera,
  PlaneGeometry,
  Vector3,
} from "three";
import { afterEach, describe, expect, test } from "vitest";
import { prepareCoplanarFloorLayers } from "./coplanar-floor-layers.ts";
import {
  cutawayNodeVisibleAt,
  prepareStaticRoom,
  type RoomCutaway,
  staticRoomVisibilityCurrent,
} from "./static-room.ts";
import { createPixelProbe } from "./testing/pixel-probe.ts";

let probe: ReturnType<typeof createPixelProbe> | undefined;
// Clearing the variable keeps a later test without a probe from disposing of the old one again.
afterEach(() => {
  probe?.dispose();
  probe = undefined;
});

interface CarpetOptions {
  size?: [width: number, depth: number];
  at?: [x: number, top: number, z: number];
  height?: number;
  color?: number;
  material?: Partial<MeshBasicMaterial>;
}

/**
 * The box gets 3 + `id` segments in depth, so two carpets of equal size still have different
 * triangles. `at[1]` is the height of the top face: the mesh is centred half its height below,
 * which lets carpets of different heights share an upper plane.
 */
function carpet(id: number, options: CarpetOptions = {}) {
  const { size = [2, 2], at = [0, 0.02, 0], height = 0.02, color = 0, material } = options;
  const mesh = new Mesh(
    new BoxGeometry(size[0], height, size[1], 5, 1, 3 + id),
    Object.assign(new MeshBasicMaterial({ color }), material),
  );
  mesh.position.set(at[0], at[1] - height / 2, at[2]);
  mesh.userData = { category: "地毯", sourceInstance: id };
  return mesh;
}

function room(...nodes: Mesh[]) {
  const root = new Group();
  for (const node of nodes) root.add(node);
  return root;
}

describe("carpets in one plane", () => {
  test("the later one is drawn on top from every side, without flicker", () => {
    probe = createPixelProbe({ size: 64 });
    const camera = new PerspectiveCamera(36, 1, 3, 30);
    // Adds up the red pixels without green over 12 views, one radian apart and rising from height
    // 2 to 7.5. Each such pixel is a spot where the lower carpet shows through.
    const countLower = () => {
      let lower = 0;
      for (let turn = 0; turn < 12; turn += 1) {
        camera.position.set(9 * Math.sin(turn), 2 + turn / 2, 9 * Math.cos(turn));
        camera.lookAt(0, 0, 0);
        camera.updateMatrixWorld();
        lower += probe!.draw(camera).filter(([red, green]) => red > 0 && green === 0).length;
      }
      return lower;
    };
    // Their triangles differ, so their depths do by rounding. The lower one lies all beneath.
    const lower = carpet(3, { color: 0xff0000, size: [1.6, 1.6], height: 0.01 });
    // Turned by 0.1 rad, the lower carpet reaches 0.8 × (cos 0.1 + sin 0.1) ≈ 0.88 from the
    // centre, inside the upper one's 1. So no red may be seen once the layers are right.
    const upper = carpet(7, { color: 0x00ff00, size: [2, 2] });
    lower.rotation.y = 0.1;
    // The upper carpet is added first, so the order of the layers below follows from the ids and
    // not from the order in the scene.
    const root = room(upper, lower);
    probe.scene.add(root);
    // Proves that the two really do fight before the layers are set; without it the final zero
    // would say little.
    expect(countLower()).toBeGreaterThan(100);
    expect(prepareCoplanarFloorLayers(root).layers).toEqual([
      { id: 3, units: -2 },
      { id: 7, units: -4 },
    ]);
    expect(countLower()).toBe(0);
  });

  test("a chain of overlaps is one stack; each carpet gets its own material, hooks included", () => {
    const shared = new MeshBasicMaterial();
    shared.onBeforeCompile = () => {};
    // Each carpet is 2 wide and they stand 1.5 apart: id 2 spans -1 to 1, id 9 spans 0.5 to 2.5
    // and id 5 spans 2 to 4. Ids 2 and 5 don't touch and are joined through 9 alone, yet all three
    // get different units.
    const chain = [2, 9, 5].map((id, place) => carpet(id, { at: [place * 1.5, 0.02, 0] }));
    for (const mesh of chain) mesh.material = shared;
    const alone = carpet(1, { at: [9, 0.02, 9] });
    const root = room(...chain, alone);
    const result = prepareCoplanarFloorLayers(root);
    expect(result.pairs.map(({ a, b }) => [a, b])).toEqual([
      [2, 9],
      [5, 9],
    ]);
    expect(result.layers).toEqual([
      { id: 2, units: -2 },
      { id: 5, units: -4 },
      { id: 9, units: -6 },
    ]);
    // Listed in the order of `chain`, which is 2, 9, 5, hence -6 before -4. Three values from one
    // shared material show that it was split up.
    expect(chain.map((mesh) => mesh.material.polygonOffsetUnits)).toEqual([-2, -6, -4]);
    expect(chain[0].material.onBeforeCompile).toBe(shared.onBeforeCompile);
    expect(alone.material.polygonOffset).toBe(false);
    const kept = chain[0].material;
    // A second call answers the same object and keeps the materials, so preparing a root twice
    // doesn't add further offsets.
    expect(prepareCoplanarFloorLayers(root)).toBe(result);
    expect(chain[0].material).toBe(kept);
  });

  // Each row changes one thing about the second carpet. The tops differ by just 0.0003 in the
  // first, and the shared strip is 2 - 1.985 = 0.015 wide in the second.
  test.each<[string, CarpetOptions]>([
    ["lies higher", { at: [0, 0.0203, 0] }],
    ["barely overlaps", { at: [1.985, 0.02, 0] }],
    ["is transparent", { material: { transparent: true } }],
    ["has an offset already", { material: { polygonOffset: true } }],
    ["is too thick", { height: 0.07 }],
  ])("a carpet that %s is left alone", (_, options) => {
    expect(prepareCoplanarFloorLayers(room(carpet(1), carpet(2, options)))).toEqual({
      pairs: [],
      layers: [],
    });
  });

  test("a room with too many carpets keeps them all as they are", () => {
    // All 129 lie at the same place with different ids, so it is their number that leaves them
    // without layers.
    const root = room(...Array.from({ length: 129 }, (_, id) => carpet(id)));
    expect(prepareCoplanarFloorLayers(root).layers).toEqual([]);
  });

  test("several nodes of one carpet don't fight each other", () => {
    // The group and the mesh inside it are both marked as a carpet, one by name and one by
    // category, with the same `sourceInstance`.
    const outer = new Group().add(carpet(4));
    outer.userData = { name: "地毯", sourceInstance: 4 };
    expect(prepareCoplanarFloorLayers(new Group().add(outer)).pairs).toEqual([]);
  });
});

describe("walls in the camera's way", () => {
  const square: RoomCutaway["polygon"] = [
    [0, 0],
    [4, 0],
    [4, 4],
    [0, 4],
  ];
  /** The wall on plan y = 0, for both directions of the outline. */
  const outlines: RoomCutaway[] = [
    { polygon: square, nodeEdges: { "south wall": 0 } },
    { polygon: [...square].reverse(), nodeEdges: { "south wall": 2 } },
  ];

  // The two names differ on purpose: `nodeEdges` is keyed by `userData.name`, which goes before
  // the node's own name.
  function southWall() {
    const wall = new Mesh(new PlaneGeometry());
    wall.name = "south_wall";
    wall.userData.name = "south wall";
    return wall;
  }

  test.each(outlines)("step aside, whichever way the outline runs", (cutaway) => {
    const wall = southWall();
    const root = room(wall);
    const view = prepareStaticRoom(root, cutaway);
    const camera = new PerspectiveCamera();
    // Plan y is -z. With the first outline, the edge has its middle at (2, 0) and the direction
    // (4, 0), so z = 2 gives -4 × -2 = 8, which is above 0 and hides the wall. z = -2 gives -8 and
    // shows it; z = 0 lies on the line and shows it too.
    const seenFrom = (z: number) => {
      camera.position.set(2, 1, z);
      view.update(camera);
      expect(cutawayNodeVisibleAt(wall, camera.position, cutaway)).toBe(wall.visible);
      return wall.visible;
    };
    expect([seenFrom(2), seenFrom(-2), seenFrom(0)]).toEqual([false, true, true]);

    // Something else hides the wall here. A camera that only rises keeps its x and z, so `update`
    // returns early and leaves the wall hidden; the next change of z sets it again.
    wall.visible = false;
    expect(staticRoomVisibilityCurrent(root, wall)).toBe(false);
    camera.position.y = 9;
    view.update(camera);
    expect(wall.visible).toBe(false);
    expect(seenFrom(-1)).toBe(true);
    expect(staticRoomVisibilityCurrent(root, wall)).toBe(true);
    // The wall's visibility belongs to the root that was prepared, so any other root gets
    // undefined.
    expect(staticRoomVisibilityCurrent(room(), wall)).toBeUndefined();
  });

  // One bad point drops the whole outline, even though both ends of edge 0 are intact in the last
  // three rows.
  test.each([["abc"], [[...square, null]], [[...square, [1]]], [[...square, ["a", "b"]]]])(
    "stay where they are when the outline is damaged: %j",
    (polygon) => {
      const cutaway = { polygon, nodeEdges: { "south wall": 0 } } as unknown as RoomCutaway;
      const wall = southWall();
      const camera = new PerspectiveCamera();
      // From here the wall would be hidden if the outline were whole.
      camera.position.z = 2;
      prepareStaticRoom(room(wall), cutaway).update(camera);
      expect(wall.visible).toBe(true);
      expect(cutawayNodeVisibleAt(wall, camera.position, cutaway)).toBeUndefined();
    },
  );

  test("a node without a valid edge is nobody's business", () => {
    // The corners have the indexes 0 to 3, so 4 and -1 find no starting point, and 1.5 isn't an
    // integer.
    for (const edge of [4, 1.5, -1]) {
      const cutaway = { polygon: square, nodeEdges: { "south wall": edge } };
      expect(cutawayNodeVisibleAt(southWall(), new Vector3(), cutaway)).toBeUndefined();
    }
    expect(cutawayNodeVisibleAt(southWall(), new Vector3(), undefined)).toBeUndefined();
  });
});
