import { AnimationMixer, Vector3 } from "three";
import type { Character } from "../../lib/game/character/character.ts";
import { restorePose, snapshotPose } from "../../lib/game/character/character-pose.ts";
import { nodesOf } from "../../lib/game/character/character-rig.ts";
import { positionIn, updateWorld } from "../../lib/game/character/rig-space.ts";

const SAMPLES = 48;
const MIN_SPEEDS = 6;

/** How fast a foot moves back while it is within `slack` of its lowest; m/s. */
function plantedSpeeds(track: readonly Vector3[], interval: number, slack: number): number[] {
  const planted = Math.min(...track.map(({ y }) => y)) + slack;
  return track.slice(1, -1).flatMap((point, at) => {
    const before = track[at];
    const speed = (before.z - point.z) / interval;
    return Math.max(before.y, point.y) < planted && speed > 0.12 && speed < 3 ? [speed] : [];
  });
}

/** The ground speed at which the feet of the walk clip don't slide, in m/s; 0 if it can't be told. */
export function calibrateWalkSpeed({ root, model, bones, locomotion, height }: Character): number {
  const clip = locomotion.Walk?.getClip();
  if (!clip || !bones.LeftFoot || !bones.RightFoot) return 0;
  const feet = [bones.LeftFoot, bones.RightFoot].map((bone) => ({ bone, track: [] as Vector3[] }));
  const interval = clip.duration / SAMPLES;
  const shown = snapshotPose(nodesOf(model));
  const mixer = new AnimationMixer(model);
  mixer.clipAction(clip).play();
  for (let sample = 0; sample < SAMPLES; sample += 1) {
    mixer.setTime(sample * interval);
    updateWorld(root);
    for (const { bone, track } of feet) track.push(positionIn(root, bone, new Vector3()));
  }
  mixer.stopAllAction().uncacheRoot(model);
  restorePose(shown);
  updateWorld(root);
  const speeds = feet.flatMap(({ track }) => plantedSpeeds(track, interval, 0.025 * height));
  if (speeds.length < MIN_SPEEDS) return 0;
  return speeds.sort((a, b) => a - b)[Math.floor(speeds.length / 2)];
}
