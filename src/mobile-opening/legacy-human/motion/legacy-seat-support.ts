import { Vector3 } from "three";
import { clamp } from "../../../lib/numbers.ts";
import type { GeometryQueries } from "../../geometry/presence-geometry-runtime.ts";
import { anchorRotation } from "../../room-model/action-request.ts";
import { cushionAt } from "./legacy-seat-contact.ts";
import type {
  FootSupportReport,
  SeatClearanceReport,
  SeatContactFit,
  SeatedLegChain,
  SeatPlacement,
} from "./motion-types.ts";
import type { Seat } from "./seated-legs.ts";

export type SeatGeometry = Pick<GeometryQueries, "down" | "capsuleClear" | "batch">;

/** The legs in the world, for somebody who sits at a point of a seat. */
export type SeatProjection = (
  point: Vector3,
  surface: number,
) => { feet: SeatedLegChain[]; surface: number; contact: SeatContactFit | null };

interface Scene {
  seat: Seat;
  geometry: SeatGeometry;
  floorY: number;
  forward: Vector3;
  side: Vector3;
  halfFootWidth: number;
}

/** How far back into the seat a body is tried; metres. */
const RETREATS = [0.025, 0.05, 0.075, 0.1];
const CUSHION_MARGIN = 0.06;
/** Heel and ball, in lengths from the ankle to the toe. */
const STATIONS = [-0.3, 0.75];

function footSupport(scene: Scene, legs: readonly SeatedLegChain[]): FootSupportReport {
  const { geometry, floorY, halfFootWidth } = scene;
  const isOverFloor = ({ x, z }: Vector3) =>
    geometry
      .down(x, z, floorY + 0.07, floorY - 0.06, true, 0.55)
      .some(({ kind, y }) => kind === "architecture" && Math.abs(y - floorY) <= 0.025);
  const feet = legs.map(({ side, ankle, toe }) => {
    const stations = STATIONS.map((along) => {
      const point = ankle.clone().lerp(toe, along);
      const samples = [-1, 0, 1].map((across) =>
        isOverFloor(point.clone().addScaledVector(scene.side, across * halfFootWidth)),
      );
      const supported = samples[1] && (samples[0] || samples[2]);
      return { point: point.toArray(), samples, supported };
    });
    return { side, stations, supported: stations.every(({ supported }) => supported) };
  });
  return { feet, supported: feet.length === 2 && feet.every(({ supported }) => supported) };
}

function clearanceAt(
  { geometry, side }: Scene,
  point: Vector3,
  chains: readonly SeatedLegChain[],
): SeatClearanceReport {
  const torso = [-0.065, 0, 0.065].map((across) => {
    const above = (y: number) => new Vector3(0, y, 0).add(point).addScaledVector(side, across);
    return geometry.capsuleClear(above(0.21), above(0.68), 0.085);
  });
  const legs = chains.map(({ hip, knee, ankle }) => ({
    upper: geometry.capsuleClear(hip, knee, 0.05, 0.04),
    lower: geometry.capsuleClear(knee, ankle, 0.045, 0.04),
  }));
  const clear = torso.every(Boolean) && legs.every(({ upper, lower }) => upper && lower);
  return { torso, legs, clear };
}

/** The cushion some way behind a point, if there is cushion all around that too. */
function cushionBehind({ seat, geometry, forward }: Scene, from: Vector3, distance: number) {
  const point = from.clone().addScaledVector(forward, -distance);
  const y = cushionAt(geometry, seat, point, seat.surface + 0.065, seat.surface - 0.065);
  if (y === undefined) return null;
  const isCushioned = [-CUSHION_MARGIN, CUSHION_MARGIN]
    .flatMap((by) => [point.clone().setX(point.x + by), point.clone().setZ(point.z + by)])
    .every((near) => cushionAt(geometry, seat, near, y + 0.06, y - 0.06) !== undefined);
  return isCushioned ? point.setY(y) : null;
}

function refine(scene: Scene, admitted: Vector3, project: SeatProjection): SeatPlacement {
  function sitAt(position: Vector3, surface: number, offset: number) {
    const { feet, surface: poseSurface, contact } = project(position, surface);
    const support = footSupport(scene, feet);
    const clearance = clearanceAt(scene, position, feet);
    const pose = { position, surface, poseSurface, contact, offset, support };
    return { pose, clearance, fits: support.supported && clearance.clear };
  }
  const first = sitAt(admitted, scene.seat.surface, 0);
  if (first.fits) return { ...first.pose, status: "supported" };
  for (const distance of RETREATS) {
    const point = cushionBehind(scene, admitted, distance);
    const next = point && sitAt(point, point.y, distance);
    if (next?.fits)
      return { ...next.pose, status: "adjusted", originalSupport: first.pose.support };
  }
  return { ...first.pose, status: "unresolved", clearance: first.clearance };
}

/** Moves a seat's point back until both shoes are on the floor and the body is clear. Never refuses. */
export function refineLegacySeatSupport(
  seat: Seat,
  geometry: SeatGeometry | null | undefined,
  project: SeatProjection,
  height: number,
): SeatPlacement {
  const { surface, floorY = Number.NaN } = seat;
  const position = (seat.position ?? seat.approach).clone();
  const unchanged = { position, surface, offset: 0 };
  if (!geometry || !Number.isFinite(floorY))
    return { ...unchanged, status: "geometry-unavailable" };
  const rotation = anchorRotation(seat);
  const scene = {
    seat,
    geometry,
    floorY,
    forward: new Vector3(0, 0, 1).applyQuaternion(rotation),
    side: new Vector3(1, 0, 0).applyQuaternion(rotation),
    halfFootWidth: clamp(0.018 * height, 0.024, 0.04),
  };
  try {
    return geometry.batch(() => refine(scene, position, project));
  } catch {
    return { ...unchanged, status: "unresolved", reason: "geometry-query-failed" };
  }
}
