import { type Box3, type Object3D, type SkinnedMesh, Vector3 } from "three";
import { posedSkin } from "../../../lib/game/posed-skin.ts";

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

/** The numbers of a mesh's vertices that are a foot's. */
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
  const point = new Vector3();

  function update() {
    root.updateWorldMatrix(true, false);
    // Only this way do skinned meshes follow their own place.
    root.updateMatrixWorld(true);
    character.syncAppearance?.();
    for (const skeleton of new Set(meshes.map((mesh) => mesh.skeleton))) skeleton.update();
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
        const { locate } = posedSkin(mesh);
        for (const vertex of feet[at]) lowest = Math.min(lowest, locate(vertex, point).y);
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
        const skin = posedSkin(mesh);
        const bounds = mayIntersectBounds && skin.bounds();
        if (bounds && !mayIntersectBounds(bounds)) {
          boundsExcluded += count;
          continue;
        }
        for (let index = 0; index < count; index += 1) {
          visited += 1;
          if (test(skin.locate(index, point), mesh, index)) continue;
          const { name, uuid: meshKey } = mesh;
          const witness = { point: point.toArray(), mesh: name, meshKey, index };
          return { clear: false, visited, witness };
        }
      }
      return { clear: true, visited, boundsExcluded };
    },
  };
}
