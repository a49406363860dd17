import {
  Box3,
  type InstancedMesh,
  type Matrix4,
  type Mesh,
  type Object3D,
  Raycaster,
  Triangle,
  Vector3,
} from "three";
import { UP } from "../../body/standing.ts";
import { readTriangle, triangleCount } from "../../geometry/mesh-triangles.ts";
import { isRoomProp } from "../../geometry/room-meshes.ts";
import type { ActionFrame } from "../world/furniture-action.ts";
import { boundsCorners, plainBounds } from "../world/furniture-target.ts";
import { isAttachedTo } from "../world/room-proofs.ts";
import { physicalMeshes } from "./camera-geometry.ts";
import type { ContactFacing } from "./contact-facing.ts";
import { findScreenFace } from "./screen-face.ts";

export const SCREEN_SOURCE = "original-screen-triangle-grid";
const SCREEN_GRID = { columns: 9, rows: 7 };
export const SCREEN_POINTS = SCREEN_GRID.columns * SCREEN_GRID.rows;

/** The whole face of a screen. */
export interface VisibilitySurface {
  source: string;
  node: Mesh;
  points: Vector3[];
  corners: Vector3[];
  /** The part of the view that its corners may not leave, from −1 to 1. */
  viewport?: { minX: number; maxX: number; minY: number; maxY: number };
  minVisible: number;
}

/** What a furniture camera looks at; world metres. */
export interface CameraSubject {
  nodes: readonly Mesh[];
  /** On its own triangles; they decide whether it is seen. */
  witnesses: readonly Vector3[];
  /** They must stay in frame. */
  points: readonly Vector3[];
  center: Vector3;
  bounds: Box3;
  visibilitySurface?: VisibilitySurface;
  minimumVisible?: number;
  /** Where the view of a screen aims, from the centre. */
  viewTargetOffset?: Vector3;
  /** The automatic orbit stays near this axis, and in front of that facing. */
  viewingNormal?: Vector3;
  contactFacing?: ContactFacing;
  /** How the nodes stood when they were sampled. */
  sampled: readonly NodeSample[];
}

interface NodeSample {
  node: Mesh;
  /** A prop moves within itself, as pages and cloth do; what must stay is its group. */
  carrier: Object3D;
  frames: Matrix4[];
}

const WITNESSES = 24;

const propOf = (node: Object3D | null): Object3D | null =>
  !node || isRoomProp(node) ? node : propOf(node.parent);

function framesOf(carrier: Object3D): Matrix4[] {
  carrier.updateWorldMatrix(true, false);
  const parts = (carrier as Mesh).isMesh ? physicalMeshes(carrier as Mesh) : [carrier];
  return parts.map(({ matrixWorld }) => matrixWorld);
}

function sampleNode(node: Mesh): NodeSample {
  const carrier = propOf(node) ?? node;
  return { node, carrier, frames: framesOf(carrier).map((frame) => frame.clone()) };
}

function witnessesOn(meshes: readonly Mesh[]): Vector3[] {
  const each = Math.ceil(WITNESSES / meshes.length);
  const triangle = new Triangle();
  return meshes.flatMap((mesh) => {
    const faces = triangleCount(mesh);
    const length = Math.min(each, faces);
    return Array.from({ length }, (_, at) => {
      const face = Math.floor(((at + 0.5) * faces) / length);
      return readTriangle(mesh, face, mesh.matrixWorld, triangle).getMidpoint(new Vector3());
    });
  });
}

/** A grid on the frame that reaches `share` of the way to its edges. */
function frameGrid(frame: ActionFrame, columns: number, rows: number, share = 1): Vector3[] {
  const normal = new Vector3(...frame.normal);
  const right = UP.clone().cross(normal);
  if (right.lengthSq() < 1e-8) right.set(1, 0, 0);
  const up = normal.cross(right.normalize()).normalize();
  return Array.from({ length: columns * rows }, (_, at) =>
    new Vector3(...frame.center)
      .addScaledVector(right, ((at % columns) / (columns - 1) - 0.5) * frame.width * share)
      .addScaledVector(up, (Math.floor(at / columns) / (rows - 1) - 0.5) * frame.height * share),
  );
}

/** Only when all of the grid lies on one of the meshes. */
function screenSurface(meshes: Mesh[], facing: Vector3): VisibilitySurface | undefined {
  const frame = findScreenFace(meshes, facing);
  if (!frame) return undefined;
  const normal = new Vector3(...frame.normal);
  const ray = new Raycaster(undefined, normal.clone().negate(), 0, 0.04);
  const hits = frameGrid(frame, SCREEN_GRID.columns, SCREEN_GRID.rows, 0.9).map((point) => {
    ray.ray.origin.copy(point).addScaledVector(normal, 0.02);
    return ray.intersectObjects(meshes, false).at(0);
  });
  const node = hits[0]?.object as Mesh | undefined;
  const points = hits.flatMap((hit) => (hit && hit.object === node ? [hit.point] : []));
  if (!node || points.length < SCREEN_POINTS) return undefined;
  return { source: SCREEN_SOURCE, node, points, corners: frameGrid(frame, 2, 2), minVisible: 0.85 };
}

export interface SubjectOptions {
  /** The subject is only this patch of its meshes, as of a wall. */
  patch?: ActionFrame;
  /** The subject is a device whose screen is looked at from there. */
  screenFacing?: Vector3;
  /** In place of the box around the meshes. */
  bounds?: Box3;
}

export function sampleCameraSubject(
  targets: readonly Object3D[],
  { patch, screenFacing, bounds: given }: SubjectOptions = {},
): CameraSubject | undefined {
  for (const target of targets) target.updateWorldMatrix(true, true);
  const below = targets.flatMap((target) => target.getObjectsByProperty("isMesh", true) as Mesh[]);
  const nodes = [...new Set(below)].filter((mesh) => triangleCount(mesh) > 0);
  if (!nodes.length) return undefined;
  const corners = patch && frameGrid(patch, 2, 2);
  const bounds = given?.clone() ?? new Box3().setFromPoints(corners ?? []);
  if (bounds.isEmpty()) for (const node of nodes) bounds.expandByObject(node);
  return {
    nodes,
    witnesses: patch ? frameGrid(patch, 3, 3, 0.6) : witnessesOn(nodes.flatMap(physicalMeshes)),
    points: corners ?? boxCorners(bounds),
    center: bounds.getCenter(new Vector3()),
    bounds,
    visibilitySurface: screenFacing && screenSurface(nodes, screenFacing),
    sampled: nodes.map(sampleNode),
  };
}

export const boxCorners = (box: Box3) =>
  boundsCorners(plainBounds(box)).map((corner) => new Vector3(...corner));

/** Why the subject is no longer what was sampled, if it isn't. */
export function cameraSubjectStatus(
  subject: CameraSubject | undefined,
  root: Object3D | undefined,
): string | undefined {
  if (!subject || !root) return "target-unverified";
  for (const { node, carrier, frames } of subject.sampled) {
    if (!isAttachedTo(node, root)) return "target-detached";
    const now = framesOf(carrier);
    if ((carrier as InstancedMesh).isInstancedMesh && now.length < frames.length) {
      return "target-instance-retired";
    }
    if (frames.some((frame, at) => !frame.equals(now[at]))) return "target-moved";
  }
  return undefined;
}
