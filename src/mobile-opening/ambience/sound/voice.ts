export interface Voice {
  readonly source: AudioBufferSourceNode;
  readonly gain: GainNode;
  /** Silences the voice and takes its nodes out of the graph; its end does the same. */
  release(): void;
}

export interface VoiceOptions {
  gain: number;
  /** Seconds into the recording. */
  offset?: number;
  rate?: number;
  /** −1 to 1; centred where the platform has no panner. */
  pan?: number;
  /** The stretch of the recording to repeat, in seconds. */
  loop?: { start: number; end: number };
  /** Called once, however the voice ends. */
  onRelease?(voice: Voice): void;
}

/** Plays a recording into `output`; undefined when the engine refuses to start it. */
export function startVoice(
  output: AudioNode,
  buffer: AudioBuffer,
  { gain: level, offset = 0, rate = 1, pan, loop, onRelease }: VoiceOptions,
): Voice | undefined {
  const { context } = output;
  const source = context.createBufferSource();
  const gain = context.createGain();
  const panner = pan === undefined ? undefined : context.createStereoPanner?.();
  source.buffer = buffer;
  source.playbackRate.value = rate;
  if (loop) Object.assign(source, { loop: true, loopStart: loop.start, loopEnd: loop.end });
  gain.gain.value = level;
  if (panner) panner.pan.value = pan ?? 0;
  source.connect(gain);
  (panner ? gain.connect(panner) : gain).connect(output);

  const disconnect = () => {
    for (const node of [source, gain, panner]) node?.disconnect();
  };
  try {
    source.start(0, offset);
  } catch {
    disconnect();
    return undefined;
  }
  const voice = { source, gain, release };
  source.onended = release;
  return voice;

  function release() {
    if (!source.onended) return;
    source.onended = null;
    try {
      source.stop();
    } catch {
      // Some engines refuse to stop what has ended.
    }
    disconnect();
    onRelease?.(voice);
  }
}

/** What a decoded recording holds in memory. */
export const decodedSize = (buffer: AudioBuffer) => buffer.length * buffer.numberOfChannels * 4;
