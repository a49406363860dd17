import { Mp3Encoder } from "@breezystack/lamejs";
import { clamp } from "../../src/lib/numbers.ts";
import { RATE, type Signal } from "./signal.ts";

const whole = (signal: Signal) =>
  Int16Array.from(signal, (sample) => Math.round(clamp(sample, -1, 1) * 32_767));

/**
 * One or two channels as MP3. The format puts some 25 ms of silence before and after the sound, so
 * a file that a player loops must begin and end quietly.
 */
export function mp3(channels: readonly Signal[], kbps = 0): Buffer {
  // At lower rates the encoder resamples, and its resampler turns sound into silence.
  const lowest = channels.length > 1 ? 112 : 64;
  const encoder = new Mp3Encoder(channels.length, RATE, Math.max(lowest, kbps));
  const [left, right] = channels.map(whole);
  const parts = [encoder.encodeBuffer(left, right), encoder.flush()];
  return Buffer.concat(parts.map((part) => Buffer.from(part.buffer, part.byteOffset, part.length)));
}

/** One channel as 16-bit WAV, for short sounds that must start on their first sample. */
export function wav(signal: Signal): Buffer {
  const samples = Buffer.from(whole(signal).buffer);
  const header = Buffer.alloc(44);
  header.write("RIFF....WAVEfmt ");
  header.writeUInt32LE(36 + samples.length, 4);
  header.writeUInt32LE(16, 16);
  header.writeUInt16LE(1, 20);
  header.writeUInt16LE(1, 22);
  header.writeUInt32LE(RATE, 24);
  header.writeUInt32LE(2 * RATE, 28);
  header.writeUInt16LE(2, 32);
  header.writeUInt16LE(16, 34);
  header.write("data", 36);
  header.writeUInt32LE(samples.length, 40);
  return Buffer.concat([header, samples]);
}
