import { expect, it, vi } from "vitest";
import { toPoint } from "../navigation/graph/polylines.ts";
import { produceLegacyNavigationArtifact } from "../navigation/legacy-navigation-producer.ts";
import { loadedBoxRoom, personAt, publish } from "../navigation/testing/published-room.ts";
import type { RoomSemantics } from "../room-model/resident-room.ts";
import { block } from "../room-model/testing/box-room.ts";
import {
  prepareLegacyHumanPublishedRoom,
  prepareLegacyHumanPublishedStartup,
} from "./legacy-human-published-room.ts";
import type { PublishedStartupOptions } from "./published-startup.ts";
import { prepareTolvaneHumanPublishedStartup } from "./tolvane-runtime-published-room.ts";

const artifact = await produceLegacyNavigationArtifact(await loadedBoxRoom(), {
  seed: toPoint([0, 0, 0]),
});
const seed = toPoint(artifact.graph.nodes[0].point);

async function published(options: PublishedStartupOptions = {}, change = {}) {
  const context = await loadedBoxRoom();
  const reader = await publish(context, { ...artifact, ...change });
  return [context, { reader, getOccupants: () => [], ...options }] as const;
}

it("starts at the nearest node that is clear of people, pets aside", async () => {
  const beside = async (kind: "human" | "pet") => {
    const getOccupants = () => [{ ...personAt(0, 0), kind }];
    const startup = await prepareLegacyHumanPublishedStartup(
      ...(await published({ getOccupants })),
    );
    return startup.status === "ready" && startup.point.distanceTo(seed);
  };
  expect([await beside("human"), await beside("pet")]).toEqual([
    expect.closeTo(0.6),
    expect.closeTo(0),
  ]);
});

it("falls back with the reason, but throws where required occupants can't be read", async () => {
  const start = async (...how: Parameters<typeof published>) =>
    prepareLegacyHumanPublishedStartup(...(await published(...how)));
  expect(await start({ getOccupants: () => [{ ...personAt(0, 0), radius: 9 }] })).toMatchObject({
    reason: "navigation-artifact-hydration-rejected",
    detail: "navigation-artifact-spawn-unavailable",
  });
  expect(await start({}, { geometryLayout: [] })).toMatchObject({
    detail: "legacy-navigation-artifact-geometry-layout-mismatch",
  });
  expect(await start({}, { version: 4 })).toMatchObject({
    reason: "navigation-artifact-version-unsupported",
  });
  await expect(start({ getOccupants: undefined, requireOccupants: true })).rejects.toThrow(
    "human-placement-occupancy-unavailable",
  );
});

it("never costs the resident the room", async () => {
  const [context, sound] = await published();
  const cut = { ...sound, reader: async () => new ArrayBuffer(5) };
  const unread = { ...sound, getOccupants: undefined, requireOccupants: true };
  for (const [options, sidecarReason] of [
    [cut, "navigation-artifact-checksum-mismatch"],
    [unread, "human-placement-occupancy-unavailable"],
  ] as const) {
    expect(await prepareTolvaneHumanPublishedStartup(context, options)).toMatchObject({
      room: { navigationArtifact: { source: "local-live", sidecarReason } },
    });
  }
  const policies = [sound, cut].map(async (options) => {
    const room = await prepareLegacyHumanPublishedRoom(context, seed, options);
    return [room.movementPolicy, room.navigationArtifact?.status];
  });
  expect(await Promise.all(policies)).toEqual([
    ["walk", "ready"],
    ["placement", "fallback"],
  ]);
});

it("brings the seats of a sidecar that was only late, and keeps the targets beside them", async () => {
  const load = () => loadedBoxRoom([block(5, [-0.5, 0, -0.9], [0.5, 0.45, -0.4])]);
  const sofa = {
    sourceInstance: "5",
    category: "沙发",
    bounds: { min: [-0.5, 0, -0.9], max: [0.5, 0.45, -0.4] },
    pivot: [0, 0, -0.65],
  };
  const semanticsPreparation = { take: async () => [sofa] as unknown as RoomSemantics };
  const context = await load();
  const read = await publish(
    context,
    await produceLegacyNavigationArtifact(await load(), {
      seed: toPoint([0, 0, 0.5]),
      semanticsPreparation,
    }),
  );
  const reader = vi.fn(read).mockReturnValueOnce(new Promise(() => {}));
  const startup = await prepareTolvaneHumanPublishedStartup(context, {
    reader,
    semanticsPreparation,
    getOccupants: () => [],
    timeoutMs: 1,
  });
  if (startup.status !== "ready") throw new Error(startup.reason);
  const { room } = startup;
  expect(room.anchors.seats).toEqual([]);
  expect(await startup.furnish?.()).toBe(true);
  expect(room.anchors.seats).toMatchObject([{ key: "5" }]);
  expect(room.navigationArtifact).toMatchObject({
    source: "historical-v2-live",
    sidecarReason: null,
  });
  expect(room.availableAction?.("relax", "5")).toBe(true);
});
