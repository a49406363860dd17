import { type InstancedMesh, Matrix4, type Mesh, type Object3D, Vector3 } from "three";
import { clamp, finiteOr, isTriple, type Triple } from "../../../lib/numbers.ts";
import { isRecord } from "../../../lib/strict-records.ts";
import { visitTriangles } from "../../geometry/mesh-triangles.ts";
import type { FurnitureItem } from "../../room-model/resident-room.ts";
import type { LampEmitter, LampSurface } from "./furniture-world.ts";

/** One light of the lighting document; its position is in the frame of the model's root. */
export interface LampSource {
  id: string;
  sourceInstance: string;
  position: Triple;
  radius: number;
  type: string;
}

type Lamp = Pick<FurnitureItem, "key" | "nodes" | "bounds">;

const LAMP_ID = /^AssetLamp_(-?\d+)_./s;
const LIGHT_TYPES = ["point", "spot", "area"];
const MAX_STATES = 16;
const MAX_LIGHTS = 512;
const MAX_SOURCES_OF_A_LAMP = 8;

function lightsByState(document: unknown): unknown[][] {
  if (!isRecord(document) || !Array.isArray(document.states)) return [];
  const lights = document.states.map((state) => state?.lights);
  const isUsable =
    document.schema_version === 1 &&
    document.coordinates === "gltf-y-up" &&
    document.meters_per_scene_unit === 1 &&
    lights.length <= MAX_STATES &&
    lights.every((list) => Array.isArray(list) && list.length <= MAX_LIGHTS);
  return isUsable ? lights : [];
}

const hasMoved = (from: Triple, to: Triple) =>
  from.some((value, axis) => Math.abs(value - to[axis]) > 0.00001);

/** By source instance. A light that any state repeats, moves or hides is left out of all. */
export function readLampSources(document: unknown): Map<string, LampSource[]> {
  const sources = new Map<string, LampSource>();
  const invalid = new Set<string>();
  for (const lights of lightsByState(document)) {
    const seen = new Set<string>();
    for (const { id, position, radius, type, hide_render } of lights.filter(isRecord)) {
      if (typeof id !== "string" || id.length > 128) continue;
      const sourceInstance = LAMP_ID.exec(id)?.[1];
      if (!sourceInstance) continue;
      const first = sources.get(id);
      const known = LIGHT_TYPES.find((name) => name === type);
      if (seen.has(id) || !isTriple(position) || !known || hide_render === true) invalid.add(id);
      else if (!first) {
        const size = clamp(finiteOr(radius, 0), 0, 0.3);
        sources.set(id, { id, sourceInstance, position: [...position], radius: size, type: known });
      } else if (hasMoved(first.position, position)) invalid.add(id);
      seen.add(id);
    }
  }
  const byInstance = new Map<string, LampSource[]>();
  for (const source of sources.values()) {
    const { id, sourceInstance } = source;
    if (invalid.has(id)) continue;
    byInstance.set(sourceInstance, [...(byInstance.get(sourceInstance) ?? []), source]);
  }
  return byInstance;
}

function worldFrame(node: Mesh, instanceId: number | undefined): Matrix4 {
  const frame = new Matrix4();
  if (instanceId !== undefined) (node as InstancedMesh).getMatrixAt(instanceId, frame);
  return frame.premultiply(node.matrixWorld);
}

function lampSurfaceAnchor({ nodes }: Lamp, point: Vector3): LampSurface | undefined {
  let nearest: LampSurface | undefined;
  let least = Number.POSITIVE_INFINITY;
  const closest = new Vector3();
  for (const node of nodes) {
    const { isInstancedMesh, count } = node as InstancedMesh;
    for (const instanceId of isInstancedMesh ? Array(count).keys() : [undefined]) {
      visitTriangles(node, worldFrame(node, instanceId), (triangle) => {
        const distance = triangle.closestPointToPoint(point, closest).distanceToSquared(point);
        if (!(distance < least)) return;
        least = distance;
        nearest = { node, instanceId, worldPosition: closest.clone() };
      });
    }
  }
  return nearest;
}

/** The lights that really lie at this lamp's own surface. */
export function bindLampEmitters(
  item: Lamp,
  root: Object3D,
  sources: readonly LampSource[],
): LampEmitter[] {
  if (item.bounds.isEmpty()) return [];
  root.updateWorldMatrix(true, true);
  const range = clamp(0.25 * item.bounds.getSize(new Vector3()).length(), 0.03, 0.3);
  const around = item.bounds.clone().expandByScalar(0.05);
  return sources.slice(0, MAX_SOURCES_OF_A_LAMP).flatMap((light): LampEmitter[] => {
    if (light.sourceInstance !== item.key || !isTriple(light.position)) return [];
    const worldPosition = new Vector3(...light.position).applyMatrix4(root.matrixWorld);
    const surface = around.containsPoint(worldPosition) && lampSurfaceAnchor(item, worldPosition);
    if (!surface || surface.worldPosition.distanceTo(worldPosition) > range) return [];
    const { node, instanceId } = surface;
    const localPosition = worldPosition.clone().applyMatrix4(worldFrame(node, instanceId).invert());
    const { id, radius } = light;
    const source = "same-revision-lighting";
    return [{ id, node, instanceId, localPosition, worldPosition, radius, surface, source }];
  });
}
