import {
  BufferAttribute,
  BufferGeometry,
  DataTexture,
  Group,
  InterleavedBuffer,
  InterleavedBufferAttribute,
  Mesh,
  MeshBasicMaterial,
  Texture,
} from "three";
import { expect, test, vi } from "vitest";
import { estimateRoomMemory } from "./room-memory.ts";
import { createRoomMemoryCache } from "./room-memory-cache.ts";

const MIB = 1024 * 1024;

test("shared buffers and images count once in memory, every texture on the GPU", () => {
  const block = new Float32Array(24);
  const interleaved = new InterleavedBuffer(block, 6);
  const geometry = new BufferGeometry()
    .setAttribute("position", new InterleavedBufferAttribute(interleaved, 3, 0))
    .setAttribute("normal", new InterleavedBufferAttribute(interleaved, 3, 3))
    .setIndex(new BufferAttribute(new Uint16Array(block.buffer, 0, 6), 1));
  const image = { width: 30, height: 10 };
  const [map, lightMap] = [new Texture(image), new Texture(image)];
  const wide = new DataTexture(new Float32Array(400), 10, 10);
  const root = new Group().add(new Mesh(geometry, new MeshBasicMaterial({ map, lightMap })));
  expect(estimateRoomMemory(root, { textures: [wide], overheadBytes: 0 })).toEqual({
    geometryCpuBytes: 96,
    geometryGpuBytes: 108,
    textureCpuBytes: 1200 + 1600,
    textureGpuBytes: 1600 + 1600 + 1600,
    overheadBytes: 0,
    bytes: 96 + 108 + 2800 + 4800,
    textureCount: 3,
    imageCount: 2,
    geometryCount: 1,
  });
});

function room(key: string, mebibytes: number) {
  return { key, value: key, bytes: mebibytes * MIB, dispose: vi.fn() };
}

test("rooms are kept after a slow load only, the newest within the budget", () => {
  const cache = createRoomMemoryCache<string>();
  const early = room("early", 10);
  expect(cache.release(early)).toBe(false);
  expect(early.dispose).toHaveBeenCalledWith("early");

  expect(cache.observeLoad(1500)).toBe(true);
  cache.setActiveBytes(100 * MIB);
  const [first, second] = [room("first", 200), room("second", 200)];
  expect(cache.release(first)).toBe(true);
  expect(cache.release(first)).toBe(true);
  expect(cache.release(second)).toBe(true);
  expect(first.dispose).toHaveBeenCalledTimes(1);
  expect(cache.snapshot()).toMatchObject({ keys: ["second"], ownedBytes: 396 * MIB });

  const again = cache.take("second")!;
  expect(cache.snapshot().keys).toEqual([]);
  cache.release(again);
  expect(cache.reserve(417 * MIB)).toBeNull();
  expect(second.dispose).toHaveBeenCalledTimes(1);
  expect(cache.release(again)).toBe(false);
  const reservation = cache.reserve(300 * MIB)!;
  expect(cache.reserve(100 * MIB)).toBeNull();
  reservation.release();
  expect(cache.snapshot().availableBytes).toBe(316 * MIB);
});

test("count, a fast load and a full heap each free rooms, whatever their disposal does", () => {
  let heap = 0;
  const onDisposeError = vi.fn();
  const cache = createRoomMemoryCache<string>({ heapSample: () => heap, onDisposeError });
  cache.observeLoad(2000);
  const failing = room("a", 1);
  failing.dispose.mockImplementation(() => {
    throw new Error("lost context");
  });
  for (const one of [failing, room("b", 1), room("c", 1)]) cache.release(one);
  expect(cache.snapshot().keys).toEqual(["b", "c"]);
  expect(onDisposeError).toHaveBeenCalledWith(new Error("lost context"), "a");

  heap = 600 * MIB;
  cache.trim();
  expect(cache.snapshot().keys).toEqual([]);
  heap = 0;
  cache.release(room("d", 1));
  expect(cache.observeLoad(800)).toBe(false);
  expect(cache.snapshot().keys).toEqual([]);
  expect(() => cache.release({ ...room("e", 1), key: null })).toThrow("A room key is required");
});
