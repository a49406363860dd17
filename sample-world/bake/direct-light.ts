/*
 * Works out the light that reaches one side of a surface straight from windows, lamps and the sun.
 * Windows and lamps are sampled at scattered points and added to `out`, three colour numbers for
 * each of three states, while the sun is answered as a cosine and a visible share for the caller
 * to combine. Apart from the cosine, each query puts one common ray on the surface, turns it from
 * place to place and asks the tracer what gets through. That ray is overwritten constantly, so
 * queries of one instance can't be interleaved.
 */
import { normalize, type Vec3 } from "../mesh/patch.ts";
import type { DayLight, Lamp, Portal, Room } from "../rooms/room.ts";
import { fraction, STEP_A, STEP_B, share } from "./sampling.ts";
import type { Surface } from "./surface.ts";
import { createRay, type Tracer } from "./tracer.ts";

/** Rays start this far off their surface, in metres, so as not to meet it. */
export const LIFT = 0.0015;
/** Half the angle under which the sun is seen, a little hazy. */
const SUN_SPREAD = 0.013;
/** Square metres added to a lamp's squared distance, so that what stands beside it isn't glaring. */
const LAMP_SOFTNESS = 0.035;
/** Rays to the sun: to places on its disc, or to its rim alone. */
const SUN_SAMPLES = {
  rough: { rays: 4, rim: false },
  rim: { rays: 7, rim: true },
  fine: { rays: 24, rim: false },
};
/** States with sunshine: day and evening. */
export const SUNNY_STATES = 2;

export interface DirectLight {
  /** Adds the light of the windows that falls on one side of a surface. */
  addSky(surface: Surface, side: 1 | -1, key: number, weight: number, out: Float32Array): void;
  /**
   * Like `addSky`, this adds to what `out` already holds, so the caller clears it; `weight` scales
   * the whole contribution.
   */
  addLamps(surface: Surface, side: 1 | -1, key: number, weight: number, out: Float32Array): void;
  /** How squarely the sun would meet a surface: 0 from behind to 1. */
  sunCosine(surface: Surface, side: 1 | -1, state: number): number;
  /**
   * Share of the sun that is seen from a surface. The rays are the same everywhere, so that soft
   * edges show no grain.
   */
  sunShare(surface: Surface, side: 1 | -1, state: number, sample: keyof typeof SUN_SAMPLES): number;
}

/**
 * Quality 1 gives 14 rays a window and 6 a lamp; the floors of 4 and 2 hold at low quality. Sun
 * directions don't depend on the surface, so they are worked out once here.
 */
export function createDirectLight(room: Room, tracer: Tracer, quality: number): DirectLight {
  const ray = createRay();
  const portalRays = Math.max(4, Math.round(14 * quality));
  const lampRays = Math.max(2, Math.round(6 * quality));
  const suns = room.lights.slice(0, SUNNY_STATES).map(({ sun }) => ({
    rough: sunDirections(sun, "rough"),
    rim: sunDirections(sun, "rim"),
    fine: sunDirections(sun, "fine"),
  }));

  // Sets only the origin. It has to run before `aim`, which measures from there, and one call
  // serves any number of aims.
  function start(surface: Surface, side: 1 | -1) {
    ray.ox = surface.x + surface.nx * side * LIFT;
    ray.oy = surface.y + surface.ny * side * LIFT;
    ray.oz = surface.z + surface.nz * side * LIFT;
  }

  /** Points the ray at a place; answers the distance, or 0 when the surface looks away. */
  function aim(surface: Surface, side: 1 | -1, x: number, y: number, z: number): number {
    const dx = x - ray.ox;
    const dy = y - ray.oy;
    const dz = z - ray.oz;
    const distance = Math.sqrt(dx * dx + dy * dy + dz * dz);
    // Keeps the division below from blowing up when the place lies on the ray's origin.
    if (distance < 1e-4) return 0;
    ray.dx = dx / distance;
    ray.dy = dy / distance;
    ray.dz = dz / distance;
    // The direction has unit length by now, so `facing` is a true cosine as long as the normal has
    // unit length too.
    return facing(surface, side) > 0 ? distance : 0;
  }

  function facing(surface: Surface, side: 1 | -1): number {
    return (surface.nx * ray.dx + surface.ny * ray.dy + surface.nz * ray.dz) * side;
  }

  function addPortal(
    portal: Portal,
    surface: Surface,
    side: 1 | -1,
    key: number,
    weight: number,
    out: Float32Array,
  ) {
    const { center, across, up, normal } = portal;
    // `across` and `up` reach from the centre to the edges, hence the 4: lengths of 0.5 and 1 make
    // a window of 2 m². This holds for sides at right angles.
    const area = 4 * Math.hypot(...across) * Math.hypot(...up);
    const [startA, startB] = [share(key, 1), share(key, 2)];
    for (let i = 0; i < portalRays; i++) {
      const a = fraction(startA + i * STEP_A) * 2 - 1;
      const b = fraction(startB + i * STEP_B) * 2 - 1;
      const distance = aim(
        surface,
        side,
        center[0] + across[0] * a + up[0] * b,
        center[1] + across[1] * a + up[1] * b,
        center[2] + across[2] * a + up[2] * b,
      );
      if (distance === 0) continue;
      // The normal points into the room, so a ray that leaves through the window runs against it
      // and gets a positive slant.
      const slant = -(ray.dx * normal[0] + ray.dy * normal[1] + ray.dz * normal[2]);
      if (slant <= 0) continue;
      // Share of the surface's view that the window fills, as if all of it were at this point: 2
      // m² squarely ahead at 2 m give 2 / (π × 4) ≈ 0.16. Very close points would grow without
      // bound, so each is capped at 2 below.
      const form = (facing(surface, side) * slant * area) / (Math.PI * distance * distance);
      const arriving = (Math.min(form, 2) / portalRays) * tracer.passing(ray, distance) * weight;
      if (arriving === 0) continue;
      // Blend from ground to sky by the ray's steepness: a level ray gets 0.45, one with dy of
      // 0.25 or more gets 1, and below about −0.2 it is all ground.
      const height = Math.min(1, Math.max(0, ray.dy * 2.2 + 0.45));
      for (let state = 0; state < 3; state++)
        addOutside(room.lights[state]!, height, arriving, out, state);
    }
  }

  function addLamp(
    lamp: Lamp,
    surface: Surface,
    side: 1 | -1,
    key: number,
    weight: number,
    out: Float32Array,
  ) {
    const { position, radius, color, power } = lamp;
    let total = 0;
    for (let i = 0; i < lampRays; i++) {
      // An even spread of heights, with the ring's radius taken from the height, covers a sphere's
      // surface evenly.
      const height = fraction(share(key, 3) + i * STEP_A) * 2 - 1;
      const angle = fraction(share(key, 4) + i * STEP_B) * Math.PI * 2;
      const ring = Math.sqrt(1 - height * height) * radius;
      const distance = aim(
        surface,
        side,
        position[0] + Math.cos(angle) * ring,
        position[1] + height * radius,
        position[2] + Math.sin(angle) * ring,
      );
      if (distance === 0) continue;
      // The softness hardly matters far away, 1 / 4.035 instead of 1 / 4 at 2 m, but at 0.1 m it
      // turns 100 into about 22.
      const arriving = facing(surface, side) / (distance * distance + LAMP_SOFTNESS);
      // Too faint to be worth tracing. The ray still counts in the average below, as nothing.
      if (arriving < 0.0004) continue;
      total += arriving * tracer.passing(ray, distance);
    }
    const arriving = (total / lampRays) * weight;
    if (arriving === 0) return;
    // Visibility is the same in all states, so one set of rays serves them all and only the lamp's
    // power differs.
    for (let state = 0; state < 3; state++) {
      const strength = arriving * power[state]!;
      for (let c = 0; c < 3; c++) out[state * 3 + c]! += strength * color[c]!;
    }
  }

  return {
    addSky(surface, side, key, weight, out) {
      start(surface, side);
      for (const portal of room.portals) addPortal(portal, surface, side, key, weight, out);
    },
    addLamps(surface, side, key, weight, out) {
      start(surface, side);
      room.lamps.forEach((lamp, index) => {
        // Shifts the key by lamp, so that lamps don't all draw from the same one.
        addLamp(lamp, surface, side, key + index * 7919, weight, out);
      });
    },
    sunCosine(surface, side, state) {
      const [x, y, z] = room.lights[state]!.sun;
      const along = surface.nx * x + surface.ny * y + surface.nz * z;
      // The sun's vector points the way its light travels, hence the minus; it may have any
      // length, as it is divided out.
      return Math.max(0, (-along * side) / Math.hypot(x, y, z));
    },
    // Takes only states below SUNNY_STATES, since no directions are prepared for others.
    sunShare(surface, side, state, sample) {
      const directions = suns[state]![sample];
      start(surface, side);
      let total = 0;
      for (let at = 0; at < directions.length; at += 3) {
        ray.dx = directions[at]!;
        ray.dy = directions[at + 1]!;
        ray.dz = directions[at + 2]!;
        const distance = exitDistance(room.portals, ray);
        // Follows the ray 2 cm past the window's plane, so that what sits just behind it can still
        // block the sun.
        if (distance > 0) total += tracer.passing(ray, distance + 0.02);
      }
      // There are three numbers a ray, so this is the mean over all rays, blocked ones included.
      return (total * 3) / directions.length;
    },
  };
}

/** Three numbers a ray. */
function sunDirections([x, y, z]: Vec3, sample: keyof typeof SUN_SAMPLES): Float64Array {
  const { rays, rim } = SUN_SAMPLES[sample];
  // Negative, so that dividing by it both scales to unit length and turns the direction towards
  // the sun.
  const size = -Math.hypot(x, y, z);
  const directions = new Float64Array(rays * 3);
  for (let i = 0; i < rays; i++) {
    const angle = i * STEP_A * Math.PI * 2;
    // The root spreads rays evenly over the disc instead of crowding its middle: of 4 rays, the
    // first lies at 0.35 of the radius and the last at 0.94.
    const off = SUN_SPREAD * (rim ? 1 : Math.sqrt((i + 0.5) / rays));
    const place: Vec3 = [
      x / size + Math.cos(angle) * off,
      y / size + Math.sin(angle) * off,
      z / size - Math.cos(angle) * off,
    ];
    directions.set(normalize(place), i * 3);
  }
  return directions;
}

function addOutside(
  light: DayLight,
  height: number,
  arriving: number,
  out: Float32Array,
  state: number,
) {
  for (let c = 0; c < 3; c++) {
    const tone = light.ground[c]! + (light.sky[c]! - light.ground[c]!) * height;
    out[state * 3 + c]! += arriving * tone;
  }
}

/** Distance at which a ray leaves the room through a window; 0 when it meets a wall instead. */
function exitDistance(portals: readonly Portal[], ray: ReturnType<typeof createRay>): number {
  for (const { center, across, up, normal } of portals) {
    const slant = ray.dx * normal[0] + ray.dy * normal[1] + ray.dz * normal[2];
    // Skips windows that the ray runs along or enters through, which also keeps the slant out of
    // reach of zero as a divisor.
    if (slant > -1e-6) continue;
    const [x, y, z] = [center[0] - ray.ox, center[1] - ray.oy, center[2] - ray.oz];
    const distance = (x * normal[0] + y * normal[1] + z * normal[2]) / slant;
    if (distance <= 0) continue;
    const [hx, hy, hz] = [ray.dx * distance - x, ray.dy * distance - y, ray.dz * distance - z];
    // Place on the window in units of its half side: 0.3 m from the centre, with `across` 0.6 m
    // long, gives 0.18 / 0.36 = 0.5. Beyond ±1 the ray misses the opening.
    const a = (hx * across[0] + hy * across[1] + hz * across[2]) / lengthSquared(across);
    const b = (hx * up[0] + hy * up[1] + hz * up[2]) / lengthSquared(up);
    if (Math.abs(a) <= 1 && Math.abs(b) <= 1) return distance;
  }
  return 0;
}

function lengthSquared([x, y, z]: readonly [number, number, number]): number {
  return x * x + y * y + z * z;
}
