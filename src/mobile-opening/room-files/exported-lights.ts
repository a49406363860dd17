import { Vector3 } from "three";

const MAX_STATES = 32;
const MAX_LIGHTS = 128;
/** Below this length a vector names no direction. */
const EPSILON = 1e-8;
/** Nearer lamps weigh as if they were this far away, in metres. */
const MIN_DISTANCE = 0.25;

/** The lights that a room was baked with, in the room model's own coordinates, y up. */
export interface RoomLightRig {
  coordinates: "gltf-y-up";
  states: { state: string; lights: RigLight[] }[];
}

export interface RigLight {
  id?: string;
  /** "sun", or any other word for a lamp with a position. */
  type?: string;
  /** The way the light travels. */
  direction?: number[];
  position?: number[];
  energy?: number;
  enabled?: boolean;
  hide_render?: boolean;
}

export interface ExportedLightDirections {
  /** Unit vectors towards the lights. */
  direction: Vector3;
  fillDirection: Vector3;
  keyName: string;
  fillName: string;
  from: string;
  to: string;
  mix: number;
}

/** One that gives light, in vectors. */
interface BurningLight {
  name: string;
  sun: boolean;
  energy: number;
  /** A lamp's position. A sun has none: here it is the way that its light travels. */
  place: Vector3;
  /** A unit vector; a lamp without one shines all around. */
  emission: Vector3 | undefined;
}

const burning = new WeakMap<RigLight[], BurningLight[]>();

interface Candidate {
  name: string;
  sun: boolean;
  towards: Vector3;
  weight: number;
}

export function isRoomLightRig(value: unknown): value is RoomLightRig {
  const { coordinates, states } = Object(value) as Partial<RoomLightRig>;
  return (
    coordinates === "gltf-y-up" &&
    Array.isArray(states) &&
    states.length <= MAX_STATES &&
    states.every((state) => Array.isArray(state?.lights) && state.lights.length <= MAX_LIGHTS)
  );
}

/**
 * The main and the second light as they reach a point, between two lighting states; null when
 * neither state has a light there.
 */
export function sampleExportedLightDirections(
  data: RoomLightRig,
  from: string,
  to: string,
  mix: number,
  point: Vector3,
): ExportedLightDirections | null {
  if (data.coordinates !== "gltf-y-up" || !Array.isArray(data.states)) return null;
  if (!point.toArray().every(Number.isFinite)) return null;
  const first = selectLights(data, from, point);
  const second = to === from ? first : selectLights(data, to, point);
  const left = first ?? second;
  const right = second ?? first;
  if (!left || !right) return null;
  const weight = Math.min(1, Math.max(0, Number(mix) || 0));
  const named = weight < 0.5 ? left : right;
  return {
    direction: blend(left.key, right.key, weight),
    fillDirection: blend(left.fill, right.fill, weight),
    keyName: named.key.name,
    fillName: named.fill.name,
    from,
    to,
    mix: weight,
  };
}

/** Opposite directions cancel out half-way; the first one then stands. */
function blend(left: Candidate, right: Candidate, weight: number): Vector3 {
  const sum = left.towards.clone().lerp(right.towards, weight);
  return sum.length() <= EPSILON ? left.towards : sum.normalize();
}

function selectLights(
  data: RoomLightRig,
  name: string,
  point: Vector3,
): { key: Candidate; fill: Candidate } | null {
  const state = data.states.find((candidate) => candidate?.state === name);
  const lights = (state ? burningLights(state.lights) : [])
    .map((light) => lightAt(light, point))
    .filter((light) => light !== null);
  const heaviest = (sun: boolean, besides?: Candidate) => {
    let best: Candidate | null = null;
    for (const light of lights) {
      const counts = light.sun === sun && light !== besides;
      if (counts && !(best && best.weight >= light.weight)) best = light;
    }
    return best;
  };
  const key = heaviest(true) ?? heaviest(false);
  return key && { key, fill: heaviest(false, key) ?? heaviest(true, key) ?? key };
}

/** Each character asks in each frame, so a state's lights are read and checked once. */
function burningLights(lights: RigLight[]): BurningLight[] {
  const known = burning.get(lights);
  if (known) return known;
  const read = lights.map(readLight).filter((light) => light !== null);
  burning.set(lights, read);
  return read;
}

function readLight(light: RigLight | null): BurningLight | null {
  const { type = "", energy, enabled, hide_render } = light ?? {};
  if (enabled === false || hide_render === true) return null;
  if (!Number.isFinite(energy) || energy! <= 0) return null;
  const emission = vector(light!.direction);
  const sun = type === "sun";
  const place = sun ? emission : vector(light!.position);
  if (!place || (sun && place.length() <= EPSILON)) return null;
  return { name: light!.id || type, sun, energy: energy!, place, emission: emission?.normalize() };
}

function lightAt({ name, sun, energy, place, emission }: BurningLight, point: Vector3) {
  if (sun) return { name, sun, towards: place.clone().negate(), weight: energy };
  const towards = place.clone().sub(point);
  const distance = towards.length();
  if (distance <= EPSILON) return null;
  towards.divideScalar(distance);
  const facing = emission ? Math.max(0, -emission.dot(towards)) : 1;
  const weight = (energy * facing) / (Math.PI * Math.max(distance, MIN_DISTANCE) ** 2);
  return weight > 0 ? { name, sun, towards, weight } : null;
}

function vector(value: unknown): Vector3 | null {
  const usable =
    Array.isArray(value) && value.length >= 3 && value.slice(0, 3).every(Number.isFinite);
  return usable ? new Vector3(value[0], value[1], value[2]) : null;
}
