import { approvedAudioBase } from "./audio-folders.ts";
import { decodeSound, readSound } from "./sound-bytes.ts";
import { createSoundStore } from "./sound-store.ts";
import { startVoice, type Voice } from "./voice.ts";

export interface CueRecord {
  file: string;
  /** The largest file and the longest sound, in seconds, that are accepted. */
  bytes: number;
  duration: number;
  /** The least time between two plays, in ms. */
  interval: number;
  gain: number;
}

const short = (name: string, interval: number, gain: number): CueRecord => ({
  file: `${name}.wav`,
  bytes: 64_000,
  duration: 0.7,
  interval,
  gain,
});

/** The only recordings that the interface plays. A name that ends in "-entry" is a longer sound. */
export const APPROVED_AUDIO = Object.freeze({
  panel: short("panel", 70, 0.5),
  scene: short("scene", 120, 0.55),
  confirm: short("confirm", 150, 0.55),
  icon: short("icon", 70, 0.45),
  ground: short("ground", 120, 0.5),
  consume: short("consume", 250, 0.55),
  settings: short("settings", 45, 0.5),
  "space-entry": { file: "space-entry.mp3", bytes: 64_000, duration: 3, interval: 1500, gain: 0.5 },
});

export type Cue = keyof typeof APPROVED_AUDIO;

export const approvedCueEnabled = (cue: string): cue is Cue => Object.hasOwn(APPROVED_AUDIO, cue);

const isEntry = (cue: string) => cue.endsWith("-entry");
const INTERFACE_CUES = Object.keys(APPROVED_AUDIO).filter((cue) => !isEntry(cue));
const MAX_VOICES = 3;
const LATE_MS = 240;
const ENTRY_LATE_MS = 1800;

export interface ApprovedAudioBankOptions {
  context(): AudioContext | null | undefined;
  output(): AudioNode | null | undefined;
  allowed(cue: string): boolean;
  fetcher?: typeof fetch;
  base?: string;
  now?(): number;
}

/** Loads and plays cues on its owner's audio engine. Every failure is silence, and so is lateness. */
export function createApprovedAudioBank(options: ApprovedAudioBankOptions) {
  const { fetcher = fetch, base = approvedAudioBase(), now = () => performance.now() } = options;
  const life = new AbortController();
  const downloads = new Map<Cue, Promise<ArrayBuffer | null>>();
  const sounds = createSoundStore({ context: options.context, signal: life.signal, load });
  const voices = new Map<Voice, Cue>();
  const lastPlayed = new Map<Cue, number>();
  let revision = 0;
  let played = 0;

  const urlOf = (cue: Cue) => new URL(APPROVED_AUDIO[cue].file, base).href;

  async function prepare(cue: string): Promise<ArrayBuffer | null> {
    if (!approvedCueEnabled(cue) || life.signal.aborted) return null;
    const { bytes: maxBytes } = APPROVED_AUDIO[cue];
    const read = () => readSound(urlOf(cue), { fetcher, signal: life.signal, maxBytes });
    const work = downloads.get(cue) ?? read().catch(() => null);
    downloads.set(cue, work);
    const bytes = await work;
    if (!bytes) downloads.delete(cue);
    return bytes;
  }

  async function load(name: string, context: AudioContext): Promise<AudioBuffer> {
    const cue = name as Cue;
    const bytes = await prepare(cue);
    if (!bytes) throw new Error("cue unavailable");
    try {
      // A later context needs the bytes again, unless no sound was in them.
      return await decodeSound(urlOf(cue), bytes.slice(0), context, APPROVED_AUDIO[cue].duration);
    } catch (error) {
      downloads.delete(cue);
      throw error;
    }
  }

  /** A cue that failed is loaded again at its next request. */
  async function decode(cue: string): Promise<AudioBuffer | undefined> {
    const buffer = approvedCueEnabled(cue) ? await sounds.read(cue) : undefined;
    sounds.failed.delete(cue);
    return buffer;
  }

  /** Where the cue may sound now, if it may. */
  function outputFor(cue: Cue) {
    const running = !life.signal.aborted && options.context()?.state === "running";
    return running && options.allowed(cue) ? options.output() : undefined;
  }

  function sound(cue: Cue, buffer: AudioBuffer, output: AudioNode): boolean {
    for (const [voice, other] of voices)
      if (isEntry(cue) ? other === cue : !isEntry(other)) voice.release();
    if (voices.size >= MAX_VOICES) return false;
    const { gain } = APPROVED_AUDIO[cue];
    const voice = startVoice(output, buffer, { gain, onRelease: (own) => voices.delete(own) });
    if (!voice) return false;
    voices.set(voice, cue);
    played += 1;
    return true;
  }

  function stop() {
    revision += 1;
    lastPlayed.clear();
    for (const voice of voices.keys()) voice.release();
  }

  return {
    prepare,
    async warm(cues: readonly string[] = INTERFACE_CUES) {
      await Promise.all(cues.map(decode));
    },
    /** True when a voice started. */
    async play(cue: string): Promise<boolean> {
      if (!approvedCueEnabled(cue) || !outputFor(cue)) return false;
      const asked = { at: now(), revision, context: options.context() };
      if (asked.at - (lastPlayed.get(cue) ?? -Infinity) < APPROVED_AUDIO[cue].interval)
        return false;
      lastPlayed.set(cue, asked.at);
      const buffer = await decode(cue);
      const output = outputFor(cue);
      if (!buffer || !output || asked.revision !== revision) return false;
      const late = now() - asked.at > (isEntry(cue) ? ENTRY_LATE_MS : LATE_MS);
      return !late && asked.context === options.context() && sound(cue, buffer, output);
    },
    stop,
    dispose() {
      life.abort();
      stop();
      downloads.clear();
    },
    get diagnostics() {
      return { played, voices: voices.size, ready: sounds.size };
    },
  };
}
