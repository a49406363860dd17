/** Judges a pose by the actor's own skin against the room's triangles, and by what carries it. */
import { SIDES } from "../../../../lib/game/character/character-rig.ts";
import { updateWorld } from "../../../../lib/game/character/rig-space.ts";
import type { MeasuredActor } from "../../../../lib/game/character/skin-samples.ts";
import { blocked } from "../../../body/pose/verdict.ts";
import { DEFAULT_HEIGHT, isFinitePoint } from "../../../body/standing.ts";
import { worldPoint } from "../../../body/two-bone.ts";
import type { FloorAnchor } from "../anchors.ts";
import { createCollisionSurfaces } from "./collision-surfaces.ts";
import type { NativeProof, PoseContext, PoseVerdict } from "./pose-proof.ts";
import { floorOf } from "./pose-stamp.ts";
import { createSkinJudge, type SkinJudge } from "./skin-judge.ts";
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

/** The actor must be in its neutral pose. */
export function createPresencePoseEvaluator(
  actor: MeasuredActor,
  { inspectFloor }: PoseEvaluatorOptions,
): PoseEvaluator {
  const { height = DEFAULT_HEIGHT } = actor;
  const boneLengthError = watchBoneLengths(actor);
  const collisionSurfaces = createCollisionSurfaces();
  let built: SkinJudge | undefined;

  function judge(context: PoseContext, native: NativeProof, floor: FloorAnchor): PoseVerdict {
    const surfaces = collisionSurfaces(context, floor.poseGeometry!);
    if (!surfaces) return blocked("pose-original-world-unavailable");
    if (surfaces.some((surface) => surface.isCurrent?.() === false)) {
      return blocked("pose-original-world-changed");
    }
    const skin = (built ??= createSkinJudge(actor));
    const bounds = skin.pose();
    if (![bounds.min, bounds.max].every(isFinitePoint))
      return blocked("pose-original-skin-invalid");
    const maxBoneLengthError = boneLengthError();
    if (!(maxBoneLengthError <= MAX_BONE_LENGTH_ERROR)) return blocked("pose-original-bone-length");

    const near = surfaces.filter((surface) => surface.bounds().intersectsBox(bounds));
    const overlap = skin.judge(near);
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
    if (overlap.firstCollision) return { ...blocked("pose-original-skin-penetration"), ...found };
    const reason = verdicts.find(([, { status }]) => status !== "ready")?.[1].reason;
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
