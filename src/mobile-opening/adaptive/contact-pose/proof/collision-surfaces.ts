import type { Mesh, Object3D } from "three";
import { isCharacterMesh, nodesOf } from "../../../../lib/game/character/character-rig.ts";
import { createFurnitureContactSurface } from "../../../body/surfaces/furniture-contact-surface.ts";
import type { GeometryQueries } from "../../../geometry/presence-geometry-runtime.ts";
import type { CollisionSurface, PoseContext } from "./pose-proof.ts";

type Surfaces = readonly CollisionSurface[];

function surfacesOf(scene: Object3D, geometry: GeometryQueries): Surfaces | null {
  scene.updateWorldMatrix(true, true);
  const meshes = new Map<string, Mesh>();
  for (const mesh of nodesOf(scene).filter(isCharacterMesh)) meshes.set(mesh.uuid, mesh);
  const surfaces: CollisionSurface[] = [];
  for (const { meshKey, id, kind, name, userData } of geometry.meshDescriptors()) {
    const mesh = meshes.get(meshKey);
    const surface =
      mesh && createFurnitureContactSurface({ key: meshKey, nodes: [mesh] }, geometry);
    if (!surface) return null;
    const sourceInstance = userData.sourceInstance ?? userData.source_instance ?? null;
    const collisionSource = Object.freeze({ meshKey, id, kind, name, sourceInstance });
    surfaces.push({ ...surface, collisionSource });
  }
  return surfaces;
}

/** One surface for every mesh of the room, or null when a mesh isn't in its scene. */
export function createCollisionSurfaces() {
  let kept: { geometry: object; scene: object; revision: number; surfaces: Surfaces } | undefined;
  return (context: PoseContext, geometry: GeometryQueries): Surfaces | null => {
    if (context.collisionSurfaces) return context.collisionSurfaces;
    const scene = context.root ?? context.room?.geometryRoot;
    if (!scene) return null;
    const revision = geometry.getRevision();
    if (kept?.geometry === geometry && kept.scene === scene && kept.revision === revision) {
      return kept.surfaces;
    }
    const surfaces = surfacesOf(scene, geometry);
    if (surfaces) kept = { geometry, scene, revision, surfaces };
    return surfaces;
  };
}
