/** Whether the soles still carry a body that plays a captured gesture on the spot. */
import { SIDES, type Side } from "../../../lib/game/character/character-rig.ts";
import { clamp } from "../../../lib/numbers.ts";
import { DEFAULT_HEIGHT } from "../standing.ts";
import { MAX_FLAT_SOLE_GAP, SOLE_CONTACT, type SoleGaps } from "./sole-floor-report.ts";

/** How the root lies to the supported pose that the gesture began from; metres and seconds. */
export interface FreeStandingDomain {
  authorizedStandingMotion?: boolean;
  sourceCurrent?: boolean;
  rootInside?: boolean;
  rootFinite?: boolean;
  rootFloorGap?: number;
  rootDeltaY?: number;
  /** For how long the soles have been without full support. */
  unsupportedSeconds?: number;
  correctionUsedY?: number;
}

export interface FreeStandingInputs extends FreeStandingDomain {
  floor?: Partial<Record<Side, SoleGaps>> | null;
  height?: number;
  phase?: string;
  anchor?: object | null;
  walking?: boolean;
  turning?: boolean;
  transitioning?: boolean;
}

interface Correction {
  transient: true;
  remainingSeconds: number;
  /** Metres by which to raise the root before the pose is judged again. */
  correctionY: number;
  requiresCorrection: boolean;
}

interface Carried extends Partial<Correction> {
  status: "ready";
  accepted: true;
  classification: string;
  supportSides: Side[];
  maxHeelGap: number;
  maxSwingGap: number;
  edgeDepth: number;
  raw: (SoleGaps & { side: Side })[];
}

export type FreeStandingSupport = Readonly<
  { wholePoseCertificate: false } & (
    | { status: "not-applicable"; accepted: false }
    | ReturnType<typeof recover>
    | Carried
  )
>;

const TRANSIENT_SECONDS = 0.45;
/** Where a correction puts the lowest sole; metres above the floor. */
const RESTING_GAP = 0.004;

const limitsOf = (height: number) => ({
  edgeDepth: Math.min(0.006, 0.004 * height),
  maxHeelGap: clamp(0.08 * height, 0.08, 0.16),
  maxSwingGap: clamp(0.12 * height, 0.12, 0.24),
  hardDepth: clamp(0.035 * height, 0.025, 0.07),
  rootDepth: clamp(0.03 * height, 0.02, 0.06),
  rootDrift: clamp(0.05 * height, 0.03, 0.1),
  budget: clamp(0.025 * height, 0.015, 0.04),
  step: clamp(0.008 * height, 0.004, 0.014),
});

/** Ends the gesture, never the session. */
const recover = (reason: string) =>
  ({
    status: "recover",
    accepted: false,
    reason: `free-standing-${reason}`,
    recovery: "current-owned-supported-pose",
    blockSession: false,
  }) as const;

const isWithin = (value: number, least: number, most: number) => value >= least && value <= most;

const isMeasured = ({ samples, missing, minGap, maxGap }: SoleGaps) =>
  [samples, missing].every(Number.isInteger) &&
  samples >= 3 &&
  isWithin(missing, 0, samples) &&
  [minGap, maxGap].every(Number.isFinite) &&
  maxGap >= minGap;

function rootFault(inputs: FreeStandingInputs): string | null {
  const { height = DEFAULT_HEIGHT, rootFinite = true, rootFloorGap = 0, rootDeltaY = 0 } = inputs;
  if (inputs.sourceCurrent !== true) return "source-changed";
  const isPlaced = rootFinite === true && [rootFloorGap, rootDeltaY].every(Number.isFinite);
  if (inputs.rootInside !== true || !isPlaced) return "root-domain";
  if (!isWithin(height, 0.3, 3)) return "height-unavailable";
  const { rootDepth, rootDrift } = limitsOf(height);
  return rootFloorGap < -rootDepth || Math.abs(rootDeltaY) > rootDrift ? "root-drift" : null;
}

function judgeSoles(inputs: FreeStandingInputs): Carried | ReturnType<typeof recover> {
  const { floor, height = DEFAULT_HEIGHT, correctionUsedY = 0 } = inputs;
  const { unsupportedSeconds = Infinity } = inputs;
  const { edgeDepth, maxHeelGap, maxSwingGap, hardDepth, budget, step } = limitsOf(height);
  const raw = SIDES.flatMap((side) => {
    if (!floor?.[side] || !isMeasured(floor[side])) return [];
    const { samples, missing, minGap, maxGap } = floor[side];
    return [{ side, samples, missing, minGap, maxGap }];
  });
  if (raw.length < SIDES.length) return recover("original-soles-unavailable");
  const lowest = Math.min(...raw.map(({ minGap }) => minGap));
  if (lowest < -hardDepth) return recover("deep-floor-penetration");
  if (raw.some(({ maxGap }) => maxGap > maxSwingGap)) return recover("lift-outside-bound");

  const touches = ({ missing, minGap, maxGap }: SoleGaps) =>
    !missing && isWithin(minGap, -edgeDepth, SOLE_CONTACT.most) && maxGap <= maxHeelGap;
  const supportSides = raw.filter(touches).map(({ side }) => side);
  const isComplete = raw.every(({ missing }) => !missing);
  const found = { supportSides, maxHeelGap, maxSwingGap, edgeDepth, raw };
  const ready = (classification: string) =>
    ({ status: "ready", accepted: true, classification, ...found }) as const;
  if (isComplete && lowest >= -edgeDepth && supportSides.length) {
    return ready(supportSides.length > 1 ? "bilateral-heel-toe-contact" : "single-sole-contact");
  }

  if (!isWithin(unsupportedSeconds, 0, TRANSIENT_SECONDS)) return recover("support-window-expired");
  if (!isWithin(correctionUsedY, 0, budget)) return recover("correction-budget");
  const correction = (correctionY: number): Correction => ({
    transient: true,
    remainingSeconds: TRANSIENT_SECONDS - unsupportedSeconds,
    correctionY,
    requiresCorrection: Math.abs(correctionY) > 1e-6,
  });
  if (!isComplete && !supportSides.length) return recover("floor-missing");
  if (!isComplete) return { ...ready("transient-swing-floor-missing"), ...correction(0) };
  const [requested, remaining] = [RESTING_GAP - lowest, budget - correctionUsedY];
  if (Math.abs(requested) > remaining || raw.some(({ minGap }) => minGap > MAX_FLAT_SOLE_GAP)) {
    return recover("correction-outside-bound");
  }
  const most = Math.min(step, remaining);
  return { ...ready("transient-near-floor"), ...correction(clamp(requested, -most, most)) };
}

function classify(inputs: FreeStandingInputs) {
  const { authorizedStandingMotion, phase, anchor, walking, turning, transitioning } = inputs;
  const isBusy = anchor || walking || turning || transitioning;
  if (authorizedStandingMotion !== true || phase !== "free" || isBusy) {
    return { status: "not-applicable", accepted: false } as const;
  }
  const fault = rootFault(inputs);
  return fault ? recover(fault) : judgeSoles(inputs);
}

export const classifyFreeStandingSoleSupport = (
  inputs: FreeStandingInputs = {},
): FreeStandingSupport => Object.freeze({ ...classify(inputs), wholePoseCertificate: false });
