/** A walk played backwards in time, for pets whose library has no backward gait. */
import type { AnimationClip, KeyframeTrack, Matrix4 } from "three";
import { horizontalDrift, splitTrackName } from "./root-tracks.ts";

export const PET_REVERSED_WALK = "walk__reverse-recovery";

export interface ReverseWalkRootBinding {
  /** The motion root's name and id. */
  names: ReadonlySet<string>;
  parent: Matrix4;
}

export type ReverseWalkReason =
  | "invalid-duration"
  | "unsupported-cubic-spline"
  | "invalid-track-data"
  | "unstripped-known-root-translation"
  | "unknown-root-translation"
  | "insufficient-moving-bones";

export interface ReverseWalkInspection {
  available: boolean;
  /** The first fault found. */
  reason: ReverseWalkReason | null;
  trackCount: number;
  movingBones: number;
  cubicTracks: number;
  rootMatched: boolean;
  unboundMovingTracks: number;
  /** The first three. */
  unboundTrackNames: string[];
  rootWorldHorizontalDrift: number | null;
}

/** `boneNames` holds the names and ids of all bones but the motion root. */
type WalkAndRig = [
  source: AnimationClip,
  boneNames: ReadonlySet<string>,
  rootName: string,
  rootBinding?: ReverseWalkRootBinding,
];

const STILL = 1e-5;

/** The glTF loader marks such tracks nowhere else. */
function isCubic(track: KeyframeTrack): boolean {
  const { createInterpolant } = track as {
    createInterpolant?: { isInterpolantFactoryMethodGLTFCubicSpline?: boolean };
  };
  return createInterpolant?.isInterpolantFactoryMethodGLTFCubicSpline === true;
}

function hasSoundKeys({ times, values }: KeyframeTrack, duration: number): boolean {
  return (
    times.length > 0 &&
    values.length % times.length === 0 &&
    values.every(Number.isFinite) &&
    times.every((time, key) => time >= (times[key - 1] ?? 0) && time <= duration + 1e-6)
  );
}

function moves(track: KeyframeTrack, counts = (_component: number) => true): boolean {
  const size = track.getValueSize();
  return track.values.some(
    (value, at, values) => counts(at % size) && Math.abs(value - values[at % size]) > STILL,
  );
}

export function inspectReversePetWalk(
  ...[{ duration, tracks }, boneNames, rootName, rootBinding]: WalkAndRig
): ReverseWalkInspection {
  const reasons: ReverseWalkReason[] =
    duration >= 0.1 && duration <= 10 ? [] : ["invalid-duration"];
  const movingBones = new Set<string>();
  const unbound: string[] = [];
  const drifts: number[] = [];
  const isRoot = (node: string) => node === rootName || rootBinding?.names.has(node) === true;
  for (const track of tracks) {
    const [node, property] = splitTrackName(track);
    const isBone = boneNames.has(node);
    if (isCubic(track)) reasons.push("unsupported-cubic-spline");
    if (!hasSoundKeys(track, duration)) reasons.push("invalid-track-data");
    if ((property === "position" || property === "quaternion") && moves(track)) {
      if (isBone && node !== rootName) movingBones.add(node);
      else if (!isBone && !isRoot(node)) unbound.push(track.name);
    }
    if (isBone || property !== "position" || track.getValueSize() !== 3) continue;
    if (rootBinding?.names.has(node)) {
      const drift = horizontalDrift(track, rootBinding.parent);
      drifts.push(drift);
      if (!(drift <= STILL)) reasons.push("unstripped-known-root-translation");
    } else if (moves(track, (axis) => axis !== 1)) reasons.push("unknown-root-translation");
  }
  if (movingBones.size < 2) reasons.push("insufficient-moving-bones");
  return {
    available: reasons.length === 0,
    reason: reasons[0] ?? null,
    trackCount: tracks.length,
    movingBones: movingBones.size,
    cubicTracks: tracks.filter(isCubic).length,
    rootMatched: tracks.some((track) => isRoot(splitTrackName(track)[0])),
    unboundMovingTracks: unbound.length,
    unboundTrackNames: unbound.slice(0, 3).map((name) => name.slice(0, 100)),
    rootWorldHorizontalDrift: drifts.length ? Math.max(...drifts) : null,
  };
}

export function createReversePetWalk(...walk: WalkAndRig): AnimationClip | null {
  if (!inspectReversePetWalk(...walk).available) return null;
  const clip = walk[0].clone();
  clip.name = PET_REVERSED_WALK;
  for (const track of clip.tracks) {
    const size = track.getValueSize();
    track.times = track.times.map((time) => clip.duration - time).reverse();
    // Reversing all values also reverses the components of each key.
    track.values.reverse();
    for (let at = 0; at < track.values.length; at += size)
      track.values.subarray(at, at + size).reverse();
  }
  return clip;
}
