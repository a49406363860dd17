/** The ground that a pet's paws need for a turn, measured from its walk on the spot. */
import { type AnimationClip, AnimationMixer, LoopOnce, type Object3D, type Vector3 } from "three";
import type { PetChoice } from "../catalog/pet-catalog.ts";
import { groundDistance } from "../ground/ground-step.ts";
import {
  inspectNativePetFootprint,
  isWithinReach,
  modelFrame,
  type PetEnvelopeFoot,
  type PetFootprintFoot,
  type PetFootprintProfile,
  type PetFootprintReading,
  validPetFootprint,
} from "./footprint.ts";
import {
  asMotionRoot,
  bonesOf,
  horizontalDrift,
  pinRootPosition,
  refreshWorld,
  rootPositionTrack,
  topBones,
} from "./root-tracks.ts";

const SCHEMA = "tolvane-native-walk-envelope/v1";
const SAMPLES = 32;
const MAX_ROOT_DRIFT = 1e-5;

function validEnvelopeFoot(foot: PetEnvelopeFoot, neutral: PetFootprintFoot, size: number) {
  const { minSide, maxSide, minForward, maxForward, points } = foot;
  const holds = ({ side, forward }: (typeof points)[number]) =>
    side >= minSide - 1e-6 &&
    side <= maxSide + 1e-6 &&
    forward >= minForward - 1e-6 &&
    forward <= maxForward + 1e-6;
  return (
    foot.bone === neutral.bone &&
    foot.supportRadius === neutral.supportRadius &&
    minSide <= maxSide &&
    minForward <= maxForward &&
    isWithinReach(minSide, minForward, size) &&
    isWithinReach(maxSide, maxForward, size) &&
    points?.length === SAMPLES &&
    points.every(holds) &&
    holds(neutral)
  );
}

export function validPetTurnEnvelope(
  profile: PetFootprintProfile | null | undefined,
  size: number,
): boolean {
  if (!validPetFootprint(profile, size) || profile.turnEnvelope?.schema !== SCHEMA) return false;
  const { samples, rootDrift, sourceRootDrift, feet } = profile.turnEnvelope;
  return (
    samples === SAMPLES &&
    rootDrift >= 0 &&
    rootDrift <= MAX_ROOT_DRIFT &&
    Number.isFinite(sourceRootDrift) &&
    sourceRootDrift >= 0 &&
    feet?.length === 4 &&
    feet.every((foot, at) => validEnvelopeFoot(foot, profile.feet[at], size)) &&
    feet[0].minSide > feet[1].maxSide &&
    feet[2].minSide > feet[3].maxSide &&
    Math.min(feet[0].minForward, feet[1].minForward) >
      Math.max(feet[2].maxForward, feet[3].maxForward)
  );
}

/** Lets `measure` pose the model at times of a clip, and gives the model its earlier pose back. */
function posedBy<T>(
  root: Object3D,
  clip: AnimationClip,
  measure: (poseAt: (time: number) => void) => T,
): T {
  const mixer = new AnimationMixer(root);
  try {
    const action = mixer.clipAction(clip).setLoop(LoopOnce, 1);
    action.clampWhenFinished = true;
    action.play();
    return measure((time) => mixer.setTime(time));
  } finally {
    mixer.stopAllAction().uncacheRoot(root);
    refreshWorld(root);
  }
}

/** The paws' places in each sample of a pinned walk, or what is wrong with it. */
function sampleWalk(
  root: Object3D,
  walk: AnimationClip,
  top: Object3D,
  paws: Object3D[],
  size: number,
) {
  const placeOf = modelFrame(root);
  const isPlausible = ({ x, y, z }: Vector3) =>
    y >= -0.05 * size && y <= 0.4 * size && isWithinReach(x, z, size);
  return posedBy(root, walk, (poseAt) => {
    const poses: Vector3[][] = [];
    let first: Vector3 | undefined;
    let rootDrift = 0;
    for (let sample = 0; sample < SAMPLES; sample += 1) {
      poseAt((walk.duration * sample) / (SAMPLES - 1));
      const place = placeOf(top);
      first ??= place;
      rootDrift = Math.max(rootDrift, groundDistance(first, place));
      if (!(rootDrift <= MAX_ROOT_DRIFT)) return "root-drift";
      const offset = place.clone().sub(first).setY(0);
      const pose = paws.map((paw) => placeOf(paw).sub(offset));
      if (!pose.every(isPlausible)) return "anomalous-track";
      poses.push(pose);
    }
    return { poses, rootDrift };
  });
}

function envelopeFoot(neutral: PetFootprintFoot, places: Vector3[]): PetEnvelopeFoot {
  const points = places.map(({ x, z }) => Object.freeze({ side: x, forward: z }));
  const sides = [neutral, ...points].map(({ side }) => side);
  const forwards = [neutral, ...points].map(({ forward }) => forward);
  return Object.freeze({
    bone: neutral.bone,
    supportRadius: neutral.supportRadius,
    minSide: Math.min(...sides),
    maxSide: Math.max(...sides),
    minForward: Math.min(...forwards),
    maxForward: Math.max(...forwards),
    points: Object.freeze(points),
  });
}

/** The profile with its envelope, or the end of the reason code. */
function measureEnvelope(
  root: Object3D,
  clip: AnimationClip,
  neutral: PetFootprintProfile,
  size: number,
): PetFootprintProfile | string {
  const bones = bonesOf(root);
  const named = neutral.feet.map(({ bone }) => bones.filter(({ name }) => name === bone));
  if (named.some(({ length }) => length !== 1)) return "missing-or-ambiguous-bones";
  const paws = named.flat();
  const [top, ...otherTops] = topBones(root);
  if (!top || otherTops.length || paws.includes(top)) return "untrusted-root";

  refreshWorld(root);
  const walk = clip.clone();
  const motionRoot = asMotionRoot(top);
  const track = rootPositionTrack(walk, motionRoot);
  let sourceRootDrift = 0;
  if (track) {
    if (track.getValueSize() !== 3 || !track.values.every(Number.isFinite))
      return "invalid-root-track";
    sourceRootDrift = horizontalDrift(track, motionRoot.parent);
    pinRootPosition(track, motionRoot);
  }
  const sampled = sampleWalk(root, walk, top, paws, size);
  if (typeof sampled === "string") return sampled;

  const { poses, rootDrift } = sampled;
  const feet = Object.freeze(
    neutral.feet.map((foot, at) =>
      envelopeFoot(
        foot,
        poses.map((pose) => pose[at]),
      ),
    ),
  );
  const span = (foot: PetEnvelopeFoot) =>
    Math.max(foot.maxSide - foot.minSide, foot.maxForward - foot.minForward);
  if (feet.some((foot) => span(foot) < 0.012 * size)) return "unbound-or-static-feet";
  const turnEnvelope = Object.freeze({
    schema: SCHEMA,
    samples: SAMPLES,
    rootDrift,
    sourceRootDrift,
    feet,
  });
  const profile = Object.freeze({ ...neutral, turnEnvelope });
  return validPetTurnEnvelope(profile, size) ? profile : "invalid-envelope";
}

/** On failure the reading keeps the neutral profile. */
export function withNativeWalkTurnEnvelope(
  root: Object3D,
  clip: AnimationClip | undefined,
  size: number,
  neutral: PetFootprintProfile,
): PetFootprintReading {
  const sourceBones = neutral.feet.map(({ bone }) => bone);
  const isWalk =
    clip?.name === "walk" && clip.tracks.length > 0 && clip.duration > 0 && clip.duration <= 30;
  const measured =
    isWalk && validPetFootprint(neutral, size)
      ? measureEnvelope(root, clip, neutral, size)
      : "invalid-walk";
  return typeof measured === "string"
    ? { profile: neutral, reason: `native-footprint-turn-${measured}`, sourceBones }
    : { profile: measured, reason: null, sourceBones };
}

/** The profile that a pet stands on. Only the basic dogs may have one without an envelope. */
export function candidateFootprint(
  root: Object3D,
  clips: ReadonlyMap<string, AnimationClip>,
  size: number,
  library: PetChoice["motionLibrary"],
): Omit<PetFootprintReading, "sourceBones"> {
  const idle = clips.get("idle");
  if (!idle) return { profile: null, reason: "native-footprint-missing-neutral-idle" };
  const neutral = posedBy(root, idle, (poseAt) => {
    poseAt(0);
    return inspectNativePetFootprint(root, size);
  });
  if (!neutral.profile) return neutral;
  const reading = withNativeWalkTurnEnvelope(root, clips.get("walk"), size, neutral.profile);
  const isKept = library === "dog-basic" || validPetTurnEnvelope(reading.profile, size);
  return isKept ? reading : { profile: null, reason: reading.reason };
}
