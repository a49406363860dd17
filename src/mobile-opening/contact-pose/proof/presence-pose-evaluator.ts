/** Judges a pose by the actor's own skin against the room's triangles, and by what carries it. */
import { type Box3, type Mesh, type SkinnedMesh, Vector3 } from "three";
import { SIDES } from "../../../lib/game/character/character-rig.ts";
import { updateWorld } from "../../../lib/game/character/rig-space.ts";
import type { MeasuredActor } from "../../../lib/game/character/skin-samples.ts";
import {
  createSkinSampler,
  type SkinSampler,
  type SkinVertex,
  skinVertex,
} from "../../body/pose/body-skin.ts";
import {
  CORE_BONES,
  createPresenceSkinContactPolicy,
} from "../../body/pose/presence-collision-policy.ts";
import { blocked } from "../../body/pose/verdict.ts";
import { DEFAULT_HEIGHT, isFinitePoint } from "../../body/standing.ts";
import { worldPoint } from "../../body/two-bone.ts";
import type { FloorAnchor } from "../anchors.ts";
import { createCollisionSurfaces } from "./collision-surfaces.ts";
import type {
  CollisionSurface,
  NativeProof,
  PoseContext,
  PoseVerdict,
  RefusedPose,
  SkinCollision,
} from "./pose-proof.ts";
import { floorOf } from "./pose-stamp.ts";
import { firstPierced, scanSkin } from "./skin-overlap.ts";
import { judgeRole, type Soles } from "./support-roles.ts";

export interface PoseEvaluatorOptions {
  inspectFloor(floor: FloorAnchor): Soles;
}

export interface PoseEvaluator {
  /** Without the solvers' word, a pose must stand on both feet unless the context says otherwise. */
  evaluate(context: PoseContext, native?: NativeProof): PoseVerdict;
}

export const STANDING: NativeProof = Object.freeze({ roles: ["floor-feet"] as const, solvers: {} });

const COVERAGE = "all-original-vertices-and-required-support-roles";
/** Metres. */
const MAX_BONE_LENGTH_ERROR = 0.002;
/**
 * A shelf, or a thin wall, can pass right through a body and leave hardly any skin deep inside it. So
 * nothing may come this near the line from the hips into the head either; shares of the height.
 */
const SPINE_RADIUS = 0.018;
const HEAD_LENGTH = 0.07;

/** Returns by how much the bones of the limbs have been stretched since; metres. */
function watchBoneLengths({ root, bones }: MeasuredActor): () => number {
  const names = SIDES.flatMap((side) => ["Leg", "Foot", "ForeArm", "Hand"].map((k) => side + k));
  const joints = names.flatMap((name) => bones[name] ?? []);
  const lengths = () =>
    joints.map((joint) => worldPoint(joint).distanceTo(worldPoint(joint.parent!)));
  updateWorld(root);
  const neutral = lengths();
  return () => Math.max(0, ...lengths().map((length, at) => Math.abs(length - neutral[at])));
}

function spinePoints({ bones, height = DEFAULT_HEIGHT }: MeasuredActor): Vector3[] {
  const joints = CORE_BONES.flatMap((name) => (bones[name] ? [worldPoint(bones[name])] : []));
  if (joints.length < 2) return joints;
  const [neck, head] = joints.slice(-2);
  joints.push(
    head
      .clone()
      .sub(neck)
      .setLength(HEAD_LENGTH * height)
      .add(head),
  );
  return joints.slice(1).flatMap((to, at) => {
    const steps = Math.ceil(to.distanceTo(joints[at]) / (SPINE_RADIUS * height));
    return Array.from({ length: steps }, (_, step) => joints[at].clone().lerp(to, step / steps));
  });
}

function nearestVertex({ patches }: SkinSampler, to: Vector3): SkinVertex {
  const centre = new Vector3();
  const distance = ({ bounds }: { bounds: Box3 }) => bounds.getCenter(centre).distanceTo(to);
  const patch = patches.reduce((best, next) => (distance(next) < distance(best) ? next : best));
  return skinVertex(patch, patch.vertices[0]);
}

function collision(vertex: SkinVertex, depth: number, surface: CollisionSurface): SkinCollision {
  const { position, mesh, meshId, index } = vertex;
  const [{ uuid: meshKey, name }] = surface.nodes;
  const world = surface.collisionSource ?? { meshKey, name };
  return { position, depth, actor: { meshId, mesh, vertex: index }, world };
}

function influenceReader({ bones }: MeasuredActor, { patches }: SkinSampler) {
  const roles = new Map(Object.entries(bones).map(([role, bone]) => [bone, role]));
  const meshes = new Map<string, Mesh>(patches.map(({ mesh }) => [mesh.uuid, mesh]));
  return ({ meshId, index }: SkinVertex) => {
    const { skeleton, geometry } = meshes.get(meshId) as SkinnedMesh;
    const { skinIndex, skinWeight } = geometry.attributes;
    if (!skeleton || !skinIndex || !skinWeight) return [];
    return [0, 1, 2, 3].map((slot) => ({
      role: roles.get(skeleton.bones[skinIndex.getComponent(index, slot)]),
      weight: skinWeight.getComponent(index, slot),
    }));
  };
}

type Skin = SkinSampler & { readInfluences: ReturnType<typeof influenceReader> };

function judgeSkin(
  actor: MeasuredActor,
  skin: Skin,
  surfaces: readonly CollisionSurface[],
): Partial<Omit<RefusedPose, "status">> {
  const { height = DEFAULT_HEIGHT } = actor;
  const policy = createPresenceSkinContactPolicy({ ...skin, height });
  const spine = spinePoints(actor);
  let deepest: SkinCollision | undefined;
  let pierced: SkinCollision | undefined;
  for (const surface of surfaces) {
    const scan = scanSkin(skin.patches, surface);
    if (scan.status === "invalid") return { reason: "unresolved-original-skin-overlap" };
    let own: SkinCollision | undefined;
    for (const row of scan.intersections) {
      policy.observe(row);
      if (row.isCore && row.exit > (own?.depth ?? 0)) own = collision(row, row.exit, surface);
    }
    if (own && own.depth > (deepest?.depth ?? 0)) deepest = own;
    const point = pierced ? undefined : firstPierced(spine, SPINE_RADIUS * height, surface);
    if (point)
      pierced = own ?? collision(nearestVertex(skin, point), SPINE_RADIUS * height, surface);
  }
  const skinPolicy = policy.result();
  const firstCollision = skinPolicy.status === "blocked" ? deepest : pierced;
  if (!firstCollision) return { skinPolicy };
  return { skinPolicy, reason: "pose-original-skin-penetration", firstCollision };
}

/** The actor must be in its neutral pose. */
export function createPresencePoseEvaluator(
  actor: MeasuredActor,
  { inspectFloor }: PoseEvaluatorOptions,
): PoseEvaluator {
  const { height = DEFAULT_HEIGHT } = actor;
  const boneLengthError = watchBoneLengths(actor);
  const collisionSurfaces = createCollisionSurfaces();
  let built: Skin | undefined;

  function buildSkin(): Skin {
    const sampler = createSkinSampler(actor);
    return { ...sampler, readInfluences: influenceReader(actor, sampler) };
  }

  function judge(context: PoseContext, native: NativeProof, floor: FloorAnchor): PoseVerdict {
    const surfaces = collisionSurfaces(context, floor.poseGeometry!);
    if (!surfaces) return blocked("pose-original-world-unavailable");
    if (surfaces.some((surface) => surface.isCurrent?.() === false)) {
      return blocked("pose-original-world-changed");
    }
    const skin = (built ??= buildSkin());
    const bounds = skin.pose();
    if (![bounds.min, bounds.max].every(isFinitePoint))
      return blocked("pose-original-skin-invalid");
    const maxBoneLengthError = boneLengthError();
    if (!(maxBoneLengthError <= MAX_BONE_LENGTH_ERROR)) return blocked("pose-original-bone-length");

    const near = surfaces.filter((surface) => surface.bounds().intersectsBox(bounds));
    const { reason: skinFault, ...overlap } = judgeSkin(actor, skin, near);
    let soles: Soles;
    const body = {
      context,
      height,
      patches: skin.patches,
      soles: () => (soles ??= inspectFloor(floor)),
    };
    const requiredRoles = context.requiredRoles ?? native.roles;
    const verdicts = requiredRoles.map((role) => [role, judgeRole(role, body, native)] as const);
    const found = { ...overlap, requiredRoles, roles: Object.fromEntries(verdicts), native };
    const reason = skinFault ?? verdicts.find(([, { status }]) => status !== "ready")?.[1].reason;
    if (reason) return { ...blocked(reason), ...found };
    const measures = { skinVertices: skin.totalVertices, maxBoneLengthError };
    return {
      status: "ready",
      coverage: COVERAGE,
      continuousTrajectory: false,
      ...measures,
      ...found,
    };
  }

  return {
    evaluate(context, native = STANDING) {
      const floor = floorOf(context);
      if (!floor.poseGeometry) return blocked("pose-original-world-unavailable");
      return floor.poseGeometry.batch(() => judge(context, native, floor));
    },
  };
}
