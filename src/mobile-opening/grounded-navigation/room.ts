/** The walking room over a grounded floor. */
import type { Vector3 } from "three";
import { toPoint } from "../navigation/graph/polylines.ts";
import { type Occupancy, overlaps, readOthers } from "../navigation/movement-checks.ts";
import { type GroundOptions, indexRoom } from "../navigation/room-ground.ts";
import { bindAnchors, furnished } from "../navigation/sidecar/anchor-rows.ts";
import type { FloorVerdict, UnavailableAction } from "../room-model/resident-room.ts";
import type { RoomContext } from "../room-model/room-context.ts";
import { groundedArtifactError } from "./artifact.ts";
import { createLegacyGroundedFloor, type GroundedFloor } from "./floor.ts";
import type { GroundedFloorPolicy } from "./floor-policy.ts";
import { buildGroundedNavigation } from "./graph.ts";
import type { StoredNavigation } from "./projection.ts";

export interface GroundedRoomOptions extends GroundOptions, Omit<StoredNavigation, "spawn"> {
  floorPolicy?: GroundedFloorPolicy;
  storedUnavailableActions: readonly UnavailableAction[];
  /** Answers what is used in place of the stored points. */
  projectStoredNavigation?(on: { floor: GroundedFloor }): StoredNavigation;
}

export type GroundedRoom = Awaited<ReturnType<typeof prepareGroundedHumanRoom>>;

/** Whether nobody else reaches into a body on a support of height `y`. Unreadable occupants block. */
export function dynamicClear(occupancy: Occupancy, x: number, z: number, y: number): boolean {
  if (!occupancy.getOccupants) return true;
  const others = readOthers(occupancy, occupancy.getCharacter?.());
  return typeof others !== "string" && !others.some((other) => overlaps(other, { x, y, z }));
}

function inspectFloor(floor: GroundedFloor, point: Vector3): FloorVerdict {
  const contact = floor.inspect(point);
  const evidence = floor.policy.version;
  if (contact.status !== "supported")
    return { status: "blocked", reason: contact.reason, evidence };
  const { supportY } = contact;
  return { status: "supported", y: supportY, supportY, point: contact.point, evidence };
}

/** Nothing that was stored is proved here: that is the hydration's last step. */
export async function prepareGroundedHumanRoom(
  context: RoomContext,
  spawn: Vector3,
  options: GroundedRoomOptions,
) {
  const { nodes, connectors } = options.storedGraph;
  const places = [
    ...nodes.map(({ point }) => point),
    ...connectors.flatMap(({ points }) => points),
  ];
  const ground = await indexRoom(context, options, [spawn, ...places.map(toPoint)]);
  const { furniture, floorY, check } = ground;
  const measured = { ...ground, policy: options.floorPolicy };
  const staticFloor = createLegacyGroundedFloor(measured);
  const floor = createLegacyGroundedFloor({
    ...measured,
    extraBodyClear: (x, z, y) => dynamicClear(options, x, z, y),
  });
  const stored = options.projectStoredNavigation?.({ floor }) ?? { ...options, spawn };
  const anchors = bindAnchors(stored.storedAnchors, furniture, check);
  if (!anchors) throw groundedArtifactError("furniture-binding-mismatch");
  const { storedGraph, seedExit } = stored;
  const graph = await buildGroundedNavigation({
    ...ground,
    floor,
    staticFloor,
    seed: stored.spawn,
    storedGraph,
  });
  check();
  return {
    ...ground.members,
    ...furnished(furniture, anchors, options.storedUnavailableActions),
    grounded: true,
    graph,
    storedGraph,
    staticFloor,
    seedExit,
    home: stored.spawn.clone(),
    floorY,
    isCurrent: graph.isCurrent ?? ground.current,
    inspectFloor: (point: Vector3) => inspectFloor(floor, point),
    admitMovementStep: floor.admitMovementStep,
    async prepareStandingPoint(point: Vector3, request?: { signal?: AbortSignal | null }) {
      const target = await graph.prepareDestination?.(point, request);
      return target && floor.inspect(target).status === "supported" ? target : null;
    },
    diagnostics: {
      fullGraphBuilds: 0,
      hydratedNodes: graph.nodes.length,
      groundedGraph: graph.diagnostics,
      groundedFloor: floor.diagnostics,
    },
  };
}
