/** Lowers a body that lies on its back until the bedding carries it. */
import { Vector3 } from "three";
import type { Character } from "../../../lib/game/character/character.ts";
import { ANY_UPWARD, BODY_SPREAD, HEAD_RISE } from "../../body/surfaces/lying-strip.ts";
import { pieceGeometry } from "../../body/surfaces/piece-geometry.ts";
import { type ActionAnchor, anchorRotation } from "../action-request.ts";
import type { BedPlacement, BedSample } from "../motion/motion-types.ts";
import { createRestFrame, pinRestSkin, restVertices } from "../rest-frame.ts";

export interface LegacyBedSupport {
  /** Null when the bed doesn't carry the body, or the actor's skin has changed since it was measured. */
  fit(
    anchor: ActionAnchor,
    position: Vector3,
    options?: { allowPartial?: boolean },
  ): BedPlacement | null;
}

export type BedHeadSupport = {
  fit(anchor: ActionAnchor, position: Vector3): BedPlacement | null;
};

interface BodyPart {
  role: string;
  bone: string;
  /** Body heights from the bone up to the part's centre. */
  above?: number;
  /** Metres by which it may press into the bedding. */
  sinks: number;
}

const TORSO: readonly BodyPart[] = [
  { role: "pelvis", bone: "Hips", above: -0.02, sinks: 0.025 },
  { role: "waist", bone: "Spine1", above: -0.03, sinks: 0.025 },
  { role: "shoulders", bone: "Spine2", above: 0.02, sinks: 0.025 },
];
/** A pillow gives way. */
const HEAD: BodyPart = { role: "head", bone: "Head", above: 0.05, sinks: 0.2 };
const LEGS: readonly BodyPart[] = [
  { role: "thighs", bone: "LeftUpLeg", above: -0.12, sinks: 0.05 },
  { role: "calves", bone: "LeftLeg", above: -0.08, sinks: 0.05 },
];

const VERTICES_PER_MESH = 1800;
const BODY_BONES = /^(Hips|Spine[12]?|Neck|Head|(Left|Right)(Shoulder|UpLeg|Leg))$/;

/** The hindmost skin of one part's left, middle or right, in the root's frame at rest. */
interface BackPoint {
  part: BodyPart;
  point: Vector3;
}

function measureBack(character: Character, parts: readonly BodyPart[]): BackPoint[] {
  const { bones, height } = character;
  const matrixOf = createRestFrame(character);
  const body = new Set<unknown>(
    Object.keys(bones).flatMap((name) => (BODY_BONES.test(name) ? [bones[name]] : [])),
  );
  const centres = parts.flatMap((part) => {
    const bone = bones[part.bone];
    if (!bone) return [];
    const { y, z } = new Vector3().setFromMatrixPosition(matrixOf(bone));
    return [{ part, centre: new Vector3(0, y + (part.above ?? 0) * height, z) }];
  });
  if (!centres.length) return [];

  const back = new Map<string, BackPoint>();
  for (const { point, influences } of restVertices(character, VERTICES_PER_MESH, matrixOf)) {
    const share = influences.reduce(
      (sum, { bone, weight }) => sum + (body.has(bone) ? weight : 0),
      0,
    );
    if (share < 0.65) continue;
    const { part, centre } = centres.reduce((best, next) =>
      Math.abs(next.centre.y - point.y) < Math.abs(best.centre.y - point.y) ? next : best,
    );
    const { x, y, z } = point.clone().sub(centre).divideScalar(height);
    if (Math.abs(y) > 0.035 || Math.abs(x) > 0.075 || Math.abs(z) > 0.085) continue;
    const group = `${part.role}:${Math.abs(x) > 0.02 ? Math.sign(x) : 0}`;
    if (point.z < (back.get(group)?.point.z ?? Infinity)) back.set(group, { part, point });
  }
  return [...back.values()];
}

/** A row for each point that has bedding under it; `correction` would lay it exactly on that. */
function bedUnder(back: BackPoint[], anchor: ActionAnchor, position: Vector3) {
  const geometry = pieceGeometry(anchor.nodes);
  const rotation = anchorRotation(anchor);
  const mattress = anchor.surface ?? position.y;
  const filter = { minNormalY: ANY_UPWARD, maxHits: 1 };
  return geometry.batch(() =>
    back.flatMap(({ part, point: rest }) => {
      const point = rest.clone().applyQuaternion(rotation).add(position);
      const ceiling = mattress + (part === HEAD ? HEAD_RISE : BODY_SPREAD);
      const [hit] = geometry.surfaceDown(point.x, point.z, ceiling, mattress - BODY_SPREAD, filter);
      if (!hit) return [];
      const sample: BedSample = {
        role: part.role,
        point: point.toArray(),
        surface: hit.y,
        correction: hit.y - point.y,
      };
      return [{ part, sample }];
    }),
  );
}

function createFit(
  character: Character,
  parts: readonly BodyPart[],
  source: string,
): LegacyBedSupport {
  const isSameSkin = pinRestSkin(character);
  const back = measureBack(character, parts);
  return {
    fit(anchor, position, { allowPartial = false } = {}) {
      if (!isSameSkin()) return null;
      const rows = bedUnder(back, anchor, position);
      const isCarried = (part: BodyPart) => rows.some((row) => row.part === part);
      if (!TORSO.some(isCarried)) return null;
      if (!allowPartial && !back.every(({ part }) => isCarried(part))) return null;
      // A fold under one side gives way, so a part takes its median. The highest part decides.
      const lifts = parts.filter(isCarried).map((part) => {
        const own = rows.filter((row) => row.part === part).map(({ sample }) => sample.correction);
        return own.sort((a, b) => a - b)[Math.floor((own.length - 1) / 2)] - part.sinks;
      });
      const correctionY = Math.max(...lifts);
      const samples = rows.map(({ sample }) => sample);
      return {
        position: position.clone().setY(position.y + correctionY),
        correctionY,
        source,
        samples,
      };
    },
  };
}

/** Wants bedding under the whole body, unless a partial fit is allowed. */
export const createLegacyBedSupport = (character: Character): LegacyBedSupport =>
  createFit(character, [...TORSO, HEAD, ...LEGS], "rest-skin-body");

/** For a shifted strip, on which the legs may lie where they will. */
export const createLegacyBedHeadSupport = (character: Character): BedHeadSupport =>
  createFit(character, [...TORSO, HEAD], "rest-skin-head-and-torso");
