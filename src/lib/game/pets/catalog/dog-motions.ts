import { motionGroup, type PetMotion } from "./motion-records.ts";

/** All five are clips of the model, so a basic dog reads no pack. */
export const dogBasicMotions: readonly PetMotion[] = [
  ...motionGroup("life", [
    ["idle", "自然站立", 4.16667, "loop", "idle"],
    ["bark", "吠叫", 4.58333, "once", "bark"],
  ]),
  ...motionGroup("move", [
    ["walk", "慢走", 1, "loop", "walk"],
    ["trot", "小跑", 0.66667, "loop", "trot"],
    ["run", "奔跑", 0.5, "loop", "run"],
  ]),
];

const HEADINGS_PER_SECOND = 24;
const SMALL_TURN = [
  0, 0.0815, 0.1652, 0.2508, 0.3381, 0.4268, 0.5166, 0.6072, 0.6981, 0.7891, 0.8796, 0.9694, 1.0582,
  1.1455, 1.2311, 1.3148, 1.3963,
];
// biome-ignore-start lint/suspicious/noApproximativeNumericConstant: samples of a curve
const HALF_TURN = [
  0, 0.0869, 0.1813, 0.2838, 0.3948, 0.5146, 0.6435, 0.7812, 0.9273, 1.0808, 1.2405, 1.4045, 1.5708,
  1.7371, 1.9011, 2.0608, 2.2143, 2.3604, 2.4981, 2.6269, 2.7468, 2.8578, 2.9603, 3.0547, 3.1416,
];
// biome-ignore-end lint/suspicious/noApproximativeNumericConstant: samples of a curve

function calibrated(id: string, values: number[], { speed = 0, offset = 0, turn = 0 }): PetMotion {
  const times = values.map((_, index) => index / HEADINGS_PER_SECOND);
  const travel = { speed, offset, turn, heading: { times, values } };
  const duration = (values.length - 1) / HEADINGS_PER_SECOND;
  return { id, name: id, group: "move", duration, loop: turn === 0, baseAlias: null, travel };
}

const negated = (values: number[]) => values.map((value) => 0 - value);

/** What the shiba can do beyond the basic five. */
export const priorityMotions: readonly PetMotion[] = [
  calibrated(
    "Walk_B_IP",
    HALF_TURN.map(() => 0),
    { speed: 0.41502, offset: Math.PI },
  ),
  calibrated("Turn_L_IP", SMALL_TURN, { turn: 1.39626 }),
  calibrated("Turn_R_IP", negated(SMALL_TURN), { turn: -1.39626 }),
  calibrated("Turn_L180_IP", HALF_TURN, { turn: Math.PI }),
  calibrated("Turn_R180_IP", negated(HALF_TURN), { turn: -Math.PI }),
];

export const priorityPack = "./assets/pets/shiba-priority/priority.glb";
