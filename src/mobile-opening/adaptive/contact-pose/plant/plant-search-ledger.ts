/** The books of one search for a place from which a plant can be touched. */
import type { Box3, Vector3 } from "three";
import type { Triple } from "../../../../lib/numbers.ts";
import type { PlantProof } from "../components.ts";

const MAX_CANDIDATES = 64;
const MAX_NEAR_MISSES = 4;
/** Metres. */
const REFINEMENT_STEPS = [0.025, 0.05];

const finite = (value?: number) => (Number.isFinite(value) ? value! : null);

/** Metres over the floor. */
export const gapTo = (box: Box3, point: Vector3) =>
  box.distanceToPoint(point.clone().setY(box.min.y));

/** Not among the leaves, and not beyond an arm. */
export const isStandingGap = (gap: number, height: number) => gap >= 0.18 && gap <= 0.55 * height;

function witnessOf(layer: string, reason: string, point: Vector3 | null, proof: PlantProof) {
  return {
    layer,
    reason,
    point: point?.toArray() ?? null,
    nativeStatus: proof.status,
    nativeReason: proof.reason,
    target: proof.target ?? null,
    skinPoint: proof.skinPoint ?? null,
    shoulder: proof.shoulder ?? null,
    handError: finite(proof.handError),
    footError: finite(proof.footError),
    wristAngle: finite(proof.wristAngle),
    feature: {
      source: proof.skinFeatureSource,
      vertex: proof.skinVertex,
      vertices: proof.skinFeatureVertices,
      passes: proof.skinFeaturePasses,
    },
    soleStatus: proof.soleFloor?.status,
    skinStatus: proof.skinSafety?.status,
    crossings: proof.skinSafety?.crossings?.slice(0, 4) ?? [],
    interiors: proof.skinSafety?.interiors?.slice(0, 2) ?? [],
  };
}

export class PlantSearchLedger {
  readonly failures = new Map<string, number>();
  readonly witnesses = new Map<string, ReturnType<typeof witnessOf>>();
  readonly refinements = new Map<
    Vector3,
    { source: string; originalStation: Triple; distance: number }
  >();
  readonly #nearMisses = new Map<Vector3, { point: Vector3; target: Vector3; error: number }>();
  readonly #candidates: readonly Vector3[];
  readonly #box: Box3;
  readonly #height: number;

  constructor(candidates: readonly Vector3[], box: Box3, height: number) {
    this.#candidates = candidates.slice(0, MAX_CANDIDATES);
    this.#box = box;
    this.#height = height;
  }

  /** A layer's witness is its failure whose hand came nearest. */
  recordFailure(
    layer: string,
    reason: string,
    point: Vector3 | null,
    proof: PlantProof = {},
    extra: object = {},
  ) {
    this.failures.set(layer, (this.failures.get(layer) ?? 0) + 1);
    const known = this.witnesses.get(layer);
    if (known && (finite(proof.handError) ?? Infinity) >= (known.handError ?? Infinity)) return;
    this.witnesses.set(layer, { ...witnessOf(layer, reason, point, proof), ...extra });
  }

  /** Of a proof that was good in everything but the hand. */
  rememberNearMiss(point: Vector3, target: Vector3, proof: PlantProof): void {
    const { handError: error = Infinity, wristAngle = Infinity, footError = Infinity } = proof;
    const stands = proof.soleFloor?.status === "contact" && footError <= 0.02;
    const isClear = proof.bodyClear && proof.armClear && wristAngle <= 1;
    const isNearer = error < (this.#nearMisses.get(point)?.error ?? Infinity);
    if (!stands || !isClear || !isNearer || error <= 0.006) return;
    this.#nearMisses.set(point, { point, target: target.clone(), error });
  }

  /** The candidates, then small steps towards the leaves that they missed most narrowly. */
  *approaches(): Generator<Vector3> {
    yield* this.#candidates;
    const misses = [...this.#nearMisses.values()].sort((a, b) => a.error - b.error);
    for (const { point, target } of misses.slice(0, MAX_NEAR_MISSES)) {
      const direction = target.clone().sub(point).setY(0);
      if (direction.lengthSq() < 1e-12) continue;
      direction.normalize();
      for (const distance of REFINEMENT_STEPS) {
        const refined = point.clone().addScaledVector(direction, distance);
        const tried = [...this.#candidates, ...this.refinements.keys()];
        if (!isStandingGap(gapTo(this.#box, refined), this.#height)) continue;
        if (tried.some((other) => other.distanceToSquared(refined) < 1e-12)) continue;
        const source = "current-native-hand-near-miss";
        this.refinements.set(refined, { source, originalStation: point.toArray(), distance });
        yield refined;
      }
    }
  }
}
