/** The one timeline of the dice's picture and sound. A sound not begun by `settledMs` is left out. */
export const DICE_THROW = Object.freeze({ durationMs: 1000, impactMs: 700, settledMs: 860 });

/** The recorded throw; `file` lies below the opening page's audio folder. */
export const DISCOVERY_DICE_AUDIO = Object.freeze({
  file: "dice/throw-v1.wav",
  volume: 0.5,
  durationMs: DICE_THROW.durationMs,
});
