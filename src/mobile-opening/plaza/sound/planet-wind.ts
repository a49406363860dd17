import { startVoice, type Voice } from "../../ambience/sound/voice.ts";
import { createSoundFile } from "./sound-file.ts";

const WIND_FILE = "wind-phone-v2.wav";
/** Radians a second: the least that is heard, and where the wind is at its brightest. */
const AUDIBLE_SPEED = 0.025;
const FULL_SPEED = 1.8;
/** A recording that arrives this long after the last report finds the movement over. */
const STALE_REPORT_MS = 100;
const FADE_MS = 240;

/** What the voices of the planet are given by the audio that owns them. */
export interface VoiceSetting {
  context(): AudioContext | null;
  output(): AudioNode | null;
  allowed(): boolean;
  /** 0 to 1. */
  getVolume(): number;
  fetcher: typeof fetch;
  now(): number;
  /** The folder of the voice's files. */
  base: string;
}

/** One looped recording that grows louder and brighter with the planet's speed. */
export class PlanetWind {
  private readonly life = new AbortController();
  private readonly recording;
  private playing: { voice: Voice; filter: BiquadFilterNode } | null = null;
  private speed = 0;
  private reportedAt = -Infinity;
  /** Raised by every stop, which voids a start that is under way. */
  private epoch = 0;
  private starting = false;
  private fade: ReturnType<typeof setTimeout> | undefined;
  private starts = 0;

  constructor(private readonly setting: VoiceSetting) {
    this.recording = createSoundFile({
      ...setting,
      url: new URL(WIND_FILE, setting.base).href,
      maxBytes: 2_200_000,
      maxSeconds: 10.1,
      signal: this.life.signal,
    });
  }

  get active() {
    return this.playing !== null;
  }

  get diagnostics() {
    return {
      windActive: this.active,
      windGain: this.playing?.voice.gain.gain.value ?? 0,
      speed: this.speed,
      played: this.starts,
      decodedSeconds: this.recording.seconds,
    };
  }

  warm() {
    void this.recording.read();
  }

  report(speed: number) {
    if (speed < AUDIBLE_SPEED) {
      if (this.speed > 0) this.fadeOut();
      return;
    }
    this.speed = speed;
    this.reportedAt = this.setting.now();
    if (this.playing) this.applyLevel();
    else this.start().catch(() => this.stop());
  }

  stop() {
    this.speed = 0;
    this.epoch++;
    this.playing?.voice.release();
  }

  dispose() {
    this.stop();
    this.life.abort();
  }

  private async start() {
    const { setting, epoch } = this;
    if (this.starting || setting.context()?.state !== "running") return;
    this.starting = true;
    const buffer = await this.recording.read();
    this.starting = false;
    const output = setting.output();
    const moving = epoch === this.epoch && setting.now() - this.reportedAt <= STALE_REPORT_MS;
    if (!buffer || !output || !moving || !setting.allowed()) return;

    const filter = output.context.createBiquadFilter();
    filter.type = "lowpass";
    // A higher resonance would whistle.
    filter.Q.value = 0.55;
    filter.connect(output);
    const onRelease = () => {
      filter.disconnect();
      this.cancelFade();
      this.playing = null;
    };
    const loop = { start: 0, end: buffer.duration };
    const voice = startVoice(filter, buffer, { gain: 0, loop, onRelease });
    if (!voice) return onRelease();
    this.playing = { voice, filter };
    this.starts++;
    this.applyLevel();
  }

  private applyLevel() {
    const { voice, filter } = this.playing!;
    const { currentTime } = filter.context;
    const share = Math.min(1, this.speed / FULL_SPEED);
    const level = this.setting.getVolume() * (0.9 + 0.35 * share);
    this.cancelFade();
    filter.frequency.setTargetAtTime(900 + 2300 * share, currentTime, 0.065);
    voice.gain.gain.setTargetAtTime(level, currentTime, 0.065);
  }

  private fadeOut() {
    this.speed = 0;
    this.epoch++;
    if (!this.playing) return;
    const { voice, filter } = this.playing;
    voice.gain.gain.setTargetAtTime(0, filter.context.currentTime, 0.07);
    this.fade ??= setTimeout(voice.release, FADE_MS);
  }

  private cancelFade() {
    clearTimeout(this.fade);
    this.fade = undefined;
  }
}
