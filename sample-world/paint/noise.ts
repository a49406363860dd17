function lattice(x: number, y: number, z: number): number {
  let h = Math.imul(x, 0x27d4eb2d) ^ Math.imul(y, 0x165667b1) ^ Math.imul(z, 0x9e3779b1);
  h = Math.imul(h ^ (h >>> 15), 0x85ebca6b);
  h = Math.imul(h ^ (h >>> 13), 0xc2b2ae35);
  return ((h ^ (h >>> 16)) >>> 0) / 4294967296;
}

function smooth(t: number): number {
  return t * t * (3 - 2 * t);
}

/** Soft random values between 0 and 1, one hill or valley for each unit of space. */
export function noise(x: number, y: number, z: number): number {
  const fx = Math.floor(x);
  const fy = Math.floor(y);
  const fz = Math.floor(z);
  const u = smooth(x - fx);
  const v = smooth(y - fy);
  const w = smooth(z - fz);
  const a = lattice(fx, fy, fz);
  const b = lattice(fx, fy + 1, fz);
  const c = lattice(fx, fy, fz + 1);
  const d = lattice(fx, fy + 1, fz + 1);
  const ab = a + (lattice(fx + 1, fy, fz) - a) * u;
  const bb = b + (lattice(fx + 1, fy + 1, fz) - b) * u;
  const cb = c + (lattice(fx + 1, fy, fz + 1) - c) * u;
  const db = d + (lattice(fx + 1, fy + 1, fz + 1) - d) * u;
  const low = ab + (bb - ab) * v;
  const high = cb + (db - cb) * v;
  return low + (high - low) * w;
}

/** Several sizes of noise on top of each other, still between 0 and 1. */
export function cloudy(x: number, y: number, z: number, octaves: number): number {
  let [sum, weight, total] = [0, 1, 0];
  for (let octave = 0; octave < octaves; octave++) {
    const scale = 2 ** octave;
    sum += weight * noise(x * scale + octave * 17.3, y * scale, z * scale - octave * 9.1);
    total += weight;
    weight *= 0.5;
  }
  return sum / total;
}

/** One fixed random value for a pair of whole numbers. */
export function chance(a: number, b: number, purpose = 0): number {
  return lattice(Math.floor(a), Math.floor(b), purpose * 7919 + 11);
}

export function smoothstep(low: number, high: number, value: number): number {
  const t = Math.min(1, Math.max(0, (value - low) / (high - low)));
  return t * t * (3 - 2 * t);
}

export function mix(a: number, b: number, share: number): number {
  return a + (b - a) * share;
}
