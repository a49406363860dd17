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

export interface BedHeadSupport {
  fit(anchor: ActionAnchor, position: Vector3): BedPlacement | null;
}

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
const HEAD: BodyPart = { role: "head", bone: "Head", above: 0.05, sinks: 0.12 };
const LEGS: readonly BodyPart[] = [
  { role: "thighs", bone: "LeftUpLeg", above: -0.12, sinks: 0.05 },
  { role: "calves", bone: "LeftLeg", above: -0.08, sinks: 0.05 },
];

/** Metres, as the next three. */
const SLIDES = [0.06, 0.12, 0.18, 0.24];
const WORTH_A_SLIDE = 0.01;
const HEEL_ROOM = 0.02;
/** What rises this far above the mattress is in the way of the feet. */
const FOOTBOARD = 0.12;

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

/** The top of the bedding under a point, up to `rise` above the mattress. */
function beddingUnder({ nodes, surface = 0 }: ActionAnchor, { x, z }: Vector3, rise: number) {
  const filter = { minNormalY: ANY_UPWARD, maxHits: 1 };
  return pieceGeometry(nodes).surfaceDown(x, z, surface + rise, surface - BODY_SPREAD, filter)[0]
    ?.y;
}

/** Lets the body down at one place. A sample's `correction` would lay it exactly on the bedding. */
function lowerAt(
  back: BackPoint[],
  anchor: ActionAnchor,
  position: Vector3,
  allowPartial: boolean,
) {
  const rotation = anchorRotation(anchor);
  const samples: BedSample[] = [];
  const corrections = new Map(back.map(({ part }) => [part, [] as number[]]));
  for (const { part, point: rest } of back) {
    const point = rest.clone().applyQuaternion(rotation).add(position);
    const surface = beddingUnder(anchor, point, part === HEAD ? HEAD_RISE : BODY_SPREAD);
    if (surface === undefined) continue;
    const correction = surface - point.y;
    samples.push({ role: part.role, point: point.toArray(), surface, correction });
    corrections.get(part)?.push(correction);
  }
  const carried = [...corrections].filter(([, own]) => own.length);
  if (!carried.some(([part]) => TORSO.includes(part))) return null;
  if (!allowPartial && carried.length < corrections.size) return null;
  // A fold under one side gives way, so a part takes its median. The highest part decides.
  const correctionY = Math.max(
    ...carried.map(([part, own]) => own.sort((a, b) => a - b)[(own.length - 1) >> 1] - part.sinks),
  );
  return { position: position.clone().setY(position.y + correctionY), correctionY, samples };
}

/** Places nearer to the foot end, as far as the heels stay on the bedding. */
function placesDownTheBed(anchor: ActionAnchor, position: Vector3): Vector3[] {
  const head = new Vector3(0, 1, 0).applyQuaternion(anchorRotation(anchor));
  const down = (metres: number) => position.clone().addScaledVector(head, -metres);
  const isOnBedding = (metres: number) =>
    (beddingUnder(anchor, down(metres + HEEL_ROOM), HEAD_RISE) ?? Infinity) <
    (anchor.surface ?? 0) + FOOTBOARD;
  return SLIDES.filter(isOnBedding).map(down);
}

/**
 * Wants bedding under the whole body, unless a partial fit is allowed. The body is stiff, so pillows
 * that stand high would hold all of it in the air: it slides down the bed until its back lies.
 */
export function createLegacyBedSupport(character: Character): LegacyBedSupport {
  const isSameSkin = pinRestSkin(character);
  const back = measureBack(character, [...TORSO, HEAD, ...LEGS]);
  return {
    fit(anchor, position, { allowPartial = false } = {}) {
      if (!isSameSkin()) return null;
      let best = lowerAt(back, anchor, position, allowPartial);
      if (!best) return null;
      for (const place of placesDownTheBed(anchor, position)) {
        const fit = lowerAt(back, anchor, place, false);
        if (fit && fit.correctionY < best.correctionY - WORTH_A_SLIDE) best = fit;
      }
      return { ...best, source: "rest-skin-body" };
    },
  };
}

/** For a shifted strip, which stays where it is, and on which the legs may lie where they will. */
export function createLegacyBedHeadSupport(character: Character): BedHeadSupport {
  const isSameSkin = pinRestSkin(character);
  const back = measureBack(character, [...TORSO, HEAD]);
  return {
    fit(anchor, position) {
      const fit = isSameSkin() ? lowerAt(back, anchor, position, false) : null;
      return fit && { ...fit, source: "rest-skin-head-and-torso" };
    },
  };
}
