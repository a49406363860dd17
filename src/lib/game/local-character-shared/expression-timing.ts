import { MathUtils } from "three";
import { clamp, finiteOr } from "../../numbers.ts";
import {
  EXPRESSION_CHANNELS,
  type ExpressionChannel,
  findExpression,
} from "./expression-catalog.ts";

const { euclideanModulo, smoothstep } = MathUtils;

/** A face at one moment. The blinks are there only when the expression itself closes an eye. */
export interface ExpressionFrame extends Record<ExpressionChannel, number> {
  weight: number;
  selected: string;
  intensity: number;
  blink?: number;
  blinkLeft?: number;
  blinkRight?: number;
}

export interface ExpressionOptions {
  loop?: boolean;
  intensity?: number;
}

export type FaceSide = "left" | "right";

const BY_ACTION = new Map([
  ["wave", "greeting"],
  ["dance", "happy"],
  ["look-around", "curious"],
  ["stretch", "relaxed"],
]);

function automaticWeight(selected: string, phase: number): number {
  const swell = Math.sin(Math.PI * phase) ** 2;
  if (selected === "greeting")
    return smoothstep(phase, 0.03, 0.22) * (1 - smoothstep(phase, 0.57, 0.9));
  if (selected === "happy") return 0.7 + 0.12 * Math.sin(2 * Math.PI * phase);
  if (selected === "curious") return swell;
  return selected === "relaxed" ? 0.4 * swell : 1;
}

function pulse(phase: number, centre: number): number {
  const distance = Math.abs(phase - centre) / 0.055;
  return distance < 1 ? Math.cos((Math.PI / 2) * distance) ** 2 : 0;
}

function phaseOf(time: number, duration: number, once: boolean): number {
  if (duration <= 0) return 0;
  return once ? clamp(time / duration, 0, 1) : euclideanModulo(time, duration) / duration;
}

/** The face `time` seconds into an action, or into a mood that was chosen by hand. */
export function expressionTiming(
  action = "idle",
  time = 0,
  duration = 1,
  mood = "auto",
  options: ExpressionOptions = {},
): ExpressionFrame {
  const manual = mood !== "auto";
  const phase = phaseOf(time, duration, manual && options.loop === false);
  const selected = manual ? mood : (BY_ACTION.get(action) ?? "neutral");
  const { shape, eye } = findExpression(selected) ?? findExpression("neutral")!;
  const weight = manual
    ? smoothstep(phase, 0.02, 0.25) * (1 - smoothstep(phase, 0.72, 0.98))
    : automaticWeight(selected, phase);
  const intensity = clamp(finiteOr(options.intensity, 1), 0, 1);
  const frame = { weight, selected, intensity } as ExpressionFrame;
  for (const channel of EXPRESSION_CHANNELS)
    frame[channel] = (shape[channel] ?? 0) * weight * intensity;
  if (!eye) return frame;
  const blink = Math.max(pulse(phase, 0.3), pulse(phase, 0.72)) * intensity;
  if (eye === "both") frame.blink = blink;
  frame.blinkLeft = eye === "right" ? 0 : blink;
  frame.blinkRight = eye === "left" ? 0 : blink;
  return frame;
}

/** How far eyes that blink for `seconds` in every `interval` are closed, from 0 to 1. */
export function naturalBlink(time: number, interval: number, seconds: number): number {
  const phase = euclideanModulo(time + 1.1, interval);
  return phase < seconds ? Math.sin((Math.PI * phase) / seconds) ** 2 : 0;
}

/** How far one eye is closed: as the expression says, else by the natural blink. */
export function eyeClosure(
  frame: ExpressionFrame,
  side: FaceSide | undefined,
  natural: number,
): number {
  const own = side && (side === "left" ? frame.blinkLeft : frame.blinkRight);
  return own ?? frame.blink ?? natural * frame.intensity;
}
