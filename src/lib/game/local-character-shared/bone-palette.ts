/** A skeleton's skinning matrices as dual quaternions, which blend without losing volume. */
import {
  type BufferGeometry,
  type DataTexture,
  MathUtils,
  Matrix4,
  Quaternion,
  Skeleton,
  Vector3,
  Vector4,
} from "three";

export type VertexAttribute = BufferGeometry["attributes"][string];

export interface BonePalette {
  skeleton: Skeleton;
  /** Rows of `data`, a power of two. */
  height: number;
  /** A row a bone: rotation, dual part, scale, and seven floats to spare. */
  data: Float32Array;
  /** Over `data`; a palette that is never drawn has none. */
  texture?: DataTexture;
  /** The uniform that all its materials share: 1 while it is valid, else 0. */
  strength: { value: number };
  /** Whether every bone was evenly scaled and free of shear at the last refresh. */
  valid: boolean;
  /** The skeleton was updated since. */
  stale: boolean;
}

const ROW = 16;
const TOLERANCE = 1e-4;

/**
 * The palette follows every update of its skeleton. Whoever reads posed vertices begins with one, and
 * would otherwise find the arms where they were when the character was last drawn.
 */
export function createBonePalette(skeleton: Skeleton): BonePalette {
  const height = MathUtils.ceilPowerOfTwo(Math.max(1, skeleton.bones.length));
  const palette: BonePalette = {
    skeleton,
    height,
    data: new Float32Array(height * ROW),
    strength: { value: 0 },
    valid: false,
    stale: true,
  };
  skeleton.update = () => {
    Skeleton.prototype.update.call(skeleton);
    palette.stale = true;
    // A planner reads feet far more often than arms, and draws nothing.
    if (palette.texture) refreshBonePalette(palette);
  };
  return palette;
}

export function disposeBonePalette({ skeleton, texture }: BonePalette): void {
  skeleton.update = Skeleton.prototype.update;
  texture?.dispose();
}

const matrix = new Matrix4();
const shift = new Vector3();
const turn = new Quaternion();
const scales = new Vector3();
const [x, y, z] = [new Vector3(), new Vector3(), new Vector3()];

function isSimilarity(scale: number): boolean {
  matrix.extractBasis(x, y, z);
  const uneven = Math.max(
    Math.abs(scales.x - scale),
    Math.abs(scales.y - scale),
    Math.abs(scales.z - scale),
  );
  const shear = Math.max(
    Math.abs(x.normalize().dot(y.normalize())),
    Math.abs(x.dot(z.normalize())),
    Math.abs(y.dot(z)),
  );
  return Number.isFinite(scale) && scale > 0 && uneven <= scale * TOLERANCE && shear <= TOLERANCE;
}

export function refreshBonePalette(palette: BonePalette): void {
  if (!palette.stale) return;
  const { skeleton, data, texture } = palette;
  palette.stale = false;
  palette.valid = true;
  for (let at = 0; at < skeleton.bones.length * ROW; at += ROW) {
    matrix.fromArray(skeleton.boneMatrices!, at).decompose(shift, turn, scales);
    const scale = (scales.x + scales.y + scales.z) / 3;
    palette.valid &&= isSimilarity(scale);
    turn.toArray(data, at);
    data[at + 4] = 0.5 * (shift.x * turn.w + shift.y * turn.z - shift.z * turn.y);
    data[at + 5] = 0.5 * (-shift.x * turn.z + shift.y * turn.w + shift.z * turn.x);
    data[at + 6] = 0.5 * (shift.x * turn.y - shift.y * turn.x + shift.z * turn.w);
    data[at + 7] = -0.5 * (shift.x * turn.x + shift.y * turn.y + shift.z * turn.z);
    data[at + 8] = scale;
  }
  palette.strength.value = palette.valid ? 1 : 0;
  if (texture) texture.needsUpdate = true;
}

const [reference, part, real, dual] = [new Vector4(), new Vector4(), new Vector4(), new Vector4()];

/** Carries a bound point rigidly by a vertex's bones. `limb-shader.ts` does the same on the GPU. */
export function blendRigidly(
  { data }: BonePalette,
  indices: VertexAttribute,
  weights: VertexAttribute,
  vertex: number,
  point: Vector3,
): Vector3 {
  let heaviest = 0;
  for (let slot = 1; slot < 4; slot++) {
    if (weights.getComponent(vertex, slot) > weights.getComponent(vertex, heaviest))
      heaviest = slot;
  }
  reference.fromArray(data, indices.getComponent(vertex, heaviest) * ROW);
  real.setScalar(0);
  dual.setScalar(0);
  let scale = 0;
  for (let slot = 0; slot < 4; slot++) {
    const at = indices.getComponent(vertex, slot) * ROW;
    const weight = weights.getComponent(vertex, slot);
    const signed = part.fromArray(data, at).dot(reference) < 0 ? -weight : weight;
    real.addScaledVector(part, signed);
    dual.addScaledVector(part.fromArray(data, at + 4), signed);
    scale += weight * data[at + 8];
  }
  const norm = Math.max(real.length(), 1e-5);
  real.divideScalar(norm);
  dual.divideScalar(norm).addScaledVector(real, -real.dot(dual));
  shift
    .crossVectors(x.copy(real), y.copy(dual))
    .addScaledVector(y, real.w)
    .addScaledVector(x, -dual.w);
  turn.set(real.x, real.y, real.z, real.w);
  return point.multiplyScalar(scale).applyQuaternion(turn).addScaledVector(shift, 2);
}
