/** Whether skin that overlaps the room forbids a pose: only much of trunk and head, deep inside. */
import { clamp } from "../../../lib/numbers.ts";
import { DEFAULT_HEIGHT } from "../standing.ts";

/** A vertex inside something. Distances are metres to get out. */
export interface SkinWitness {
  meshId?: string;
  index?: number;
  /** Upwards. */
  depth?: number;
  horizontal?: readonly { hit?: { distance?: number } | null }[];
}

export interface SkinPolicyOptions<Witness extends SkinWitness = SkinWitness> {
  height?: number;
  totalVertices?: number;
  coreVertices?: number;
  readInfluences?(witness: Witness): readonly { role?: string; weight: number }[] | undefined;
}

const POLICY = "aggregate-body-contact-v2";

interface SkinCounts {
  policy: typeof POLICY;
  count: number;
  coreCount: number;
  deepCoreCount: number;
  deepCoreBudget: number;
  coreVertices: number;
  totalVertices: number;
  maxExit: number;
  deepBodyDepth: number;
  unknownExitCount: number;
}

export type SkinPolicyResult = SkinCounts &
  (
    | { status: "blocked"; reason: string }
    | { status: "soft-contact"; animationMayContinue: true; interpretation: string }
  );

export const CORE_BONES: readonly string[] = ["Hips", "Spine", "Spine1", "Spine2", "Neck", "Head"];
/** A vertex with this much of its weight on the core bones belongs to the main body. */
export const CORE_WEIGHT = 0.5;

const INTERPRETATION =
  "Original skin overlap is diagnostic and a bounded correction input. Individual or local appearance hits do not stop interaction. Not a no-penetration certificate.";

const deepBodyDepthOf = (height: number) => clamp(0.02 * height, 0.025, 0.055);

function exitOf({ depth, horizontal = [] }: SkinWitness): number {
  const exits = [depth ?? NaN, ...horizontal.map(({ hit }) => (hit?.distance ?? NaN) + 0.002)];
  return Math.min(...exits.filter((exit) => exit >= 0));
}

export function createPresenceSkinContactPolicy<Witness extends SkinWitness>({
  height = DEFAULT_HEIGHT,
  totalVertices = 0,
  coreVertices = totalVertices,
  readInfluences,
}: SkinPolicyOptions<Witness> = {}) {
  const deepBodyDepth = deepBodyDepthOf(height);
  const deepCoreBudget = Math.max(4, Math.ceil(0.18 * coreVertices));
  const [seen, core, deep] = [new Set<unknown>(), new Set<unknown>(), new Set<unknown>()];
  let maxExit = 0;
  let unknownExitCount = 0;

  const coreWeight = (witness: Witness) =>
    (readInfluences?.(witness) ?? []).reduce(
      (sum, { role = "", weight }) => (CORE_BONES.includes(role) ? sum + weight : sum),
      0,
    );

  return {
    observe(witness: Witness): void {
      const { meshId, index } = witness;
      const identity = meshId == null || index == null ? {} : `${meshId}:${index}`;
      const exit = exitOf(witness);
      seen.add(identity);
      if (Number.isFinite(exit)) maxExit = Math.max(maxExit, exit);
      else unknownExitCount += 1;
      if (!(coreWeight(witness) >= CORE_WEIGHT)) return;
      core.add(identity);
      if (Number.isFinite(exit) && exit > deepBodyDepth) deep.add(identity);
    },
    result(): SkinPolicyResult {
      const counts: SkinCounts = {
        policy: POLICY,
        count: seen.size,
        coreCount: core.size,
        deepCoreCount: deep.size,
        deepCoreBudget,
        coreVertices,
        totalVertices,
        maxExit,
        deepBodyDepth,
        unknownExitCount,
      };
      if (deep.size >= deepCoreBudget) {
        return { status: "blocked", ...counts, reason: "extensive-deep-main-body-overlap" };
      }
      const verdict = { animationMayContinue: true, interpretation: INTERPRETATION } as const;
      return { status: "soft-contact", ...counts, ...verdict };
    },
  };
}

export interface SkinHits<Witness> {
  status?: string;
  intersectionCount?: number;
  intersections?: readonly Witness[];
}

/** Judges a whole record of overlaps; one that doesn't list them all can't be judged. */
export function assessPresenceSkinCollision<Witness extends SkinWitness>(
  { status, intersectionCount = NaN, intersections = [] }: SkinHits<Witness>,
  options?: SkinPolicyOptions<Witness>,
) {
  const isListed = Number.isFinite(intersectionCount) && intersections.length >= intersectionCount;
  if (status === "invalid" || !intersections.length || !isListed) {
    return {
      status: "blocked",
      policy: POLICY,
      reason: "unresolved-original-skin-overlap",
    } as const;
  }
  const policy = createPresenceSkinContactPolicy(options);
  for (const witness of intersections) policy.observe(witness);
  return policy.result();
}

/** Clothing never counts as support. */
export const supportAppearanceObservation = (
  lower?: { clothing?: { minGap?: number | null } | null } | null,
) => ({
  kind: "support-appearance-only" as const,
  clothingMinGap: lower?.clothing?.minGap ?? null,
  grantsBodySupport: false as const,
});
