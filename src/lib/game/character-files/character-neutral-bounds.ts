import {
  Box3,
  type Matrix4,
  type Object3D,
  type Skeleton,
  type SkinnedMesh,
  Sphere,
  Vector3,
} from "three";
import { abortError } from "../../abort.ts";
import { attributeVersion } from "../../attribute-version.ts";
import { clamp } from "../../numbers.ts";
import { nodesOf, skinnedMeshes } from "../character/character-rig.ts";

export interface NeutralBoundsOptions {
  signal: AbortSignal;
  yieldControl(signal: AbortSignal): Promise<unknown>;
  /** Of one slice. */
  maxVertices?: number;
  /** Of work between two yields. */
  maxMs?: number;
  now?(): number;
  onChunk?(chunk: { vertices: number; milliseconds: number }): void;
}

export interface NeutralBoundsReport {
  meshes: number;
  vertices: number;
  chunks: number;
  yielded: number;
  maximumChunkMs: number;
  maximumContinuousCpuMs: number;
}

const MAX_VERTICES = 4096;
const MAX_MS = 2;

type Pin = (value: unknown) => void;

function pinNode({ parent, position, quaternion, scale }: Object3D, pin: Pin): void {
  pin(parent);
  pin(quaternion.w);
  for (const { x, y, z } of [position, quaternion, scale]) {
    pin(x);
    pin(y);
    pin(z);
  }
}

function pinSkeleton({ bones, boneInverses }: Skeleton, pin: Pin): void {
  for (const bone of bones) pin(bone);
  for (const inverse of boneInverses) pinMatrix(inverse, pin);
}

function pinMatrix(matrix: Matrix4, pin: Pin): void {
  pin(matrix);
  for (const value of matrix.elements) pin(value);
}

function pinSkin(mesh: SkinnedMesh, pin: Pin): void {
  const { geometry, skeleton } = mesh;
  const { position, skinIndex, skinWeight } = geometry.attributes;
  const attributes = [
    position,
    skinIndex,
    skinWeight,
    ...(geometry.morphAttributes.position ?? []),
  ];
  const lists: readonly unknown[][] = [
    [geometry, skeleton, mesh.boundingBox, mesh.boundingSphere],
    attributes,
    attributes.map(attributeVersion),
    mesh.morphTargetInfluences ?? [],
  ];
  for (const list of lists) for (const value of list) pin(value);
  pinMatrix(mesh.bindMatrix, pin);
  pinMatrix(mesh.bindMatrixInverse, pin);
}

/**
 * Returns a check that throws once anything has changed that the meshes' boxes depend on. It runs
 * within every slice's time, so it compares in place and copies nothing.
 */
function pinScene(scene: Object3D, meshes: readonly SkinnedMesh[], signal: AbortSignal) {
  const nodes = nodesOf(scene);
  // Each of a person's materials is a mesh of its own, and they share their many bones.
  const skeletons = new Set(meshes.map(({ skeleton }) => skeleton));
  const visit = (pin: Pin) => {
    for (const node of nodes) pinNode(node, pin);
    for (const skeleton of skeletons) pinSkeleton(skeleton, pin);
    for (const mesh of meshes) pinSkin(mesh, pin);
  };
  const pins: unknown[] = [];
  visit((value) => pins.push(value));
  return () => {
    signal.throwIfAborted();
    let seen = 0;
    let differing = 0;
    visit((value) => {
      if (!Object.is(value, pins[seen++])) differing += 1;
    });
    if (differing > 0 || seen !== pins.length) {
      throw abortError("Character neutral source changed during preparation");
    }
  };
}

/**
 * Gives every skinned mesh of a freshly parsed scene its bounds, in short slices. Its clones inherit
 * them, so neither fitting an actor's height nor sorting it into its first frame skins every vertex
 * at once. Any failure is an abort, and leaves no bounds.
 */
export async function prepareCharacterNeutralBounds(
  scene: Object3D,
  options: NeutralBoundsOptions,
): Promise<NeutralBoundsReport> {
  const { signal, yieldControl, now = () => performance.now() } = options;
  const maxVertices = clamp(Number(options.maxVertices) || MAX_VERTICES, 1, MAX_VERTICES);
  const maxMs = clamp(Number(options.maxMs) || MAX_MS, 0.05, MAX_MS);
  signal.throwIfAborted();
  if (scene.parent) throw abortError("Character source is no longer private");

  const meshes = skinnedMeshes(scene).filter(
    (mesh) => !mesh.boundingBox && mesh.geometry.attributes.position,
  );
  const check = pinScene(scene, meshes, signal);
  const counts = meshes.map((mesh) => mesh.geometry.attributes.position.count);
  const total = counts.reduce((sum, count) => sum + count, 0);
  const boxes = meshes.map(() => new Box3());
  const point = new Vector3();
  const report = emptyReport(meshes.length);
  let workStarted = now();
  const noteWork = () => {
    report.maximumContinuousCpuMs = Math.max(report.maximumContinuousCpuMs, now() - workStarted);
  };

  for (const [index, mesh] of meshes.entries()) {
    for (let vertex = 0; vertex < counts[index]; ) {
      const sliceStarted = now();
      check();
      const first = vertex;
      const end = Math.min(counts[index], first + maxVertices);
      do boxes[index].expandByPoint(mesh.getVertexPosition(vertex++, point));
      while (vertex < end && now() - workStarted < maxMs);
      noteChunk(report, vertex - first, now() - sliceStarted, options.onChunk);
      check();
      if (report.vertices === total || now() - workStarted < maxMs) continue;
      noteWork();
      await yieldControl(signal);
      report.yielded += 1;
      workStarted = now();
    }
  }
  check();
  noteWork();
  for (const [index, mesh] of meshes.entries()) {
    mesh.boundingBox = boxes[index];
    mesh.boundingSphere ??= boxes[index].getBoundingSphere(new Sphere());
  }
  return report;
}

function emptyReport(meshes: number): NeutralBoundsReport {
  return {
    meshes,
    vertices: 0,
    chunks: 0,
    yielded: 0,
    maximumChunkMs: 0,
    maximumContinuousCpuMs: 0,
  };
}

function noteChunk(
  report: NeutralBoundsReport,
  vertices: number,
  milliseconds: number,
  onChunk: NeutralBoundsOptions["onChunk"],
): void {
  report.vertices += vertices;
  report.chunks += 1;
  report.maximumChunkMs = Math.max(report.maximumChunkMs, milliseconds);
  try {
    onChunk?.({ vertices, milliseconds });
  } catch {
    // An observer's fault is no reason to lose the model.
  }
}
