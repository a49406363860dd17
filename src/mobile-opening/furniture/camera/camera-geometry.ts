import { type Box3, type InstancedMesh, Mesh, type Object3D } from "three";
import { abortError, throwIfAborted } from "../../../lib/abort.ts";
import {
  createSurfaceSupport,
  type GeometryPreparationOptions,
  type GeometryQueries,
} from "../../geometry/presence-geometry-runtime.ts";
import { roomMeshes } from "../../geometry/room-meshes.ts";
import type { RoomCutaway } from "../../room-files/room-manifest.ts";
import { isValidBox } from "./camera-shot.ts";

export interface CameraRoom {
  root: Object3D;
  bounds: Box3;
  cutaway?: RoomCutaway;
}

export type GetCameraRoom = () => Partial<CameraRoom> | undefined;

/** Every triangle of a room, those of hidden walls too; a mesh is the object `cameraNodeId(mesh)`. */
export interface CameraGeometry {
  queries: GeometryQueries;
  drawMeshes: readonly Mesh[];
}

/** Of the capsule that a moving camera sweeps, metres. */
export const CAMERA_RADIUS = 0.1;

const geometries = new WeakMap<Object3D, CameraGeometry>();
const proxies = new WeakMap<InstancedMesh, Mesh[]>();
const proxySources = new WeakMap<Mesh, InstancedMesh>();

export const cameraNodeId = (mesh: Mesh) => `camera-node:${mesh.uuid}`;

/** The node of the scene that a draw mesh stands for. */
export const sourceOf = (mesh: Mesh): Mesh => proxySources.get(mesh) ?? mesh;

export const isCameraRoom = (room: Partial<CameraRoom> | undefined): room is CameraRoom =>
  room?.root?.isObject3D === true && isValidBox(room.bounds);

const sameMeshes = (a: readonly Mesh[], b: readonly Mesh[]) =>
  a.length === b.length && a.every((mesh, at) => mesh === b[at]);

function createProxy(source: InstancedMesh): Mesh {
  const proxy = new Mesh(source.geometry, source.material);
  proxy.matrixAutoUpdate = false;
  proxySources.set(proxy, source);
  return proxy;
}

/** The mesh itself, or a plain mesh for each of its instances, the same ones while their count holds. */
export function physicalMeshes(node: Mesh): Mesh[] {
  const source = node as InstancedMesh;
  if (!source.isInstancedMesh) return [node];
  let own = proxies.get(source);
  if (own?.length !== source.count) {
    own = Array.from({ length: source.count }, () => createProxy(source));
    proxies.set(source, own);
  }
  source.updateWorldMatrix(true, false);
  own.forEach((proxy, instance) => {
    proxy.geometry = source.geometry;
    source.getMatrixAt(instance, proxy.matrix);
    proxy.matrixWorld.copy(proxy.matrix.premultiply(source.matrixWorld));
  });
  return own;
}

function drawMeshesOf(nodes: readonly Object3D[]): Mesh[] {
  const meshes = new Set(nodes.flatMap((node) => roomMeshes(node)));
  return [...meshes].filter(({ geometry }) => geometry.attributes.position).flatMap(physicalMeshes);
}

/** Built once for a root and its set of meshes. Brings the room's transforms up to date. */
export function geometryFor({ root, bounds }: CameraRoom): CameraGeometry {
  root.updateWorldMatrix(true, true);
  const drawMeshes = drawMeshesOf([root]);
  const known = geometries.get(root);
  if (known && sameMeshes(known.drawMeshes, drawMeshes)) return known;
  const objects = drawMeshes.map((mesh) => ({
    id: cameraNodeId(mesh),
    kind: "architecture" as const,
    nodes: [mesh],
    alone: true,
    standable: false,
  }));
  const geometry = { queries: createSurfaceSupport(objects, bounds).seatGeometry, drawMeshes };
  geometries.set(root, geometry);
  return geometry;
}

export const cachedGeometry = (root: Object3D) => geometries.get(root);

export interface CameraTargetRequest extends GeometryPreparationOptions {
  context: Partial<CameraRoom> | undefined;
  targetNodes: readonly Object3D[];
}

/** Indexes a target's triangles ahead of its first sight test. `check` throws once that is stale. */
export async function prepareCameraTargetGeometry(request: CameraTargetRequest) {
  const { context, targetNodes, ...options } = request;
  const { signal, current = () => true } = options;
  throwIfAborted(signal);
  if (!isCameraRoom(context) || !targetNodes.length) throw new Error("接触镜头几何不可用");
  const checkOwner = () => {
    if (signal?.aborted || !current()) throw abortError("Camera target preparation owner changed");
  };
  checkOwner();
  const geometry = geometryFor(context);
  const targets = drawMeshesOf(targetNodes);
  const meshKeys = targets.map(({ uuid }) => uuid);
  const revision = geometry.queries.getRevision();
  if (!meshKeys.length) throw new Error("接触目标几何不可用");
  const prepared = await geometry.queries.prepare({ ...options, meshKeys });
  const check = () => {
    checkOwner();
    const isSame =
      sameMeshes(targets, drawMeshesOf(targetNodes)) &&
      geometryFor(context) === geometry &&
      geometry.queries.getRevision() === revision;
    if (!isSame) throw abortError("Camera target geometry changed");
  };
  check();
  return { meshKeys, revision, prepared, check };
}
