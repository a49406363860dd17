/** Where a proposal puts a body on a seat, and from where it can get there. */
import { type Quaternion, Vector3 } from "three";
import { flatDistance, yawRotation } from "../../../body/standing.ts";
import type { FloorGraph } from "../../../room-model/floor-graph-port.ts";
import type { CurvedBodyProposal } from "./curved-records.ts";

export interface SeatPlace {
  /** Of the seated root; its height means nothing. */
  position: Vector3;
  quaternion: Quaternion;
  yaw: number;
}

/** How far from a seat one may stand, as shares of the body's height. */
const STATION_REACH = { least: 0.1, most: 0.55 };
const STATION_LEVEL = 0.06;
const NOT_BEHIND = -0.3;

/** A body's +x, −x, +z and −z, laid level. */
export const levelAxes = (facing: Quaternion) =>
  [new Vector3(1, 0, 0), new Vector3(-1, 0, 0), new Vector3(0, 0, 1), new Vector3(0, 0, -1)].map(
    (axis) => axis.applyQuaternion(facing).setY(0).normalize(),
  );

/** `hip` is the hips' place in the root's frame. */
export function placeProposal(seat: SeatPlace, spec: CurvedBodyProposal, hip: Vector3): SeatPlace {
  const { yaw = 0, lateral = 0, offset = 0, hipTarget } = spec;
  const quaternion = seat.quaternion.clone().multiply(yawRotation(yaw));
  const position = hipTarget
    ? new Vector3(hipTarget[0], seat.position.y, hipTarget[1]).sub(
        hip.clone().setY(0).applyQuaternion(quaternion),
      )
    : new Vector3(lateral, 0, offset).applyQuaternion(quaternion).add(seat.position);
  return { position, quaternion, yaw: seat.yaw + yaw };
}

/** The graph's own points, nearest first. `leastCosine` is to the way that the body faces. */
export function stationsBefore(
  { position, quaternion }: SeatPlace,
  { graph, floorY = 0 }: { graph?: Pick<FloorGraph, "nodes">; floorY?: number },
  height: number,
  leastCosine = NOT_BEHIND,
): Vector3[] {
  const forward = new Vector3(0, 0, 1).applyQuaternion(quaternion);
  const away = (point: Vector3) => flatDistance(point, position);
  return (graph?.nodes ?? [])
    .map(({ point }) => point)
    .filter(
      (point) =>
        Math.abs(point.y - floorY) <= STATION_LEVEL &&
        away(point) >= STATION_REACH.least * height &&
        away(point) <= STATION_REACH.most * height &&
        point.clone().sub(position).setY(0).normalize().dot(forward) >= leastCosine,
    )
    .sort((a, b) => away(a) - away(b));
}
