import { abortError, type LinkedAbort, linkAbort } from "../../abort.ts";
import { finiteOr } from "../../numbers.ts";
import {
  danceRecordingRequest,
  decodeRecording,
  downloadRecording,
  loadFailed,
} from "./dance-recording-file.ts";
import { stopSource } from "./stop-source.ts";

export { danceRecordingRequest };

/** Where a studio dance is, as its performer tells on every tick. Times in seconds. */
export interface RecordingFrame {
  elapsed: number;
  /** Of one cycle of the clip. */
  duration: number;
  /** The recording's absolute address. */
  asset: string;
  /** Where in the recording a cycle begins. */
  offset?: number;
}

export interface DanceRecordingOptions {
  fetcher?: typeof fetch;
  /** For one download and its decoding. */
  timeoutMs?: number;
}

interface Cycle {
  asset: string;
  source: AudioBufferSourceNode;
  gain: GainNode;
  /** The audio clock's time at which it was at its beginning. */
  anchor: number;
}

const MAX_KEPT = 3;
const MAX_DRIFT_SECONDS = 0.18;
const EDGE_FADE_SECONDS = 0.018;
const FADE_IN_SECONDS = 0.025;

const cancelled = () => abortError("Dance audio preparation cancelled");

/** One cycle out of the recording, faded at both ends so that it loops without a click. */
function cutCycle(
  context: BaseAudioContext,
  audio: AudioBuffer,
  { duration, offset }: RecordingFrame,
): AudioBuffer {
  const { numberOfChannels, sampleRate } = audio;
  const length = Math.ceil(duration * sampleRate);
  const first = Math.max(0, Math.round(finiteOr(offset, 0) * sampleRate));
  const fade = Math.min(Math.round(EDGE_FADE_SECONDS * sampleRate), Math.floor(length / 2));
  const cycle = context.createBuffer(numberOfChannels, length, sampleRate);
  for (let channel = 0; channel < numberOfChannels; channel++) {
    const samples = cycle.getChannelData(channel);
    samples.set(audio.getChannelData(channel).subarray(first, first + length));
    for (let at = 0; at < fade; at++) {
      samples[at] *= at / fade;
      samples[length - 1 - at] *= at / fade;
    }
  }
  return cycle;
}

/** The shorter way between two moments of a loop. */
function loopDistance(a: number, b: number, duration: number): number {
  const apart = Math.abs(a - b) % duration;
  return Math.min(apart, duration - apart);
}

/** Loops a studio dance's recording and keeps it in step with the dance. */
export class DanceRecording {
  private readonly context: () => BaseAudioContext | null | undefined;
  private readonly output: () => AudioNode | null | undefined;
  private readonly fetcher: typeof fetch;
  private readonly timeoutMs: number;
  /** Oldest first. */
  private readonly decoded = new Map<string, AudioBuffer>();
  private readonly pending = new Map<string, Promise<void>>();
  private readonly lifetime = new AbortController();
  private cycle?: Cycle;

  constructor(
    context: DanceRecording["context"],
    output: DanceRecording["output"],
    options: DanceRecordingOptions = {},
  ) {
    this.context = context;
    this.output = output;
    this.fetcher = options.fetcher ?? ((input, init) => fetch(input, init));
    this.timeoutMs = options.timeoutMs ?? 20_000;
  }

  /** Resolves when the recording is decoded and kept. A failure keeps nothing. */
  prepare(url: string): Promise<void> {
    if (this.lifetime.signal.aborted || this.decoded.has(url)) return Promise.resolve();
    const pending = this.pending.get(url) ?? this.load(url).finally(() => this.pending.delete(url));
    this.pending.set(url, pending);
    return pending;
  }

  /** Whatever keeps it from playing silences it at once. */
  update(frame: RecordingFrame | null | undefined, allowed: boolean): void {
    const context = this.context();
    const output = this.output();
    const audio = frame && this.decoded.get(frame.asset);
    const isPlayable =
      frame && audio && finiteOr(frame.duration, 0) > 0 && Number.isFinite(frame.elapsed);
    if (!allowed || !isPlayable || context?.state !== "running" || !output) {
      this.stop();
      return;
    }
    const { asset, duration } = frame;
    const phase = Math.max(0, frame.elapsed) % duration;
    if (
      this.cycle?.asset === asset &&
      loopDistance(context.currentTime - this.cycle.anchor, phase, duration) < MAX_DRIFT_SECONDS
    )
      return;
    this.stop();
    const source = context.createBufferSource();
    source.buffer = cutCycle(context, audio, frame);
    source.loop = true;
    source.loopEnd = duration;
    const gain = context.createGain();
    const now = context.currentTime;
    gain.gain.setValueAtTime(0, now);
    gain.gain.linearRampToValueAtTime(1, now + FADE_IN_SECONDS);
    source.connect(gain).connect(output);
    source.start(now, phase);
    this.cycle = { asset, source, gain, anchor: now - phase };
  }

  stop(): void {
    if (!this.cycle) return;
    stopSource(this.cycle.source);
    this.cycle.source.disconnect();
    this.cycle.gain.disconnect();
    this.cycle = undefined;
  }

  dispose(): void {
    this.lifetime.abort(cancelled());
    this.stop();
    this.decoded.clear();
    this.pending.clear();
  }

  private async load(url: string): Promise<void> {
    const context = this.context();
    if (!context) throw loadFailed();
    const request = linkAbort(this.lifetime.signal, this.timeoutMs);
    const preparation = {
      signal: request.signal,
      timeoutMs: this.timeoutMs,
      checkpoint: () => this.checkpoint(request, context),
    };
    try {
      const bytes = await downloadRecording(url, this.fetcher, preparation);
      const audio = await decodeRecording(context, url, bytes, preparation);
      preparation.checkpoint();
      this.keep(url, audio);
    } catch (error) {
      // The body of a refused answer may still be coming.
      request.abort();
      throw request.timedOut ? loadFailed() : error;
    } finally {
      request.release();
    }
  }

  private checkpoint({ signal }: LinkedAbort, context: BaseAudioContext): void {
    if (signal.aborted || this.context() !== context) throw cancelled();
  }

  private keep(url: string, audio: AudioBuffer): void {
    const oldest = [...this.decoded.keys()].find((kept) => kept !== this.cycle?.asset);
    if (oldest && this.decoded.size >= MAX_KEPT) this.decoded.delete(oldest);
    this.decoded.set(url, audio);
  }
}
