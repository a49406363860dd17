import { linearCongruence } from "../../../lib/linear-congruence.ts";
import { DICE_THROW } from "./discovery-dice-recording.ts";

/** Start in seconds, level, tone in Hz, time constant of the decay in seconds. */
const IMPACTS = [
  [0, 0.4, 920, 0.018],
  [0.035, 0.28, 1170, 0.012],
  [0.09, 0.24, 820, 0.012],
  [0.2, 0.16, 1020, 0.011],
  [0.31, 0.2, 1240, 0.013],
  [0.42, 0.17, 890, 0.012],
  [0.53, 0.14, 1110, 0.01],
  [DICE_THROW.impactMs / 1000, 0.8, 620, 0.023],
  [0.78, 0.24, 830, 0.014],
  [DICE_THROW.settledMs / 1000, 0.32, 720, 0.017],
];
const ATTACK_SECONDS = 0.0015;

/** A throw in mono samples: a dry wooden rattle, the landing and a softer settling knock. */
export function discoveryDiceSamples(sampleRate = 44100): Float32Array {
  const samples = new Float32Array(Math.ceil((sampleRate * DICE_THROW.durationMs) / 1000));
  const random = linearCongruence(527);
  for (const [start, level, tone, decay] of IMPACTS) {
    const first = Math.round(start * sampleRate);
    const length = Math.min(Math.ceil(decay * 7 * sampleRate), samples.length - first);
    let noise = 0;
    for (let i = 0; i < length; i++) {
      const t = i / sampleRate;
      noise += 0.3 * (2 * random() - 1 - noise);
      const envelope = Math.min(1, t / ATTACK_SECONDS) * Math.exp(-t / decay);
      const angle = 2 * Math.PI * tone * t;
      const wood = 0.28 * Math.sin(angle) + 0.12 * Math.sin(1.47 * angle);
      samples[first + i] += level * envelope * (0.6 * noise + wood);
    }
  }
  return samples;
}
