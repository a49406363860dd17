import { Box3, Vector3 } from "three";
import { expect, it, vi } from "vitest";
import { ROOM_KEYS } from "../../../sample-world/rooms/index.ts";
import { openSampleRoom } from "../../../sample-world/testing/sample-room.ts";
import { createGeometryQueries } from "../geometry/presence-geometry-runtime.ts";
import { findPresencePosition, type PositionOptions } from "./presence-placement.ts";
import { block, boxRoom } from "./testing/box-room.ts";

const at = (x: number, z: number) => new Vector3(x, 0, z);
const find = ({ root, bounds }: ReturnType<typeof boxRoom>, options?: PositionOptions) =>
  findPresencePosition(
    root,
    bounds,
    { position: new Vector3(4, 4, 4) },
    { yieldControl() {}, ...options },
  );

it.each(ROOM_KEYS)("finds the same open floor in the %s, prepared or not", async (key) => {
  const { root } = openSampleRoom(key);
  const room = { root, bounds: new Box3().setFromObject(root) };
  const point = (await find(room, { asyncPreparation: true }))!;
  const geometry = createGeometryQueries([{ kind: "furniture", nodes: [root], standable: false }]);
  expect(point.y).toBeLessThan(0.03);
  expect(geometry.down(point.x, point.z, 1.7, 0.05, true, 0)).toEqual([]);
  expect(await find(room)).toEqual(point);
});

it("passes over a pocket for open floor, unless the judge likes nothing else", async () => {
  const room = boxRoom([
    block(0, [-1.2, 0, -2], [-1.1, 1, -1.1]),
    block(1, [-2, 0, -1.2], [-1.1, 1, -1.1]),
  ]);
  const preferredPoint = at(-1.6, -1.6);
  const isPocket = ({ x, z }: Vector3) => x < -1.2 && z < -1.2;
  expect(isPocket((await find(room, { preferredPoint }))!)).toBe(false);
  const validateCandidate = async (point: Vector3) => ({
    status: isPocket(point) ? "ready" : "unsupported",
  });
  expect(await find(room, { preferredPoint, validateCandidate })).toMatchObject({
    x: expect.closeTo(-1.6, 0.8),
    z: expect.closeTo(-1.6, 0.8),
  });
  expect(await find(room, { avoidPoints: [{ point: at(0, 0), radius: 3 }] })).toBeNull();
});

it("searches an unlabelled room by rays, never under its table, and gives way by the clock", async () => {
  const floors = [block(undefined, [-2, -0.1, -2], [2, 0, 2])];
  const room = boxRoom([block(undefined, [-1, 0.7, -1], [1, 0.75, 1])], { floors });
  let time = 0;
  const [yieldControl, validateCandidate] = [vi.fn(), vi.fn(() => true)];
  const point = (await find(room, { now: () => time++, yieldControl, validateCandidate }))!;
  expect(Math.max(Math.abs(point.x), Math.abs(point.z))).toBeGreaterThan(1.1);
  expect(point.y).toBeCloseTo(0.006, 5);
  expect(validateCandidate).toHaveBeenCalledExactlyOnceWith(
    point,
    expect.objectContaining({ graph: null }),
  );
  expect(yieldControl.mock.calls.length).toBeGreaterThan(30);
});

it("finds the floor on a deep foundation in slices, where an abort is no refusal", async () => {
  const room = boxRoom([], { floors: [block(-1, [-2, -3, -2], [2, 0, 2])] });
  expect((await find(room))?.y).toBeCloseTo(0.006, 5);
  const owner = new AbortController();
  // Each look at the clock takes a millisecond.
  let time = 0;
  const yieldControl = () => time > 9 && owner.abort(new Error("left"));
  const search = find(room, { signal: owner.signal, yieldControl, now: () => time++ });
  await expect(search).rejects.toThrow("left");
});

it("ends when the room changes under its judge, and ends its worker with its owner", async () => {
  const chair = block(0, [1, 0, 1], [1.5, 1, 1.5]);
  await expect(
    find(boxRoom([chair]), { validateCandidate: () => chair.translateX(0.1) }),
  ).rejects.toThrow("Presence placement geometry changed during qualification");
  const owner = new AbortController();
  const postMessage = () => queueMicrotask(() => owner.abort(new Error("left")));
  const worker = Object.assign(new EventTarget(), { postMessage, terminate: vi.fn() });
  const workerFactory = () => worker as unknown as Worker;
  await expect(
    find(boxRoom(), { asyncPreparation: true, signal: owner.signal, workerFactory }),
  ).rejects.toThrow("left");
  expect(worker.terminate).toHaveBeenCalled();
});
