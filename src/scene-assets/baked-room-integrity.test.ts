import { expect, test, vi } from "vitest";
import { deduplicateBakedGlb, readBakedRoomObjects } from "./baked-room-integrity.ts";
import { writeGlb } from "./glb.fixture.ts";

type Part = { instance: string; source: number; glass?: true; clear?: true; asset?: string };

const BINARY = new Uint8Array([1, 2, 3, 4]);

function glb(parts: Part[], document: object = {}): ArrayBuffer {
  const room = {
    scenes: [{ extras: { room: "studio" } }],
    materials: [{ name: "atlas_01_baked_unlit" }, { name: "glass" }],
    meshes: [{ primitives: [{ material: 0 }] }, { primitives: [{ material: 1 }] }],
    nodes: parts.map(({ instance, source, glass, clear, asset = "sofa" }) => ({
      mesh: glass ? 1 : 0,
      extras: {
        instanceId: instance,
        assetId: asset,
        source_instance: source,
        preserve_transparency: clear,
      },
    })),
  };
  return writeGlb({ ...room, ...document }, BINARY);
}

function parse(buffer: ArrayBuffer) {
  const view = new DataView(buffer);
  const length = view.getUint32(12, true);
  expect(view.getUint32(8, true)).toBe(buffer.byteLength);
  expect(length % 4).toBe(0);
  expect(new Uint8Array(buffer, 28 + length)).toEqual(BINARY);
  return JSON.parse(new TextDecoder().decode(new Uint8Array(buffer, 20, length)));
}

function furniture(instanceId: string, sourceInstance: number, x = 0, turn = 0) {
  const originalTransform = {
    position: [x, 0, 0],
    rotation: [0, turn, 0],
    scale: [1, 1, 1],
    size: [2, 1, 1],
  };
  const identity = { instanceId, assetId: "sofa", sourceInstance };
  return { ...identity, originalCoordinates: "source-layout", originalTransform };
}

const pair: Part[] = [
  { instance: "early", source: 12 },
  { instance: "late", source: 40 },
];
const both = { version: 1, objects: [furniture("early", 12), furniture("late", 40)] };

test("of two coincident copies the later export entry is drawn", () => {
  const original = glb(pair);
  const before = original.slice(0);
  const { nodes, scenes } = parse(deduplicateBakedGlb(original, both));
  expect(original).toEqual(before);
  expect(nodes[0].mesh).toBeUndefined();
  expect(nodes[0].extras.renderedByInstance).toBe("late");
  expect(nodes[1].mesh).toBe(0);
  expect(scenes[0].extras).toEqual({
    room: "studio",
    bakedRoomIntegrity: {
      version: 1,
      duplicateInstances: 1,
      suppressedMeshes: 1,
      duplicates: [{ instanceId: "early", renderedBy: "late", assetId: "sofa", meshes: 1 }],
    },
  });
});

const glazed = (part: Part): Part => ({ ...part, glass: true, clear: true });

const placed = (x: number, from: number, to: number) => ({
  version: 1,
  objects: [furniture("early", 12, 0, from), furniture("late", 40, x, to)],
});

test.each([
  ["a hair's breadth apart", glb(pair), placed(0.00005, 0, 0), true],
  ["two tenths of a millimetre apart", glb(pair), placed(0.0002, 0, 0), false],
  ["turned across the full circle", glb(pair), placed(0, 359.9995, -0.0002), true],
  ["turned a little further", glb(pair), placed(0, 10, 10.002), false],
  ["with an extra part", glb([...pair, pair[1]!]), both, false],
  ["with an unbaked part", glb([pair[0]!, { ...pair[1]!, glass: true }]), both, false],
  ["with a pane of glass each", glb([...pair, ...pair.map(glazed)]), both, true],
  ["of which one is of glass", glb([pair[0]!, glazed(pair[1]!)]), both, false],
  ["named twice", glb(pair), { version: 1, objects: [...both.objects, both.objects[0]] }, false],
  ["of other furniture in the model", glb([pair[0]!, { ...pair[1]!, asset: "bed" }]), both, false],
  ["in an animated file", glb(pair, { animations: [{}] }), both, false],
  ["in a cut file", glb(pair).slice(0, -4), both, false],
  ["without a furniture document", glb(pair), null, false],
])("copies %s", (_, bytes, objects, duplicate) => {
  const result = deduplicateBakedGlb(bytes, objects);
  expect(result === bytes).toBe(!duplicate);
});

const result = {
  manifest_url: "https://store.example/room/manifest.json",
  bindings_url: "https://store.example/room/texture/bindings.json",
};
const manifest = { interaction: { objects: "objects.json" } };

test.each([
  [{ objects_url: "objects.json" }, "https://store.example/room/texture/objects.json"],
  [null, "https://store.example/room/objects.json"],
  [{ objects_url: "../objects.json" }, null],
  [{ objects_url: "https://other.example/objects.json" }, null],
  [{ objects_url: "objects.json?v=1" }, null],
  [{ objects_url: "a%2Fobjects.json" }, null],
  [{ objects_url: 5 }, null],
])("the furniture document named by %j is read only beside it", async (bindings, url) => {
  const read = vi.fn(async () => "document");
  const document = await readBakedRoomObjects(manifest, bindings, result, read);
  expect(document).toBe(url && "document");
  expect(read.mock.calls).toEqual(url ? [[url, { signal: undefined, timeoutMs: 8000 }]] : []);
});

test("an unreadable furniture document is none, an aborted load still fails", async () => {
  const failing = () => Promise.reject(new Error("404"));
  expect(await readBakedRoomObjects(manifest, null, result, failing)).toBeNull();
  const signal = AbortSignal.abort(new Error("room left"));
  const read = readBakedRoomObjects(manifest, null, result, failing, { signal });
  await expect(read).rejects.toThrow("room left");
});
