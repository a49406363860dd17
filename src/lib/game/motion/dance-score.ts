import { clamp, finiteOr } from "../../numbers.ts";
import { danceArrangement } from "./dance-arrangements.ts";
import { createNoiseBuffer, INSTRUMENTS, type Voice } from "./dance-instruments.ts";
import { danceScoreEvents, type ScoreEvent } from "./dance-score-events.ts";

import { stopSource } from "./stop-source.ts";

export { danceScoreEvents };

/** Where a dance is, as its performer tells on every tick. */
export interface ScoreFrame {
  /** The catalogue's id. */
  id: string;
  beat: number;
  bpm: number;
  style?: string;
  variant?: number;
  gain?: number;
}

/** What the notes of one update share. */
interface Playing {
  context: BaseAudioContext;
  output: AudioNode;
  beatSeconds: number;
  volume: number;
}

/** Short, so that little has to be taken back; long enough to bridge a late tick. */
const LOOK_AHEAD_SECONDS = 0.09;
/** An exponential ramp can't reach 0. */
const SILENT = 0.0001;

function createOscillator(
  context: BaseAudioContext,
  { wave, hertz = 0, glideTo, seconds }: Voice,
  start: number,
) {
  const source = context.createOscillator();
  source.type = wave as OscillatorType;
  source.frequency.setValueAtTime(hertz, start);
  if (glideTo) source.frequency.exponentialRampToValueAtTime(glideTo, start + seconds);
  return source;
}

function createEnvelope(
  context: BaseAudioContext,
  { wave, seconds }: Voice,
  start: number,
  peak: number,
) {
  const node = context.createGain();
  node.gain.setValueAtTime(wave === "noise" ? peak : SILENT, start);
  if (wave !== "noise")
    node.gain.exponentialRampToValueAtTime(peak, start + Math.min(0.012, seconds / 5));
  node.gain.exponentialRampToValueAtTime(SILENT, start + seconds);
  return node;
}

function createFilters(context: BaseAudioContext, { filter }: Voice): AudioNode[] {
  if (!filter) return [];
  const node = context.createBiquadFilter();
  node.type = filter.type;
  node.frequency.value = filter.hertz;
  return [node];
}

/** Synthesises a dance's music step by step, just ahead of the dance's own clock. */
export class DanceScore {
  private readonly context: () => BaseAudioContext | null | undefined;
  private readonly output: () => AudioNode | null | undefined;
  private id = "";
  private lastStep?: number;
  private noise?: { context: BaseAudioContext; buffer: AudioBuffer };
  /** Each sounding or scheduled source, with its chain of nodes. */
  private readonly voices = new Map<AudioScheduledSourceNode, AudioNode[]>();

  constructor(context: DanceScore["context"], output: DanceScore["output"]) {
    this.context = context;
    this.output = output;
  }

  /** Whatever keeps it from playing silences it at once. */
  update(frame: ScoreFrame | null | undefined, allowed: boolean): void {
    const context = this.context();
    const output = this.output();
    const hasTempo = frame && Number.isFinite(frame.beat) && finiteOr(frame.bpm, 0) > 0;
    if (!allowed || !hasTempo || context?.state !== "running" || !output) {
      this.stop();
      return;
    }
    const volume = clamp(finiteOr(frame.gain, 1), 0, 1);
    this.schedule(frame, { context, output, beatSeconds: 60 / frame.bpm, volume });
  }

  stop(): void {
    for (const source of this.voices.keys()) {
      stopSource(source);
      this.release(source);
    }
    this.id = "";
    this.lastStep = undefined;
  }

  dispose(): void {
    this.stop();
    this.noise = undefined;
  }

  private schedule({ id, beat, variant }: ScoreFrame, playing: Playing): void {
    const now = (Math.max(0, beat) - (danceArrangement(id)?.offset ?? 0)) * 4;
    const stepSeconds = playing.beatSeconds / 4;
    if (id !== this.id || now < (this.lastStep ?? now) - 4) this.stop();
    this.id = id;
    // Steps that were missed are skipped, not played late.
    if (this.lastStep === undefined || now > this.lastStep + 3) this.lastStep = Math.ceil(now) - 1;
    const until = Math.floor(now + LOOK_AHEAD_SECONDS / stepSeconds);
    for (let step = this.lastStep + 1; step <= until; step++) {
      for (const event of danceScoreEvents(
        id,
        step,
        Math.max(0, Math.floor(finiteOr(variant, 0))),
      )) {
        this.play(event, Math.max(0, (step - now) * stepSeconds), playing);
      }
    }
    this.lastStep = Math.max(this.lastStep, until);
  }

  private play(event: ScoreEvent, delay: number, playing: Playing): void {
    const { context, beatSeconds, volume } = playing;
    const start = context.currentTime + delay + event.delayBeats * beatSeconds;
    const hertz = 440 * 2 ** ((event.midi - 69) / 12);
    for (const voice of INSTRUMENTS[event.instrument](
      hertz,
      Math.max(0.035, event.beats * beatSeconds),
    )) {
      this.sound(
        voice,
        start + (voice.late ?? 0),
        Math.max(SILENT, event.gain * volume * voice.level),
        playing,
      );
    }
  }

  private sound(voice: Voice, start: number, peak: number, { context, output }: Playing): void {
    const source =
      voice.wave === "noise" ? this.createNoise(context) : createOscillator(context, voice, start);
    const chain = [
      source,
      ...createFilters(context, voice),
      createEnvelope(context, voice, start, peak),
    ];
    for (const [at, node] of chain.entries()) node.connect(chain[at + 1] ?? output);
    source.onended = () => this.release(source);
    source.start(start);
    source.stop(start + voice.seconds + 0.02);
    this.voices.set(source, chain);
  }

  private createNoise(context: BaseAudioContext): AudioBufferSourceNode {
    if (this.noise?.context !== context)
      this.noise = { context, buffer: createNoiseBuffer(context) };
    const source = context.createBufferSource();
    source.buffer = this.noise.buffer;
    return source;
  }

  private release(source: AudioScheduledSourceNode): void {
    for (const node of this.voices.get(source) ?? []) node.disconnect();
    this.voices.delete(source);
  }
}
