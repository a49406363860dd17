import { Group, type Vector3 } from "three";
import { expect, it } from "vitest";
import type { PlacementOccupant } from "../room-model/room-context.ts";
import { block } from "../room-model/testing/box-room.ts";
import { flatDistance, pairsOf, toPoint } from "./graph/polylines.ts";
import type { LegacyNavigationArtifact } from "./legacy-navigation-artifact.ts";
import { hydrateLegacyNavigationArtifact } from "./legacy-navigation-hydration.ts";
import { produceLegacyNavigationArtifact } from "./legacy-navigation-producer.ts";
import { BODY_WITNESS_KERNEL } from "./sidecar/legacy-navigation-identity.ts";
import { loadedBoxRoom, personAt } from "./testing/published-room.ts";

/** A threshold runs right across the room. */
const load = () => loadedBoxRoom([block(1, [0.3, 0, -1], [0.5, 0.2, 1])]);
const [from, to] = [toPoint([-1, 0.006, 0]), toPoint([1.1, 0.006, 0.05])];
const sidecar = JSON.stringify(await produceLegacyNavigationArtifact(await load(), { seed: from }));

async function hydrate(alter: (artifact: LegacyNavigationArtifact) => unknown = () => {}) {
  const artifact: LegacyNavigationArtifact = JSON.parse(sidecar);
  const spawn = toPoint(artifact.graph.nodes[0].point);
  alter(artifact);
  const context = await load();
  const character = { root: new Group(), height: 1.66, disposed: false };
  const occupants: PlacementOccupant[] = [];
  const controller = new AbortController();
  const room = await hydrateLegacyNavigationArtifact(context, spawn, artifact, {
    identity: artifact.identity,
    signal: controller.signal,
    getCharacter: () => character,
    getOccupants: () => occupants,
  });
  const walk = (point: Vector3) => room.inspectFloor(point, { role: "route-waypoint", character });
  return { room, graph: room.graph, context, character, occupants, controller, walk };
}

it("rises ahead of a step, on published proofs, and trusts a waypoint only where it was put", async () => {
  const { room, graph, walk } = await hydrate();
  const route = graph.route(from, to)!;
  expect(Math.max(...route.map(({ y }) => y))).toBeCloseTo(0.206);
  for (const [a, b] of pairsOf(route)) {
    expect(Math.abs(a.y - b.y)).toBeLessThanOrEqual(0.9 * flatDistance(a, b) + 1e-9);
  }
  expect(route.map(walk).every(({ status }) => status === "supported")).toBe(true);
  expect(room.diagnostics.localStaticBodyQueries).toBe(0);
  expect(walk(route[3]).evidence).toBe("legacy-published-edge-proof");
  expect(walk(route.at(-1)!).evidence).toBe("legacy-owned-live-body-query");
  route[3].z += 0.01;
  expect(walk(route[3]).evidence).toBe("legacy-route-floor-query");
});

it("asks the geometry again for every height of which the witness kernel has no witness", async () => {
  const { graph } = await hydrate((artifact) => {
    artifact.identity = { ...artifact.identity, kernelSha256: BODY_WITNESS_KERNEL };
    for (const proof of artifact.graph.proofs) proof.bodyWitnesses = [proof.floorY];
  });
  const receipts = graph.route(from, to)!.map((point) => graph.routeEvidence(point)!);
  const lifted = receipts.find(({ point, floorY }) => point.y > floorY + 0.02);
  expect(receipts[1].bodyProofSource).toBe("exact-body-witness");
  expect(lifted).toMatchObject({ staticInterior: true, bodyProofSource: "live-body-query" });
});

it("minds who walks, who is in the way, and whether the room is still the same", async () => {
  const { graph, context, character, occupants, controller, walk } = await hydrate();
  const waypoint = graph.route(from, to)![8];
  occupants.push(personAt(waypoint.x, waypoint.z + 0.4));
  expect([graph.canRoute(from, to), walk(waypoint).reason]).toEqual([
    false,
    "legacy-artifact-route-occupied",
  ]);
  occupants[0].radius = 0;
  expect(walk(waypoint).reason).toBe("legacy-artifact-occupancy-invalid");
  occupants.pop();
  expect(graph.canRoute(from, to)).toBe(true);
  expect(graph.canRoute(from, to, { traversalAdmission: {} })).toBe(false);
  character.height = 1.7;
  expect(walk(waypoint).reason).toBe("legacy-artifact-actor-profile-mismatch");
  context.root.children[1].position.x += 0.1;
  expect(walk(waypoint).reason).toBe("legacy-room-geometry-changed");
  controller.abort();
  expect(walk(waypoint).reason).toBe("legacy-room-owner-changed");
  expect(() => graph.route(from, to)).toThrow(expect.objectContaining({ name: "AbortError" }));
});

it("passes no sample that lacks a proof", async () => {
  const { graph } = await hydrate(({ graph: { proofs } }) => {
    for (const { point } of proofs) if (Math.abs(point[0] + 0.25) < 0.05) point[1] += 1e-12;
  });
  expect(graph.route(from, to)).toBeNull();
});

it.each<[string, (artifact: LegacyNavigationArtifact) => unknown]>([
  ["shape-invalid", ({ graph }) => graph.nodes[0].point.pop()],
  ["graph-invalid", ({ graph }) => graph.nodes[0].segments.pop()],
  ["geometry-layout-mismatch", ({ geometryLayout }) => (geometryLayout[1].matrix[12] += 1e-9)],
  ["semantic-or-profile-mismatch", ({ profile }) => (profile.seed[0] += 1)],
  ["spawn-floor-invalid", ({ graph }) => (graph.proofs[graph.nodes[0].proof].standing = null)],
  [
    "furniture-binding-mismatch",
    ({ anchors, bounds, profile }) => {
      const pose = { yaw: 0, surface: null, floorY: null, position: null, quaternion: null };
      anchors.plants.push({ key: "1", category: null, bounds, approach: profile.seed, ...pose });
    },
  ],
])("refuses with %s", async (code, alter) => {
  await expect(hydrate(alter)).rejects.toThrow(`legacy-navigation-artifact-${code}`);
});
