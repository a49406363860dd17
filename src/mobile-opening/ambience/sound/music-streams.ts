import { readSoundAnew } from "./sound-bytes.ts";
import type { StreamVolume } from "./stream-volume.ts";

const MAX_STREAMS = 3;
const STALL_MS = 8000;
/** The longest silence of a song that is waited for. */
const IDLE_MS = 15_000;

export interface NetworkHint {
  saveData?: boolean;
  effectiveType?: string;
}

export interface Stream {
  readonly url: string;
  readonly audio: HTMLAudioElement;
  ready: boolean;
  failed: boolean;
  /** It has been given its source. */
  loaded: boolean;
  /** It has been started before, and so does not fade in. */
  attempted: boolean;
  /** Holds its file, which was read anew after a failure. */
  copy?: string;
  /** Ends the wait for its first sound. */
  deadline?: ReturnType<typeof setTimeout>;
  /** Its element may be another stream's by now. */
  released?: true;
}

export interface MusicStreamsOptions {
  AudioClass: new () => HTMLAudioElement;
  output: StreamVolume;
  connection: NetworkHint | undefined;
  /** Whether music may load at all. */
  allowed(): boolean;
  onCurrentFailed(stream: Stream): void;
  /** The current stream had failed, and may well play now. */
  onCurrentRenewed(): void;
}

/** Pauses the stream and lets it keep what it has buffered. */
export function hold({ audio, released }: Stream): void {
  if (released) return;
  audio.pause();
  audio.preload = "metadata";
}

function endDownload({ audio }: Stream): void {
  audio.pause();
  audio.removeAttribute("src");
  audio.load();
}

function warmUpLimit({ saveData, effectiveType = "" }: NetworkHint = {}): number {
  if (saveData || /^(slow-)?2g$/.test(effectiveType)) return 0;
  return effectiveType === "3g" ? 1 : 2;
}

/** The audio elements of one player: the current track's, and two that are warmed in turn. */
export function createMusicStreams(options: MusicStreamsOptions) {
  const { output, allowed } = options;
  const cache = new Map<string, Stream>();
  /** An element that has once played through the engine is never collected, so it is used again. */
  const spare: HTMLAudioElement[] = [];
  let current: Stream | undefined;
  let warming: Stream | undefined;
  let upcoming: string[] = [];
  let stallTimer: ReturnType<typeof setTimeout> | undefined;
  let renewal: AbortController | undefined;

  const others = () => [...cache.values()].filter((stream) => stream !== current);
  const unwanted = () => others().filter(({ url }) => !upcoming.includes(url));

  function streamOf(url: string): Stream {
    const cached = cache.get(url);
    if (cached) return cached;
    if (cache.size >= MAX_STREAMS) release(unwanted()[0] ?? others().at(-1));
    const audio = spare.pop() ?? new options.AudioClass();
    Object.assign(audio, { preload: "none", loop: true, crossOrigin: "anonymous" });
    output.set(audio, 0);
    const stream: Stream = {
      url,
      audio,
      ready: false,
      failed: false,
      loaded: false,
      attempted: false,
    };
    audio.onloadeddata = audio.oncanplay = () => becameReady(stream);
    audio.onerror = () => failed(stream);
    audio.onprogress = () => stream.deadline && awaitSound(stream);
    cache.set(url, stream);
    return stream;
  }

  function load(stream: Stream) {
    stream.audio.preload = "auto";
    if (stream.loaded && !stream.failed) return;
    Object.assign(stream, { loaded: true, failed: false, ready: false });
    stream.audio.src = stream.copy ?? stream.url;
    stream.audio.load();
  }

  /** For a stream that is being played: others may rest before their first byte. */
  function awaitSound(stream: Stream) {
    clearTimeout(stream.deadline);
    if (stream.ready || stream.failed || stream.released) return;
    stream.deadline = setTimeout(() => {
      endDownload(stream);
      failed(stream);
    }, IDLE_MS);
  }

  function endWait(stream: Stream) {
    clearTimeout(stream.deadline);
    stream.deadline = undefined;
  }

  /** The browser may have kept a hotel's page in the song's place, which an audio element can't pass by. */
  async function renew(stream: Stream) {
    renewal = new AbortController();
    const bytes = await readSoundAnew(stream.url, renewal.signal).catch(() => null);
    if (!bytes || stream !== current || !stream.failed) return;
    stream.copy = URL.createObjectURL(new Blob([bytes]));
    options.onCurrentRenewed();
  }

  function dropCopy(stream: Stream) {
    if (stream.copy) URL.revokeObjectURL(stream.copy);
    stream.copy = undefined;
  }

  function becameReady(stream: Stream) {
    if (stream.failed) return;
    stream.ready = true;
    endWait(stream);
    endWarmUp(stream);
    if (stream !== current) hold(stream);
    pump();
  }

  function failed(stream: Stream) {
    stream.failed = true;
    stream.ready = false;
    endWait(stream);
    endWarmUp(stream);
    const wasRenewed = stream.copy !== undefined;
    dropCopy(stream);
    if (stream === current) {
      options.onCurrentFailed(stream);
      if (!wasRenewed) void renew(stream);
    }
    pump();
  }

  function release(stream: Stream | undefined) {
    if (!stream) return;
    endWarmUp(stream);
    cache.delete(stream.url);
    const { audio } = stream;
    endWait(stream);
    dropCopy(stream);
    audio.onloadeddata = audio.oncanplay = audio.onerror = audio.onprogress = null;
    output.release(audio);
    endDownload(stream);
    stream.released = true;
    spare.push(audio);
  }

  function endWarmUp(stream: Stream) {
    if (stream !== warming) return;
    clearTimeout(stallTimer);
    warming = undefined;
  }

  /** Starts the next warm-up, but never beside another download. */
  function pump() {
    if (!allowed() || warming || !current?.ready) return;
    const url = upcoming.slice(0, warmUpLimit(options.connection)).find((candidate) => {
      const stream = cache.get(candidate);
      return !stream?.ready && !stream?.failed;
    });
    if (!url) return;
    const stream = streamOf(url);
    warming = stream;
    stallTimer = setTimeout(() => {
      endDownload(stream);
      failed(stream);
    }, STALL_MS);
    load(stream);
  }

  function stopSpeculation() {
    for (const stream of others()) release(stream);
  }

  return {
    get current() {
      return current;
    },
    /** Makes the address the current stream and loads it, afresh if it had failed. */
    open(url: string): Stream {
      current ??= streamOf(url);
      endWarmUp(current);
      load(current);
      return current;
    },
    /** Asked again, it waits no longer: a visitor's presses bring no sound. */
    awaitSound: (stream: Stream) => stream.deadline ?? awaitSound(stream),
    /** Leaves the current stream for `next`, whose download no unfinished warm-up may slow. */
    leave(next: string | undefined) {
      renewal?.abort();
      if (current) hold(current);
      current = undefined;
      if (next === undefined) {
        upcoming = [];
        stopSpeculation();
      } else if (warming?.url !== next) release(warming);
    },
    expect(urls: string[]) {
      upcoming = [...new Set(urls)].slice(0, MAX_STREAMS - 1);
      for (const stream of unwanted()) release(stream);
      if (allowed() && warmUpLimit(options.connection) > 0) pump();
      else stopSpeculation();
    },
    pump,
    stopSpeculation,
    get diagnostics() {
      return {
        cached: cache.size,
        ready: [...cache.values()].filter(({ ready }) => ready).length,
        warming: warming ? 1 : 0,
        upcoming: upcoming.length,
      };
    },
  };
}
