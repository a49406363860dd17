import {
  Box3,
  Matrix4,
  type Object3D,
  SkinnedMesh as Skinned,
  type SkinnedMesh,
  Vector3,
} from "three";
import { attributeVersion } from "../geometry/presence-geometry-runtime.ts";

/** What the primitives need of a character. */
export interface BedActor {
  root: Object3D;
  /** The root of the skinned model. */
  model: Object3D;
  /** By humanoid name, such as "Hips" and "LeftFoot". */
  bones: Readonly<Record<string, Object3D | undefined>>;
  /** Metres. */
  height: number;
  /** Lets the skin follow bones that were moved outside the animation. */
  syncAppearance?(): void;
}

/** The vertex at which a test ended. */
export interface SkinWitness {
  point: [x: number, y: number, z: number];
  mesh: string;
  meshKey: string;
  index: number;
}

export interface SkinInspection {
  clear: boolean;
  visited: number;
  /** Vertices of meshes that were passed over. */
  boundsExcluded?: number;
  witness?: SkinWitness;
}

/** The point is reused from vertex to vertex. */
export type VertexTest = (point: Vector3, mesh: SkinnedMesh, index: number) => boolean;

export type BedSkinSampler = ReturnType<typeof createBedSkinSampler>;

/** A vertex is the foot's if so much of it follows the foot's bones. */
const FOOT_WEIGHT = 0.65;
const JOINTS = [0, 1, 2, 3] as const;

/** Boxes of the vertices that follow each joint, as the mesh was bound, and what they hold for. */
interface JointBoxes {
  source: readonly unknown[];
  /** Null if some vertex's weights don't add up, so that no box would hold. */
  boxes: Map<number, Box3> | null;
}

/** Differs whenever other joint boxes are due. */
function skinSource({ geometry, bindMatrix }: SkinnedMesh): readonly unknown[] {
  const { position, skinIndex, skinWeight } = geometry.attributes;
  const attributes = [position, skinIndex, skinWeight];
  return [...attributes, ...attributes.map(attributeVersion), ...bindMatrix.elements];
}

/** Bones move vertices between their places alone; morphs and replaced skinning need not. */
function isPlainlySkinned(mesh: SkinnedMesh): boolean {
  const isMorphed = mesh.morphTargetInfluences?.some((influence) => Math.abs(influence) > 1e-8);
  return !isMorphed && mesh.applyBoneTransform === Skinned.prototype.applyBoneTransform;
}

function measureJoints({ geometry, bindMatrix }: SkinnedMesh): JointBoxes["boxes"] {
  const { position, skinIndex, skinWeight } = geometry.attributes;
  const boxes = new Map<number, Box3>();
  const point = new Vector3();
  for (let vertex = 0; vertex < position.count; vertex += 1) {
    point.fromBufferAttribute(position, vertex).applyMatrix4(bindMatrix);
    let sum = 0;
    for (const slot of JOINTS) {
      const weight = skinWeight.getComponent(vertex, slot);
      sum += weight;
      if (weight <= 0) continue;
      const joint = skinIndex.getComponent(vertex, slot);
      const box = boxes.get(joint) ?? new Box3();
      boxes.set(joint, box.expandByPoint(point));
    }
    if (Math.abs(sum - 1) > 1e-5) return null;
  }
  return boxes;
}

/** Counts the vertices that are a foot's, by mesh. */
function findFootVertices(mesh: SkinnedMesh, feet: ReadonlySet<Object3D>): number[] {
  const { position, skinIndex, skinWeight } = mesh.geometry.attributes;
  if (!skinIndex || !skinWeight) return [];
  const found: number[] = [];
  for (let vertex = 0; vertex < position.count; vertex += 1) {
    let weight = 0;
    for (const slot of JOINTS) {
      const bone = mesh.skeleton.bones[skinIndex.getComponent(vertex, slot)];
      if (feet.has(bone)) weight += skinWeight.getComponent(vertex, slot);
    }
    if (weight >= FOOT_WEIGHT) found.push(vertex);
  }
  return found;
}

/** The actor's skin in the world, vertex by vertex, as it is posed at the moment. */
export function createBedSkinSampler(character: BedActor) {
  const { root, model, bones } = character;
  const meshes: SkinnedMesh[] = [];
  model.traverse((node) => {
    const mesh = node as SkinnedMesh;
    if (mesh.isSkinnedMesh && mesh.geometry.attributes.position) meshes.push(mesh);
  });
  const footBones = new Set<Object3D>();
  for (const name of ["LeftFoot", "RightFoot"])
    bones[name]?.traverse((bone) => footBones.add(bone));
  const feet = meshes.map((mesh) => findFootVertices(mesh, footBones));
  const joints = new WeakMap<SkinnedMesh, JointBoxes>();
  const point = new Vector3();

  function update() {
    root.updateWorldMatrix(true, false);
    // Only this way do skinned meshes follow their own place.
    root.updateMatrixWorld(true);
    character.syncAppearance?.();
    for (const skeleton of new Set(meshes.map((mesh) => mesh.skeleton))) skeleton.update();
  }

  const locate = (mesh: SkinnedMesh, vertex: number) =>
    mesh.getVertexPosition(vertex, point).applyMatrix4(mesh.matrixWorld);

  /** A box that the posed mesh surely lies in, or null if none can be told quickly. */
  function boundsOf(mesh: SkinnedMesh): Box3 | null {
    const { geometry, skeleton, matrixWorld, bindMatrixInverse } = mesh;
    const { skinIndex, skinWeight } = geometry.attributes;
    if (!isPlainlySkinned(mesh) || !skinIndex || !skinWeight) return null;
    const source = skinSource(mesh);
    const isKnown = joints.get(mesh)?.source.every((part, at) => part === source[at]);
    if (!isKnown) joints.set(mesh, { source, boxes: measureJoints(mesh) });
    const boxes = joints.get(mesh)?.boxes;
    if (!boxes) return null;
    const toWorld = new Matrix4().multiplyMatrices(matrixWorld, bindMatrixInverse);
    const bounds = new Box3();
    for (const [joint, box] of boxes) {
      const { matrixWorld } = skeleton.bones[joint];
      const moved = new Matrix4().multiplyMatrices(matrixWorld, skeleton.boneInverses[joint]);
      bounds.union(box.clone().applyMatrix4(moved.premultiply(toWorld)));
    }
    return bounds.expandByScalar(1e-4);
  }

  return {
    counts: {
      vertices: meshes.reduce((sum, mesh) => sum + mesh.geometry.attributes.position.count, 0),
      feet: feet.reduce((sum, vertices) => sum + vertices.length, 0),
      meshes: meshes.length,
    },

    /** The height of the lowest foot vertex; infinite for an actor without feet. */
    footMinimum(): number {
      update();
      let lowest = Number.POSITIVE_INFINITY;
      meshes.forEach((mesh, at) => {
        for (const vertex of feet[at]) lowest = Math.min(lowest, locate(mesh, vertex).y);
      });
      return lowest;
    },

    /** Tests vertices until one fails. Meshes whose bounds can't matter are passed over. */
    everyVertex(test: VertexTest, mayIntersectBounds?: (bounds: Box3) => boolean): SkinInspection {
      update();
      let visited = 0;
      let boundsExcluded = 0;
      for (const mesh of meshes) {
        const { count } = mesh.geometry.attributes.position;
        const bounds = mayIntersectBounds && boundsOf(mesh);
        if (bounds && !mayIntersectBounds(bounds)) {
          boundsExcluded += count;
          continue;
        }
        for (let index = 0; index < count; index += 1) {
          visited += 1;
          if (test(locate(mesh, index), mesh, index)) continue;
          const { name, uuid: meshKey } = mesh;
          const witness = { point: point.toArray(), mesh: name, meshKey, index };
          return { clear: false, visited, witness };
        }
      }
      return { clear: true, visited, boundsExcluded };
    },
  };
}
