/**
 * Where a pet's four paws stand. Metres from the model's origin: `side` to its left, `forward` to
 * its head. All limits grow with `size`, the pet's height over a husky's.
 */
import { type Object3D, Quaternion, Vector3 } from "three";
import { clamp } from "../../../numbers.ts";
import { bonesOf, refreshWorld } from "./root-tracks.ts";

/** The order of the feet in every profile. */
const ROLES = ["front-left", "front-right", "rear-left", "rear-right"] as const;
export type PawRole = (typeof ROLES)[number];

const SCHEMA = "tolvane-native-neutral-feet/v1";

export interface PawPlace {
  readonly side: number;
  readonly forward: number;
}

export interface PetFootprintFoot extends PawPlace {
  readonly bone: string;
  readonly supportRadius: number;
}

export interface PetEnvelopeFoot {
  readonly bone: string;
  readonly supportRadius: number;
  readonly minSide: number;
  readonly maxSide: number;
  readonly minForward: number;
  readonly maxForward: number;
  readonly points: readonly PawPlace[];
}

/** The ground that the paws sweep in a walk on the spot. */
export interface PetTurnEnvelope {
  readonly schema: string;
  readonly samples: number;
  readonly rootDrift: number;
  /** How far the walk carried the root before it was pinned. */
  readonly sourceRootDrift: number;
  readonly feet: readonly PetEnvelopeFoot[];
}

export interface PetFootprintProfile {
  readonly schema: string;
  readonly size: number;
  readonly feet: readonly PetFootprintFoot[];
  readonly turnEnvelope?: PetTurnEnvelope;
}

export interface PetFootprintReading {
  profile: PetFootprintProfile | null;
  reason: string | null;
  sourceBones: string[];
}

export function role(name: string): PawRole | null {
  const lower = name.toLowerCase();
  const match =
    /^bip_(?<side>[lr])_(?<end>front|rear)_foot0$/.exec(lower) ??
    /^foot_(?<end>[fb])(?<side>[lr])(?:_\d+)?$/.exec(lower);
  if (!match?.groups) return null;
  const { end, side } = match.groups;
  return `${end.startsWith("f") ? "front" : "rear"}-${side === "l" ? "left" : "right"}`;
}

export const isWithinReach = (side: number, forward: number, size: number) =>
  Math.abs(side) <= 0.3 * size && Math.abs(forward) <= 0.7 * size;

const narrowerGap = (feet: readonly PawPlace[]) =>
  Math.min(feet[0].side - feet[1].side, feet[2].side - feet[3].side);

export function validPetFootprint(
  profile: PetFootprintProfile | null | undefined,
  size: number,
): profile is PetFootprintProfile {
  if (profile?.schema !== SCHEMA || profile.feet?.length !== 4) return false;
  const { feet } = profile;
  const front = Math.min(feet[0].forward, feet[1].forward);
  const rear = Math.max(feet[2].forward, feet[3].forward);
  return (
    Math.abs(profile.size - size) <= 1e-6 &&
    feet.every(
      ({ side, forward, supportRadius }) =>
        isWithinReach(side, forward, size) &&
        supportRadius >= 0.006 * size - 1e-8 &&
        supportRadius <= 0.012 * size + 1e-8,
    ) &&
    narrowerGap(feet) > 0.03 * size &&
    front > 0 &&
    rear < 0 &&
    front - rear > 0.18 * size
  );
}

/** Reads where nodes stand from the model's origin, along its axes but in world metres. */
export function modelFrame(root: Object3D): (node: Object3D) => Vector3 {
  refreshWorld(root);
  const origin = root.getWorldPosition(new Vector3());
  const turnBack = root.getWorldQuaternion(new Quaternion()).invert();
  return (node) => node.getWorldPosition(new Vector3()).sub(origin).applyQuaternion(turnBack);
}

/** The lowest claw of a paw, or the paw itself. */
function pawEnd(paw: Object3D, placeOf: (node: Object3D) => Vector3) {
  const claws = bonesOf(paw).filter(({ name }) => /^claw/i.test(name));
  return (claws.length ? claws : [paw])
    .map((node) => ({ bone: node.name, place: placeOf(node) }))
    .sort((a, b) => a.place.y - b.place.y || a.bone.localeCompare(b.bone))[0];
}

/** Measures a model that is in its standing pose. */
export function inspectNativePetFootprint(root: Object3D, size: number): PetFootprintReading {
  const bones = bonesOf(root);
  const paws = ROLES.map((each) => bones.filter(({ name }) => role(name) === each));
  const sourceBones = paws.flat().map(({ name }) => name);
  const refuse = (fault: string) => ({
    profile: null,
    reason: `native-footprint-${fault}`,
    sourceBones,
  });
  if (!(size >= 0.35 && size <= 1.5)) return refuse("invalid-size");
  if (paws.some(({ length }) => length !== 1)) return refuse("missing-or-ambiguous-bones");

  const placeOf = modelFrame(root);
  const ends = paws.map(([paw]) => pawEnd(paw, placeOf));
  const heights = ends.map(({ place }) => place.y);
  const [low, high] = [Math.min(...heights), Math.max(...heights)];
  const isNeutral = low >= -0.05 * size && high <= 0.22 * size && high - low <= 0.08 * size;
  if (!isNeutral) return refuse("not-neutral");

  const places = ends.map(({ bone, place }) => ({ bone, side: place.x, forward: place.z }));
  const supportRadius = clamp(0.08 * narrowerGap(places), 0.006 * size, 0.012 * size);
  const feet = Object.freeze(places.map((place) => Object.freeze({ ...place, supportRadius })));
  const profile = Object.freeze({ schema: SCHEMA, size, feet });
  if (!validPetFootprint(profile, size)) return refuse("invalid-anatomy");
  return { profile, reason: null, sourceBones };
}
