import { roomSoundEnabled } from "../../../lib/room-sound.ts";

/** The master gain at full volume. */
export const MASTER_GAIN = 0.72;

/** A context for sounds that answer the visitor, and the gain that all of them pass. */
export function openMaster(Context: typeof AudioContext, volume: number) {
  const context = new Context({ latencyHint: "interactive" });
  const master = context.createGain();
  master.gain.value = MASTER_GAIN * volume;
  master.connect(context.destination);
  return { context, master };
}

export interface SoundEngineOptions {
  Context: typeof AudioContext | undefined;
  hidden(): boolean;
  uiHidden(): boolean;
  /** The context was needed again while it was being suspended; it runs now, or has refused to. */
  onWoken(): void;
}

/** The soundscape's audio context, and the gates that say what may sound on it. */
export class SoundEngine {
  context: AudioContext | undefined;
  master: GainNode | undefined;
  enabled = roomSoundEnabled();
  unlocked = false;
  paused = false;
  disposed = false;
  /** Raised by every stop and every change of the bed: work that began before it is dropped. */
  revision = 0;
  /** Interface sounds under way, which keep the context running while the room is paused. */
  readonly claims = new Set<object>();
  #volume = 1;
  readonly #options: SoundEngineOptions;

  constructor(options: SoundEngineOptions) {
    this.#options = options;
  }

  get volume() {
    return this.#volume;
  }

  set volume(volume: number) {
    this.#volume = volume;
    if (this.master) this.master.gain.value = MASTER_GAIN * volume;
  }

  roomWanted(): boolean {
    return (
      !this.disposed && this.enabled && this.unlocked && !this.paused && !this.#options.hidden()
    );
  }

  /** The room's own sounds may play. */
  allowed(): boolean {
    return this.roomWanted() && this.context?.state === "running";
  }

  interfaceAllowed(): boolean {
    return !this.disposed && this.enabled && !this.#options.uiHidden();
  }

  /** The context, made at the first call; undefined without an engine. Throws when it can't be made. */
  open(): AudioContext | undefined {
    const { Context } = this.#options;
    if (!this.context && Context) Object.assign(this, openMaster(Context, this.#volume));
    return this.context;
  }

  async suspendWhenIdle(): Promise<void> {
    const { context } = this;
    if (!context || context.state === "closed" || this.#needed()) return;
    await context.suspend().catch(() => {});
    if (!this.#needed() || /running|closed/.test(context.state)) return;
    await context.resume().catch(() => {});
    if (this.#needed()) this.#options.onWoken();
    else await this.suspendWhenIdle();
  }

  dispose(): void {
    this.disposed = true;
    this.context?.close().catch(() => {});
    this.context = this.master = undefined;
  }

  #needed(): boolean {
    return this.roomWanted() || (this.interfaceAllowed() && this.claims.size > 0);
  }
}
