/** Where the ground must carry a pet. Metres from its origin. */
import {
  type PawPlace,
  type PetEnvelopeFoot,
  type PetFootprintProfile,
  validPetFootprint,
} from "../model/footprint.ts";
import { validPetTurnEnvelope } from "../model/turn-envelope.ts";

export type PawPose = "stand" | "rest" | "sleep";

/** One place, or a measured paw's centre and then its rim. Only a paw has a radius. */
export interface PawGroup {
  samples: readonly PawPlace[];
  radius?: number;
}

const group = (forwards: number[], sides: number[]) =>
  forwards.flatMap((forward) => sides.map((side) => ({ forward, side })));

/** For size 1. */
const PLAIN: Record<PawPose, PawPlace[]> = {
  stand: group([-0.32, 0, 0.34], [-0.14, 0.14]),
  rest: group([-0.43, -0.2, 0.12, 0.43], [-0.18, 0, 0.18]),
  sleep: group([-0.43, -0.2, 0.12, 0.43], [-0.23, 0, 0.23]),
};

export const plainLayout = (pose: PawPose, size: number): PawGroup[] =>
  PLAIN[pose].map(({ forward, side }) => ({
    samples: [{ forward: forward * size, side: side * size }],
  }));

export const ringAround = ({ forward, side }: PawPlace, radius: number): PawPlace[] => [
  { forward: forward + radius, side },
  { forward: forward - radius, side },
  { forward, side: side + radius },
  { forward, side: side - radius },
];

function extremesOf({ points, supportRadius: radius }: PetEnvelopeFoot): PawGroup[] {
  const least = (value: (place: PawPlace) => number) =>
    points.reduce((best, place) => (value(place) < value(best) ? place : best));
  return [
    least(({ side }) => side),
    least(({ side }) => -side),
    least(({ forward }) => forward),
    least(({ forward }) => -forward),
  ].map((place) => ({ samples: [place], radius }));
}

export interface MeasuredPaws {
  /** Front left, front right, rear left, rear right. */
  feet: readonly PawPlace[];
  standing: PawGroup[];
  /** Absent without a valid turn envelope. */
  turning?: PawGroup[];
}

function measure(profile: PetFootprintProfile, size: number): MeasuredPaws | undefined {
  if (!validPetFootprint(profile, size)) return undefined;
  const standing = profile.feet.map((foot) => ({
    samples: [foot, ...ringAround(foot, foot.supportRadius)],
    radius: foot.supportRadius,
  }));
  const swept = validPetTurnEnvelope(profile, size) ? profile.turnEnvelope?.feet : undefined;
  return {
    feet: profile.feet,
    standing,
    turning: swept && [...standing, ...swept.flatMap(extremesOf)],
  };
}

/** Profiles are frozen, and checking one costs more than the probes that it describes. */
const measured = new WeakMap<PetFootprintProfile, { size: number; paws?: MeasuredPaws }>();

/** Nothing unless the profile is valid for this size. */
export function measuredPaws(profile: PetFootprintProfile | null | undefined, size: number) {
  if (!profile) return undefined;
  if (measured.get(profile)?.size !== size)
    measured.set(profile, { size, paws: measure(profile, size) });
  return measured.get(profile)?.paws;
}
