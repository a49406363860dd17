import { clamp } from "../../../../lib/numbers.ts";

/** Metres; heights in the world. */
export interface SeatedLegRequest {
  hipY: number;
  floorY: number;
  upper: number;
  lower: number;
  /** The ankle's height above the floor when the sole rests on it. */
  ankle: number;
  /** The wanted sideways offset of the knee. */
  lateral?: number;
}

/** The thigh runs along (lateral, kneeRise, kneeForward), the shin along (0, −shinDrop, shinForward). */
export interface SeatedLegFit {
  mode: "grounded" | "hanging";
  kneeRise: number;
  kneeForward: number;
  lateral: number;
  shinDrop: number;
  shinForward: number;
  footY: number;
}

const remainder = (length: number, ...parts: number[]) =>
  Math.sqrt(Math.max(0, length ** 2 - Math.hypot(...parts) ** 2));

/** One leg of a seated body: the knee rises on a low seat, the shin hangs from a tall one. */
export function solveSeatedLeg(request: SeatedLegRequest): SeatedLegFit | null {
  const { hipY, floorY, upper, lower, ankle, lateral: wanted = 0 } = request;
  const isUsable = [hipY, floorY, upper, lower, ankle, wanted].every(Number.isFinite);
  if (!isUsable || upper <= 0.01 || lower <= 0.01) return null;
  const soleY = floorY + ankle;
  const lateral = clamp(wanted, -0.12 * upper, 0.12 * upper);
  const kneeRise = clamp(soleY + 0.94 * lower - hipY, 0, 0.58 * upper);
  const shinDrop = clamp(hipY + kneeRise - soleY, 0.2 * lower, lower);
  const footY = hipY + kneeRise - shinDrop;
  if (footY < soleY - 0.002) return null;
  return {
    mode: footY > soleY + 0.025 ? "hanging" : "grounded",
    kneeRise,
    kneeForward: remainder(upper, kneeRise, lateral),
    lateral,
    shinDrop,
    shinForward: remainder(lower, shinDrop),
    footY,
  };
}
