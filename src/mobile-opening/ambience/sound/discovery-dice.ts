/** The throw of the plaza's dice, which its animation and its recording both follow. */
export const DICE_THROW = Object.freeze({ durationMs: 1000, impactMs: 700, settledMs: 860 });

export const DISCOVERY_DICE_AUDIO = Object.freeze({
  file: "dice/throw-v1.wav",
  volume: 0.5,
  durationMs: DICE_THROW.durationMs,
});
