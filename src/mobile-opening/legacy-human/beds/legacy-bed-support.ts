/** Lowers a body that lies on its back until the bedding carries it, and its head onto the pillow. */
import { Quaternion, Vector3 } from "three";
import type { Character } from "../../../lib/game/character/character.ts";
import { SIDES } from "../../../lib/game/character/character-rig.ts";
import { ANY_UPWARD, BODY_SPREAD, HEAD_RISE } from "../../body/surfaces/lying-strip.ts";
import { pieceGeometry } from "../../body/surfaces/piece-geometry.ts";
import { turnBone } from "../../body/two-bone.ts";
import { type ActionAnchor, anchorRotation } from "../../room-model/action-request.ts";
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
/** A pillow gives way, the more so before the crown. */
const HEAD: readonly BodyPart[] = [
  { role: "head", bone: "Head", above: 0.05, sinks: 0.035 },
  { role: "crown", bone: "Head", above: 0.12, sinks: 0.08 },
];
const LEGS: readonly BodyPart[] = [
  { role: "thighs", bone: "LeftUpLeg", above: -0.12, sinks: 0.05 },
  { role: "calves", bone: "LeftLeg", above: -0.08, sinks: 0.05 },
];

/** Towards the foot end from the place that was measured, where pillows stand high; metres. */
const SLIDES = Array.from({ length: 10 }, (_, step) => 0.03 * step);
/** Lying so much higher than at the best place is no worse. */
const AS_LOW = 0.01;
const HEEL_ROOM = 0.02;
/** What rises this far above the mattress is in the way of the feet. */
const FOOTBOARD = 0.12;

/** The bones that raise a head, from the head down, and their shares of the bend. */
const NECK = [
  ["Neck", 0.4],
  ["Spine2", 0.35],
  ["Spine1", 0.25],
] as const;
/** Radians. Beyond the second, each is as bad as lying so many metres too high. */
const MAX_BEND = 0.75;
const EASY_BEND = 0.4;
const STIFF_NECK = 0.15;
const BEND_STEP = 0.025;

const X = new Vector3(1, 0, 0);

const VERTICES_PER_MESH = 1800;
const BODY_BONES = /^(Hips|Spine[12]?|Neck|Head|(Left|Right)(Shoulder|UpLeg|Leg))$/;

/** The hindmost skin of one part's left, middle or right, in the root's frame at rest. */
interface BackPoint {
  part: BodyPart;
  point: Vector3;
}

interface Back {
  points: BackPoint[];
  /** Where each bone of the neck is, in the same frame. */
  neck: { joint: Vector3; share: number }[];
}

function measureBack(character: Character, parts: readonly BodyPart[]): Back {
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
  const neck = NECK.flatMap(([name, share]) => {
    const bone = bones[name];
    return bone ? [{ joint: new Vector3().setFromMatrixPosition(matrixOf(bone)), share }] : [];
  });
  if (!centres.length) return { points: [], neck };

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
  return { points: [...back.values()], neck };
}

/** Bends the neck of a body that lies on its back. The arms stay level. */
export function raiseHead({ root, bones }: Character, bend: number): void {
  const lateral = new Vector3(1, 0, 0).transformDirection(root.matrixWorld);
  const turn = (name: string, angle: number) => {
    const bone = bones[name];
    if (bone) turnBone(bone, new Quaternion().setFromAxisAngle(lateral, angle));
  };
  for (const [name, share] of NECK) turn(name, share * bend);
  for (const side of SIDES) turn(`${side}Arm`, (NECK[0][1] - 1) * bend);
}

/** Where that brings a point of the head, in the root's frame. */
function raised({ neck }: Back, point: Vector3, bend: number): Vector3 {
  const turned = point.clone();
  for (const { joint, share } of neck)
    turned
      .sub(joint)
      .applyAxisAngle(X, share * bend)
      .add(joint);
  return turned;
}

/** The top of the bedding under a point, up to `rise` above the mattress. */
function beddingUnder({ nodes, surface = 0 }: ActionAnchor, { x, z }: Vector3, rise: number) {
  const filter = { minNormalY: ANY_UPWARD, maxHits: 1 };
  return pieceGeometry(nodes).surfaceDown(x, z, surface + rise, surface - BODY_SPREAD, filter)[0]
    ?.y;
}

const isHead = ({ part }: BackPoint) => HEAD.includes(part);

/** The least bend that brings the head onto what lies under it, and how deep it is in that still. */
function layHead(back: Back, anchor: ActionAnchor, position: Vector3) {
  const rotation = anchorRotation(anchor);
  const toWorld = (point: Vector3) => point.applyQuaternion(rotation).add(position);
  const head = back.points.filter(isHead).map(({ part, point: rest }) => {
    const under = beddingUnder(anchor, toWorld(rest.clone()), HEAD_RISE);
    return { rest, surface: under === undefined ? -Infinity : under - part.sinks };
  });
  const depthAt = (bend: number) =>
    Math.max(0, ...head.map(({ rest, surface }) => surface - toWorld(raised(back, rest, bend)).y));
  let bend = 0;
  while (bend < MAX_BEND && depthAt(bend) > 0) bend += BEND_STEP;
  return { bend, depth: depthAt(bend) };
}

/** Lets the body down at one place. A sample's `correction` would lay it exactly on the bedding. */
function lowerAt(back: Back, anchor: ActionAnchor, position: Vector3, allowPartial: boolean) {
  const rotation = anchorRotation(anchor);
  const samples: BedSample[] = [];
  const trunk = back.points.filter((point) => !isHead(point));
  const corrections = new Map(trunk.map(({ part }) => [part, [] as number[]]));
  for (const { part, point: rest } of trunk) {
    const point = rest.clone().applyQuaternion(rotation).add(position);
    const surface = beddingUnder(anchor, point, BODY_SPREAD);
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
  const lowered = position.clone().setY(position.y + correctionY);
  const { bend, depth } = layHead(back, anchor, lowered);
  return { position: lowered, correctionY, headBend: bend, headDepth: depth, samples };
}

/** Places along the bed at which the heels stay on the bedding, the highest first. */
function placesAlongBed(anchor: ActionAnchor, position: Vector3): Vector3[] {
  const head = new Vector3(0, 1, 0).applyQuaternion(anchorRotation(anchor));
  const down = (metres: number) => position.clone().addScaledVector(head, -metres);
  const isOnBedding = (metres: number) =>
    (beddingUnder(anchor, down(metres + HEEL_ROOM), HEAD_RISE) ?? Infinity) <
    (anchor.surface ?? 0) + FOOTBOARD;
  return SLIDES.filter(isOnBedding).map(down);
}

/**
 * Wants bedding under the whole body, unless a partial fit is allowed. The head goes as far up the
 * pillows as it can while the back still lies and the neck can follow.
 */
export function createLegacyBedSupport(character: Character): LegacyBedSupport {
  const isSameSkin = pinRestSkin(character);
  const back = measureBack(character, [...TORSO, ...HEAD, ...LEGS]);
  return {
    fit(anchor, position, { allowPartial = false } = {}) {
      if (!isSameSkin()) return null;
      const fits = placesAlongBed(anchor, position).flatMap(
        (place) => lowerAt(back, anchor, place, false) ?? [],
      );
      const strain = ({ correctionY, headDepth, headBend }: (typeof fits)[number]) =>
        correctionY + headDepth + STIFF_NECK * Math.max(0, headBend - EASY_BEND);
      const least = Math.min(...fits.map(strain));
      const best =
        fits.find((fit) => strain(fit) <= least + AS_LOW) ??
        lowerAt(back, anchor, position, allowPartial);
      return best && { ...best, source: "rest-skin-body" };
    },
  };
}

/** For a shifted strip, which stays where it is, and on which the legs may lie where they will. */
export function createLegacyBedHeadSupport(character: Character): BedHeadSupport {
  const isSameSkin = pinRestSkin(character);
  const back = measureBack(character, [...TORSO, ...HEAD]);
  return {
    fit(anchor, position) {
      const fit = isSameSkin() ? lowerAt(back, anchor, position, false) : null;
      return fit && { ...fit, source: "rest-skin-head-and-torso" };
    },
  };
}
