/** A posed body as the room tests it: capsules between nine bones, never the skin. */
import { Vector3 } from "three";
import type { Character } from "../../../../lib/game/character/character.ts";
import { clamp, finiteOr } from "../../../../lib/numbers.ts";
import { DEFAULT_HEIGHT } from "../../../body/standing.ts";
import { isFinitePoint } from "../../../room-model/floor-graph-port.ts";
import { liesUnder } from "../../transfers/pose-structure.ts";

const ROLES = [
  "Hips",
  "Spine",
  "Head",
  "LeftUpLeg",
  "LeftLeg",
  "LeftFoot",
  "RightUpLeg",
  "RightLeg",
  "RightFoot",
] as const;

export type BodyRole = (typeof ROLES)[number];

const SEGMENTS = [
  ["pelvis", "Hips", "Spine"],
  ["chest", "Spine", "Head"],
  ["thigh", "LeftUpLeg", "LeftLeg"],
  ["shin", "LeftLeg", "LeftFoot"],
  ["thigh", "RightUpLeg", "RightLeg"],
  ["shin", "RightLeg", "RightFoot"],
] as const;

export interface BodyCapsule {
  part: (typeof SEGMENTS)[number][0];
  isCore: boolean;
  segment: readonly [BodyRole, BodyRole];
  start: Vector3;
  end: Vector3;
  radius: number;
}

/** World metres. */
export interface PosedBody {
  points: Record<BodyRole, Vector3>;
  /** The core first, then the legs. */
  capsules: BodyCapsule[];
  coreRadius: number;
  /** How far above its bed a lying bone may be. */
  maxBedGap: number;
}

export function readPosedBody(character: Character): PosedBody | "unavailable" | "invalid" {
  const { root, bones } = character;
  const isWhole = ROLES.every((role) => bones?.[role]?.isBone && liesUnder(bones[role], root));
  if (!isWhole) return "unavailable";
  root.updateWorldMatrix(true, true);
  const points = Object.fromEntries(
    ROLES.map((role) => [role, new Vector3().setFromMatrixPosition(bones[role]!.matrixWorld)]),
  ) as PosedBody["points"];
  if (!Object.values(points).every(isFinitePoint)) return "invalid";
  const height = finiteOr(character.height, DEFAULT_HEIGHT);
  const scale = height / DEFAULT_HEIGHT;
  const coreRadius = clamp(0.085 * scale, 0.055, 0.11);
  const legRadius = clamp(0.045 * scale, 0.035, 0.065);
  const capsules = SEGMENTS.map(([part, from, to]): BodyCapsule => {
    const isCore = part === "pelvis" || part === "chest";
    const radius = isCore ? coreRadius : legRadius;
    return { part, isCore, segment: [from, to], start: points[from], end: points[to], radius };
  });
  return { points, capsules, coreRadius, maxBedGap: Math.max(0.3, 0.28 * height) };
}
