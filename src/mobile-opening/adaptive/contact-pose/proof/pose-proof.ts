/** The records by which a pose is proved before it is shown. */
import type { Object3D } from "three";
import type { Triple } from "../../../../lib/numbers.ts";
import type { SkinPolicyResult } from "../../../body/pose/presence-collision-policy.ts";
import type {
  FreeStandingDomain,
  FreeStandingSupport,
} from "../../../body/pose/presence-free-standing-support-policy.ts";
import type { PoseCandidate } from "../../../body/pose/presence-pose-session.ts";
import type { Diagnostic } from "../../../body/pose/verdict.ts";
import type { Solid } from "../../../body/surfaces/presence-seat-surface-guard.ts";
import type { GeometryQueries } from "../../../geometry/presence-geometry-runtime.ts";
import type { ResidentRoom } from "../../../room-model/resident-room.ts";
import type { ContactAnchor, FloorAnchor } from "../anchors.ts";
import type { ContactTransition } from "../motion-frame.ts";

export type SupportRole =
  | "floor-feet"
  | "walk-support"
  | "standing-turn-support"
  | "landing-contact"
  | "seat-support"
  | "bed-edge-bearing"
  | "bed-support-transfer"
  | "bed-support"
  | "plant-contact";

export interface CollisionSource {
  meshKey: string;
  id?: string;
  kind?: string;
  name: string;
  sourceInstance?: unknown;
}

/** One mesh of the room. */
export type CollisionSurface = Solid & { collisionSource?: CollisionSource };

/** The world and the action for which a pose is judged. */
export interface PoseContext {
  id?: string;
  /** Of the frame that was sampled, where that isn't `id`. */
  sampledId?: string;
  requestToken?: unknown;
  /** "contact" by default. */
  phase?: string;
  anchor?: ContactAnchor | null;
  floorAnchor?: FloorAnchor | null;
  transition?: Partial<ContactTransition> | null;
  standingTurn?: Partial<Diagnostic & { progress: number }> | null;
  room?: Partial<Pick<ResidentRoom, "actionGeometry" | "floorY" | "graph" | "geometryRoot">>;
  /** The scene node of the room's geometry. */
  root?: Object3D;
  poseGeometry?: GeometryQueries;
  /** By default, those that the kind of frame calls for. */
  requiredRoles?: readonly SupportRole[];
  freeStandingSupport?: FreeStandingDomain | null;
  /** Instead of all meshes of the room. */
  collisionSurfaces?: readonly CollisionSurface[];
  /** How far the root may move in one commit; metres and radians. */
  maxRootDelta?: number;
  maxRootAngle?: number;
  current?(): boolean;
  signal?: AbortSignal | null;
  /** The executor's last word, while the candidate is on the actor already. */
  acceptCommit?(candidate: PoseCandidate): unknown;
}

export interface RoleVerdict extends Diagnostic {
  /** Of "floor-feet" during a captured gesture. */
  standingPolicy?: FreeStandingSupport & { correctionY?: number };
}

/** What the solvers said of the frame that made a pose; it is judged again with the pose. */
export interface NativeProof {
  /** What carries a frame of its kind. */
  roles: readonly SupportRole[];
  solvers: Partial<Record<SupportRole, Partial<Diagnostic> | null>>;
}

/** The deepest vertex of a refused pose. */
export interface SkinCollision {
  position: Triple;
  /** Metres to get out. */
  depth: number;
  actor: { meshId: string; mesh: string; vertex: number };
  world: CollisionSource;
}

export interface PoseProof {
  status: "ready";
  coverage: string;
  continuousTrajectory: false;
  skinVertices: number;
  /** Metres. */
  maxBoneLengthError: number;
  requiredRoles: readonly SupportRole[];
}

interface Findings {
  roles?: Partial<Record<SupportRole, RoleVerdict>>;
  skinPolicy?: SkinPolicyResult;
  native?: NativeProof;
}

export interface ProvedPose extends PoseProof, Findings {
  reason?: undefined;
}

export interface RefusedPose extends Findings {
  status: "blocked";
  reason: string;
  requiredRoles?: readonly SupportRole[];
  firstCollision?: SkinCollision;
  /** How far the root would have jumped; metres and radians. */
  continuity?: {
    rootDelta: number;
    angleDelta: number;
    maxRootDelta: number;
    maxRootAngle: number;
  };
}

export type PoseVerdict = ProvedPose | RefusedPose;

export type PoseEvaluation =
  | (ProvedPose & { candidate: PoseCandidate; committed?: true })
  | (RefusedPose & { candidate?: undefined; committed?: undefined });
