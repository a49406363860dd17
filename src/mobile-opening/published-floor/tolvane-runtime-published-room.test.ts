import { Box3, Group, MathUtils, Vector3 } from "three";
import { describe, expect, it, vi } from "vitest";
import { createOwnedRoomSemantics } from "../room-files/owned-room-semantics.ts";
import type { SeatAnchor } from "../room-model/resident-room.ts";
import type { RoomContext } from "../room-model/room-context.ts";
import { block, boxRoom } from "../room-model/testing/box-room.ts";
import { createTolvanePlayableRoom } from "./tolvane-playable-floor.ts";
import {
  prepareTolvaneHumanPublishedRoom,
  prepareTolvaneHumanPublishedStartup,
  selectPublishedHumanSpawn,
} from "./tolvane-runtime-published-room.ts";

const at = (x: number, z: number, y = 0.006) => new Vector3(x, y, z);

async function ready(...start: Parameters<typeof prepareTolvaneHumanPublishedStartup>) {
  const startup = await prepareTolvaneHumanPublishedStartup(...start);
  if (startup.status !== "ready") throw new Error(startup.reason);
  return startup;
}

describe("a room with a floor", () => {
  it("starts in the open without sidecar or semantics, and is handed out for that spawn only", async () => {
    const context = boxRoom([block(0, [-2, 0, -2], [0.3, 0.5, 2])]);
    const take = vi.fn(() => Promise.reject(new Error("offline")));
    const startup = await ready(context, { semanticsPreparation: { take }, spawn: at(0.6, 1.7) });
    const { room, point } = startup;
    expect(room.navigationArtifact).toEqual({
      status: "ready",
      source: "local-live",
      sidecarStatus: "fallback",
      sidecarReason: "navigation-artifact-missing",
      fullGraphBuilds: 0,
      spawnSource: "playable-floor",
      movementPolicy: "tolvane-playable-floor/20261029",
    });
    expect(take).toHaveBeenCalledOnce();
    expect(point.x).toBeCloseTo(1.25);
    expect(room.graph.nodes[0].point).toEqual(point);
    expect(await selectPublishedHumanSpawn(room)).toEqual({ point, occupancy: "overlap-allowed" });
    const options = { publishedStartup: startup };
    expect(await prepareTolvaneHumanPublishedRoom(context, point, options)).toBe(room);
    await expect(
      prepareTolvaneHumanPublishedRoom(context, point.clone().setX(1.251), options),
    ).rejects.toThrow("navigation-artifact-startup-point-changed");
  });

  it.each([0, 0.04, 0.2, 0.5])("lives in the house, not in the garden %d m below", (depth) => {
    const house = [
      block(-1, [-2, -0.1, -2], [2, 0, 2]),
      block(-1, [-2.1, -0.1, -2], [-2, 2.5, 2]),
      block(-1, [2, -0.1, -2], [2.1, 2.5, 1]),
    ];
    const garden = block(-2, [-6, -depth - 0.1, -6], [6, -depth, 6]);
    const pieces = [-1.5, 1.5].map((x, key) => {
      const piece = block(key, [x - 0.4, 0, -2], [x + 0.4, 0.8, -1.4]);
      piece.userData.interactionRoot = true;
      return piece;
    });
    const { graph } = createTolvanePlayableRoom(boxRoom(pieces, { floors: [...house, garden] }));
    expect(graph.nodes.length).toBeGreaterThan(10);
    for (const { point } of graph.nodes)
      expect([Math.abs(point.x) < 2, point.y]).toEqual([true, expect.closeTo(0.006)]);
  });

  describe.each([0.04, 0.2])("at an angle, with trees in a garden %d m below", (depth) => {
    const WALLS = {
      west: block(-1, [-2.1, -0.1, -2.1], [-2, 2.5, 2]),
      east: block(-1, [2, -0.1, -2.1], [2.1, 2.5, 2]),
      north: block(-1, [-2, -0.1, -2.1], [2, 2.5, -2]),
    };
    const net = Array.from({ length: 20 }, (_, step) => -4.75 + step / 2);

    /** On which places of a net one can stand, in the house's own frame. */
    function walkable(
      walls: readonly (keyof typeof WALLS)[],
      degrees: number,
      isPlotTurned = true,
    ) {
      const things = [-3, 0, 3].map((x, key) => {
        const [half, bottom] = x ? [0.6, -depth] : [0.4, 0];
        const thing = block(key, [x - half, bottom, -half], [x + half, 1.2, half]);
        thing.userData.interactionRoot = true;
        return thing;
      });
      const house = new Group().add(...things, block(-1, [-2, -0.1, -2], [2, 0, 2]));
      house.add(...walls.map((side) => WALLS[side].clone()));
      house.rotation.y = MathUtils.degToRad(degrees);
      const root = new Group().add(house);
      (isPlotTurned ? house : root).add(block(-2, [-6, -depth - 0.1, -6], [6, -depth, 6]));
      const { graph } = createTolvanePlayableRoom({ root });
      return net
        .flatMap((x) => net.map((z) => at(x, z)))
        .filter((place) => graph.destination(house.localToWorld(place.clone())))
        .map(({ x, z }) => `${x} ${z}`);
    }

    it.each([
      ["two walls that face each other", ["west", "east"]],
      ["two walls in a corner", ["west", "north"]],
      ["three walls", ["west", "north", "east"]],
    ] as const)("is lived in as along the axes, with %s", (_, walls) => {
      const places = walkable(walls, 0);
      expect(places).toHaveLength(60);
      for (const angle of [4, 7.5, 15, 22.5, 37, 45, 60, 75, 135, 200, 330]) {
        expect(walkable(walls, angle), `at ${angle}°`).toEqual(places);
        expect(walkable(walls, angle, false), `at ${angle}°, on a straight plot`).toEqual(places);
      }
    });
  });

  it("walks off a platform that bears most things, and on the floor around it", () => {
    const walls = [-3, 3].map((x) => block(-1, [x - 0.1, 0, -2.5], [x + 0.1, 2.5, 2.5]));
    const floors = [
      block(-1, [-3, -0.1, -2.5], [3, 0, 2.5]),
      block(-2, [-2, 0, -1.5], [2, 0.12, 1.5]),
    ];
    const sofa = block(1, [-1.5, 0.12, -1.2], [0.5, 0.9, -0.3]);
    sofa.userData.interactionRoot = true;
    const { graph, floorY } = createTolvanePlayableRoom(boxRoom([sofa, ...walls], { floors }));
    expect(floorY).toBeCloseTo(0.12);
    expect(graph.route(at(0, 1), at(2.5, 2))?.at(-1)?.y).toBeCloseTo(0.006);
  });

  it("puts a free step on the floor, and leaves a step to furniture its own height", () => {
    const { admitMovementStep } = createTolvanePlayableRoom(boxRoom());
    const step = { from: at(0, 0), to: at(0.005, 0, 0.1) };
    const request = { anchor: { approach: at(1, 0) } };
    expect(admitMovementStep(step)).toMatchObject({ position: { y: expect.closeTo(0.006) } });
    expect(admitMovementStep({ ...step, request })).toMatchObject({ position: { y: 0.1 } });
    expect(admitMovementStep({ from: at(1.9, 0), to: at(1.905, 0), request })).toEqual({
      status: "blocked",
      reason: "tolvane-floor-unavailable",
    });
  });

  it("keeps what a sidecar's room brought, on a floor of its own", () => {
    const context = boxRoom();
    const relax = { key: "3" } as SeatAnchor;
    const previous = { ...createTolvanePlayableRoom(context), triangles: 12, relax };
    const room = createTolvanePlayableRoom(context, { previous });
    expect(room).toMatchObject({ triangles: 12, relax });
    expect(room.anchors).toBe(previous.anchors);
    expect(room.furniture).toBe(previous.furniture);
    expect(room.graph).not.toBe(previous.graph);
  });

  it("refuses everything once its geometry root is replaced", async () => {
    const context: RoomContext = boxRoom();
    const { room, point } = await ready(context);
    context.geometryRoot = new Group();
    expect(room.inspectFloor?.(point).reason).toBe("tolvane-owner-unavailable");
    expect(room.graph.route(point, at(1, 1))).toBeNull();
    expect(await selectPublishedHumanSpawn(room)).toBeNull();
    await expect(room.graph.prepareDestination?.(point)).rejects.toThrow(
      "Tolvane room owner changed",
    );
  });

  it("never turns a lost owner into another floor", async () => {
    const context = boxRoom();
    const owner = new AbortController();
    const aborted = prepareTolvaneHumanPublishedStartup(context, { signal: owner.signal });
    owner.abort();
    await expect(aborted).rejects.toThrow("Tolvane live owner changed");
    const semanticsPreparation = createOwnedRoomSemantics<RoomContext, []>(context, {
      read: async () => [],
    });
    semanticsPreparation.dispose();
    await expect(
      prepareTolvaneHumanPublishedStartup(context, { semanticsPreparation }),
    ).rejects.toThrow("Room semantics owner changed");
  });
});

describe("a room without architecture", () => {
  const table = () => block(0, [-0.5, 1, -0.5], [0.5, 1.7, 0.5]);
  const unlabelled = () =>
    boxRoom([table()], { floors: [block("floor", [-2, 0.7, -2], [2, 1, 2])] });

  it("is measured where all but the furniture is unmarked", async () => {
    const floors = [block(undefined, [-2, 0.7, -2], [2, 1, 2])];
    const { room, point } = await ready(boxRoom([table()], { floors }));
    expect(room.navigationArtifact).toMatchObject({ source: "local-live" });
    expect(point.y).toBeCloseTo(1.006, 5);
  });

  it.each([
    [undefined, "loaded-room-bounds", 1],
    [at(1, 1, 1.016), "retained-stance", 1.01],
  ])("gets an estimated floor (spawn %o)", async (spawn, spawnSource, floorY) => {
    const { room, point } = await ready(unlabelled(), { spawn });
    expect(room.navigationArtifact).toMatchObject({
      source: "runtime-estimated-floor",
      sidecarReason: "tolvane-live-floor-unavailable",
      resourceDegraded: true,
      spawnSource,
    });
    expect(room.graph.nodes).toHaveLength(1);
    expect(point.y).toBeCloseTo(floorY + 0.006, 5);
    expect(room.graph.route(at(-1, 0), at(1, 0))?.length).toBeGreaterThan(2);
    expect(room.admitMovementStep?.({ from: at(1, 1), to: at(1, 1.005) })).toMatchObject({
      estimated: true,
      position: { z: 1.005, y: point.y },
    });
  });

  it("tells why there is no floor when its bounds have no area", async () => {
    const context = { ...unlabelled(), bounds: new Box3(at(-2, 0), at(2, 0, 2)) };
    const publishedStartup = await prepareTolvaneHumanPublishedStartup(context);
    expect(publishedStartup).toMatchObject({ status: "fallback", actionPlan: null });
    await expect(
      prepareTolvaneHumanPublishedRoom(context, at(0, 0), { publishedStartup }),
    ).rejects.toThrow("tolvane-live-floor-unavailable");
  });
});
