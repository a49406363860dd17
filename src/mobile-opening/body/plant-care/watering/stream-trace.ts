/** Where poured water flies and what it meets. Metres and seconds. */

import { Box3, type Object3D, type Vector3 } from "three";
import {
  createGeometryQueries,
  type GeometryQueries,
} from "../../../geometry/presence-geometry-runtime.ts";
import { isShownUnder, roomMeshes } from "../../../geometry/room-meshes.ts";
import { pieceGeometry } from "../../surfaces/piece-geometry.ts";
import type { Plant, PlantCareSurface } from "../care-surface.ts";
import { SOIL_UNEVENNESS } from "../pot-soil.ts";

export interface Jet {
  origin: Vector3;
  velocity: Vector3;
}

export interface StreamTrace {
  /** From the spout to where the water ends. */
  points: Vector3[];
  time: number;
  hit: "plant" | "room" | null;
}

/** A plant and what stands around it. */
export interface TraceScope {
  trace(jet: Jet): StreamTrace;
  /** Changes when any of it does. */
  revision(): number;
}

const GRAVITY = 9.81;
const STEP_SECONDS = 0.02;
const MAX_STEPS = 32;
/** No spout is farther from the soil. */
const SURROUNDINGS = 0.6;

/** How long water that starts upwards at `rise` takes to come `drop` lower. */
export const fallTime = (rise: number, drop: number) =>
  (rise + Math.sqrt(rise * rise + 2 * GRAVITY * drop)) / GRAVITY;

function fly(
  { origin, velocity }: Jet,
  plant: GeometryQueries,
  room: GeometryQueries,
): StreamTrace {
  const points = [origin.clone()];
  for (let step = 1; step <= MAX_STEPS; step += 1) {
    const [from, time] = [points[step - 1], step * STEP_SECONDS];
    const to = origin.clone().addScaledVector(velocity, time);
    to.y -= (GRAVITY * time * time) / 2;
    const toPlant = plant.rayDistance(from, to);
    const distance = Math.min(toPlant ?? Infinity, room.rayDistance(from, to) ?? Infinity);
    points.push(to);
    if (distance === Infinity) continue;
    const left = 1 - distance / from.distanceTo(to);
    to.lerp(from, left);
    return {
      points,
      time: time - left * STEP_SECONDS,
      hit: distance === toPlant ? "plant" : "room",
    };
  }
  return { points, time: MAX_STEPS * STEP_SECONDS, hit: null };
}

/** Nothing at or below the nodes of `without` is in the water's way. */
export function openTraceScope(
  roomRoot: Object3D,
  { nodes }: Plant,
  soil: Vector3,
  without: readonly Object3D[],
): TraceScope {
  const near = new Box3(soil.clone(), soil.clone()).expandByScalar(SURROUNDINGS);
  const around = roomMeshes(roomRoot).filter(
    (mesh) =>
      isShownUnder(mesh, roomRoot) &&
      !nodes.includes(mesh) &&
      !without.some((left) => isShownUnder(mesh, left)) &&
      near.intersectsBox(new Box3().setFromObject(mesh)),
  );
  const plant = pieceGeometry(nodes);
  const room = createGeometryQueries([{ kind: "furniture", nodes: around, standable: false }]);
  return {
    trace: (jet) => plant.batch(() => room.batch(() => fly(jet, plant, room))),
    revision: () => plant.getRevision() + room.getRevision(),
  };
}

/** Where the water falls through a height; undefined if it ends above. */
function passing(points: readonly Vector3[], y: number): Vector3 | undefined {
  const below = points.findIndex((point) => point.y < y);
  if (below < 1) return undefined;
  const [from, to] = [points[below - 1], points[below]];
  return from.clone().lerp(to, (from.y - y) / (from.y - to.y));
}

/** Water counts on the soil or through a pot's mouth, and on leaves from which it drips into the pot. */
export function impactOf(
  { points, hit }: StreamTrace,
  { soil }: PlantCareSurface,
): "soil" | "leaves" | null {
  const { point } = soil.spots[0];
  const mouth = passing(points, point.y - SOIL_UNEVENNESS);
  const { x, y, z } = mouth ?? points[points.length - 1];
  const aside = Math.hypot(x - point.x, z - point.z);
  if (hit !== "plant" || aside > soil.radius + 0.02) return null;
  if (aside <= soil.radius) return y <= point.y + SOIL_UNEVENNESS ? "soil" : "leaves";
  return mouth ? null : "leaves";
}
