/** Pictograms of the dances: each dancer is caught in the pose that tells the dance best. */
import { Quaternion, Vector3 } from "three";
import { CAPTURE_CHAINS, type CapturedMotion } from "../../src/lib/game/motion/captured-motion.ts";
import { pictogram } from "../figures/pictogram.ts";
import { restPlaces } from "./dancer.ts";

/** When that pose comes, as a fraction of the motion. */
const MOMENTS: Record<string, number> = {
  "studio-pjsk": 0.531,
  "studio-gokuraku": 0.094,
  "studio-kungfu": 0.219,
  "studio-shuffle": 0.281,
  "studio-beat-it": 0.781,
  "studio-magic-melody": 0.094,
  "chicken-banana": 0.844,
  toothless: 0.156,
  mamushi: 0.594,
  sugar: 0.594,
  "khong-sao-ca": 0.719,
  "im-legit": 0.531,
  penguins: 0.344,
  jellyfish: 0.031,
  "gang-gang": 0.781,
  freestyle: 0.781,
  "sugar-v2": 0.031,
  gangnam: 0.969,
};

const PARENTS = new Map(
  CAPTURE_CHAINS.flatMap((chain) =>
    chain.map((bone, at) => {
      const root = bone.endsWith("Shoulder") ? "Spine2" : bone.endsWith("UpLeg") ? "Hips" : "";
      return [bone, chain[at - 1] ?? root];
    }),
  ),
);

/** Where bones are, in metres from the hips, in one row of samples. */
function posed(names: readonly string[], row: readonly number[]) {
  return function place(bone: string): Vector3 {
    const parent = PARENTS.get(bone);
    if (!parent) return new Vector3();
    const turn = new Quaternion().fromArray(row, 3 + 4 * names.indexOf(parent));
    const reach = restPlaces.get(bone)!.clone().sub(restPlaces.get(parent)!);
    return reach.applyQuaternion(turn).add(place(parent));
  };
}

const LINES = [
  ["LeftHand", "LeftForeArm", "LeftArm", "Spine2", "RightArm", "RightForeArm", "RightHand"],
  ["Spine2", "Hips"],
  ["LeftFoot", "LeftLeg", "Hips", "RightLeg", "RightFoot"],
];

/** The dancer, seen from the front. */
export function danceGlyph({ id, names, samples }: CapturedMotion): string {
  const place = posed(names, samples[Math.floor(MOMENTS[id] * samples.length)]);
  const head = { through: [place("Head").add(new Vector3(0, 0.1, 0))], width: 4.6 };
  const lines = LINES.map((bones) => ({ through: bones.map(place), width: 2 }));
  return pictogram([head, ...lines], 13);
}
