/** Whether a pose lies too deep in the room. It measures no more than that verdict needs. */
import { type Mesh, type SkinnedMesh, Vector3 } from "three";
import type { MeasuredActor } from "../../../../lib/game/character/skin-samples.ts";
import {
  createSkinSampler,
  type SkinPatch,
  type SkinVertex,
  skinVertex,
} from "../../../body/pose/body-skin.ts";
import {
  CORE_BONES,
  createPresenceSkinContactPolicy,
  type SkinPolicyResult,
  type SkinWitness,
} from "../../../body/pose/presence-collision-policy.ts";
import { DEFAULT_HEIGHT } from "../../../body/standing.ts";
import { worldPoint } from "../../../body/two-bone.ts";
import type { CollisionSurface, SkinCollision } from "./pose-proof.ts";
import { type BodyVertex, coveredVertices, firstPierced, measureOverlap } from "./skin-overlap.ts";

/**
 * A shelf, or a thin wall, can pass right through a body and leave hardly any skin deep inside it. So
 * nothing may come this near the line from the hips into the head either; shares of the height.
 */
const SPINE_RADIUS = 0.025;
const HEAD_LENGTH = 0.07;
/** Vertices that are measured in full although they can't change the verdict. */
const DIAGNOSTIC_VERTICES = 32;

function spinePoints({ bones, height = DEFAULT_HEIGHT }: MeasuredActor): Vector3[] {
  const joints = CORE_BONES.flatMap((name) => (bones[name] ? [worldPoint(bones[name])] : []));
  if (joints.length < 2) return joints;
  const [neck, head] = joints.slice(-2);
  const intoHead = head
    .clone()
    .sub(neck)
    .setLength(HEAD_LENGTH * height);
  joints.push(intoHead.add(head));
  return joints.slice(1).flatMap((to, at) => {
    const steps = Math.ceil(to.distanceTo(joints[at]) / (SPINE_RADIUS * height));
    return Array.from({ length: steps }, (_, step) => joints[at].clone().lerp(to, step / steps));
  });
}

function vertexNear(patches: readonly SkinPatch[], point: Vector3): SkinVertex {
  const centre = new Vector3();
  const distance = ({ bounds }: SkinPatch) => bounds.getCenter(centre).distanceTo(point);
  const patch = patches.reduce((best, next) => (distance(next) < distance(best) ? next : best));
  return skinVertex(patch, patch.vertices[0]);
}

function collision(vertex: SkinVertex, depth: number, surface: CollisionSurface): SkinCollision {
  const { position, mesh, meshId, index } = vertex;
  const [{ uuid: meshKey, name }] = surface.nodes;
  const world = surface.collisionSource ?? { meshKey, name };
  return { position, depth, actor: { meshId, mesh, vertex: index }, world };
}

function influenceReader({ bones }: MeasuredActor, patches: readonly SkinPatch[]) {
  const roles = new Map(Object.entries(bones).map(([role, bone]) => [bone, role]));
  const meshes = new Map<string | undefined, Mesh>(patches.map(({ mesh }) => [mesh.uuid, mesh]));
  return ({ meshId, index = 0 }: SkinWitness) => {
    const { skeleton, geometry } = meshes.get(meshId) as SkinnedMesh;
    const { skinIndex, skinWeight } = geometry.attributes;
    if (!skeleton || !skinIndex || !skinWeight) return [];
    return [0, 1, 2, 3].map((slot) => ({
      role: roles.get(skeleton.bones[skinIndex.getComponent(index, slot)]),
      weight: skinWeight.getComponent(index, slot),
    }));
  };
}

/** Answers the deepest vertex that it measured. The others count as of unknown depth. */
function observeCovered(
  policy: ReturnType<typeof createPresenceSkinContactPolicy<SkinWitness>>,
  covered: readonly { vertex: BodyVertex; surface: CollisionSurface }[],
  isRefused: boolean,
): SkinCollision | undefined {
  const { deepBodyDepth, deepCoreBudget } = policy.result();
  const mayBeDeep = ({ vertex }: (typeof covered)[number]) =>
    vertex.isCore && vertex.cover > deepBodyDepth;
  const doubtful = covered.filter(mayBeDeep);
  let [measured, deep] = [0, 0];
  let deepest: SkinCollision | undefined;
  for (const { vertex, surface } of [...doubtful, ...covered.filter((row) => !mayBeDeep(row))]) {
    const { meshId, index, cover } = vertex;
    const isOpen =
      !isRefused && deep < deepCoreBudget && deep + doubtful.length - measured >= deepCoreBudget;
    if (cover <= deepBodyDepth) policy.observe({ meshId, index, depth: cover });
    else if (!isOpen && measured >= DIAGNOSTIC_VERTICES) policy.observe({ meshId, index });
    else {
      measured += 1;
      const overlap = measureOverlap(vertex.position, surface);
      if (!overlap) continue;
      policy.observe({ meshId, index, ...overlap });
      deep = policy.result().deepCoreCount;
      if (overlap.exit > (deepest?.depth ?? 0)) deepest = collision(vertex, overlap.exit, surface);
    }
  }
  return deepest;
}

export type SkinJudge = ReturnType<typeof createSkinJudge>;

export function createSkinJudge(actor: MeasuredActor) {
  const { height = DEFAULT_HEIGHT } = actor;
  const skin = createSkinSampler(actor);
  const readInfluences = influenceReader(actor, skin.patches);

  function findPierced(surfaces: readonly CollisionSurface[]): SkinCollision | undefined {
    const [spine, radius] = [spinePoints(actor), SPINE_RADIUS * height];
    for (const surface of surfaces) {
      const point = firstPierced(spine, radius, surface);
      if (point) return collision(vertexNear(skin.patches, point), radius, surface);
    }
  }

  /** Of the skin as it was last posed. There is a `firstCollision` when the pose is refused. */
  function judge(surfaces: readonly CollisionSurface[]): {
    skinPolicy: SkinPolicyResult;
    firstCollision?: SkinCollision;
  } {
    const policy = createPresenceSkinContactPolicy({ ...skin, height, readInfluences });
    const pierced = findPierced(surfaces);
    const covered = surfaces.flatMap((surface) =>
      coveredVertices(skin.patches, surface).map((vertex) => ({ vertex, surface })),
    );
    const deepest = observeCovered(policy, covered, pierced !== undefined);
    const skinPolicy = policy.result();
    const firstCollision = skinPolicy.status === "blocked" ? deepest : pierced;
    return firstCollision ? { skinPolicy, firstCollision } : { skinPolicy };
  }

  return { ...skin, judge };
}
