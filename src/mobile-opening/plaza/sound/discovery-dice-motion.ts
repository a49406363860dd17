import { DICE_THROW } from "../../ambience/sound/discovery-dice-recording.ts";

const IMPACT = DICE_THROW.impactMs / DICE_THROW.durationMs;
const SETTLED = DICE_THROW.settledMs / DICE_THROW.durationMs;

const pose = (offset: number, x: number, y: number, degrees: number, easing = "linear") => ({
  offset,
  easing,
  transform: `translate(${x}px, ${y}px) rotate(${degrees}deg)`,
});

const glow = (offset: number, opacity: number, scale: number) => ({
  offset,
  opacity,
  transform: `scale(${scale})`,
});

/** By the selector of the button's part. Only transforms and opacity: the compositor runs it all. */
const KEYFRAMES: Record<string, Keyframe[]> = {
  img: [
    pose(0, 0, 0, 0),
    pose(0.09, -3, 3, -14, "ease-out"),
    pose(0.22, -7, -18, 20),
    pose(0.37, -2, -32, 130),
    pose(0.52, 5, -21, 278, "ease-in"),
    pose(IMPACT, 2, 0, 360, "ease-out"),
    pose(0.78, -1, -8, 370, "ease-in"),
    pose(SETTLED, 0, 0, 357, "ease-out"),
    pose(0.93, 0, 0, 360),
    pose(1, 0, 0, 360),
  ],
  ".hex-dice-shadow": [
    glow(0, 0, 1),
    glow(0.09, 0.55, 0.95),
    glow(0.37, 0.2, 0.55),
    glow(IMPACT, 0.65, 1.12),
    glow(0.78, 0.3, 0.8),
    glow(SETTLED, 0.42, 1),
    glow(1, 0, 1),
  ],
  ".hex-dice-ring": [
    glow(0, 0, 0.55),
    glow(0.69, 0, 0.55),
    glow(IMPACT, 0.75, 0.8),
    glow(SETTLED, 0.3, 1.5),
    glow(1, 0, 1.9),
  ],
  small: [
    { offset: 0, opacity: 1 },
    { offset: 0.15, opacity: 0.45 },
    { offset: IMPACT, opacity: 0.45 },
    { offset: SETTLED, opacity: 1 },
    { offset: 1, opacity: 1 },
  ],
};

export interface DiceThrow {
  /** Puts every part back to rest at once. */
  cancel(): void;
}

/** Throws the dice on the button; null when nothing moves. */
export function throwDiscoveryDice(button: Element, { reduced = false } = {}): DiceThrow | null {
  if (reduced || !button.querySelector("img")?.animate) return null;
  const timing = { duration: DICE_THROW.durationMs, easing: "linear" };
  const running = Object.entries(KEYFRAMES).flatMap(
    ([part, keyframes]) => button.querySelector(part)?.animate(keyframes, timing) ?? [],
  );
  const cancel = () => {
    for (const animation of running.splice(0)) animation.cancel();
  };
  Promise.all(running.map(({ finished }) => finished)).then(cancel, cancel);
  return { cancel };
}
