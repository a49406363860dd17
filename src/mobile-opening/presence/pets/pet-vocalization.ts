/** When a cat is heard. The soundscape owns the audio; a moment that is missed is never made up for. */

/** A recording that belongs to a pet's motion, `at` seconds into it. */
export interface PetVocalBinding {
  approved: boolean;
  species: string;
  motionId: string;
  /** Below the opening page's audio folder. */
  file: string;
  at: number;
  volume?: number;
}

export interface SoundingPet {
  id: string;
  motionId?: string | null;
  /** Tells one performance of a motion from the next. */
  sequence?: number | null;
  /** Seconds since the motion started; it does not wrap with a loop. */
  time?: number | null;
  playing?: boolean;
}

export interface PetSoundFrame {
  pets: readonly SoundingPet[];
}

interface Voice {
  cancel?(): void;
}

export interface PetVocalOptions {
  bindings?: readonly PetVocalBinding[];
  allowed?(): boolean;
  warm?(binding: PetVocalBinding): void;
  /** Gives nothing when the recording does not start. */
  play?(binding: PetVocalBinding): Voice | null | undefined;
  now?(): number;
  /** Least milliseconds between two starts in the room, and between two of one cat. */
  interval?: number;
  actorInterval?: number;
}

interface Performance extends Pick<SoundingPet, "motionId" | "sequence"> {
  attempted?: boolean;
  warmed?: boolean;
  voice?: Voice | null;
}

const MEOW = { approved: true, species: "cat", file: "pets/cat-meow.mp3", volume: 0.12 };

/** The cat's clips open its mouth at these moments. */
export const PET_VOCALIZATIONS: readonly PetVocalBinding[] = [
  { ...MEOW, motionId: "Idle_2", at: 2.4 },
  { ...MEOW, motionId: "Lick", at: 5.4 },
];

/** Later than this, in seconds, a voice no longer fits the mouth. */
const LATEST_START = 0.18;
const NEVER = Number.NEGATIVE_INFINITY;

const isText = (value: unknown) => typeof value === "string" && value !== "";

export function isApprovedBinding({ approved, species, motionId, file, at }: PetVocalBinding) {
  const complete = isText(motionId) && isText(file) && Number.isFinite(at) && at >= 0;
  return approved === true && species === "cat" && complete;
}

function silence(record?: Performance) {
  if (!record) return;
  record.voice?.cancel?.();
  record.voice = null;
}

export function createPetVocalizationScheduler(options: PetVocalOptions = {}) {
  const { allowed = () => false, now = () => performance.now(), warm, play } = options;
  const { interval = 40_000, actorInterval = 70_000 } = options;
  const bindings = (options.bindings ?? []).filter(isApprovedBinding);
  const records = new Map<string, Performance>();
  /** Kept for cats that have left, too. */
  const lastStarts = new Map<string, number>();
  let lastStart = NEVER;
  let played = 0;

  function performanceOf({ id, motionId, sequence }: SoundingPet): Performance {
    const known = records.get(id);
    if (known && known.sequence === sequence && known.motionId === motionId) return known;
    silence(known);
    const record = { motionId, sequence };
    records.set(id, record);
    return record;
  }

  function follow(cat: SoundingPet) {
    const record = performanceOf(cat);
    if (!cat.playing || !Number.isFinite(cat.sequence)) return silence(record);
    const binding = bindings.find(({ motionId }) => motionId === cat.motionId);
    if (!binding) return;
    if (!record.warmed && allowed()) {
      record.warmed = true;
      warm?.(binding);
    }
    const time = cat.time ?? Number.NaN;
    if (record.attempted || !Number.isFinite(time) || time < binding.at) return;
    record.attempted = true;
    if (time <= binding.at + LATEST_START) record.voice = start(cat.id, binding);
  }

  function start(id: string, binding: PetVocalBinding) {
    const at = now();
    const rested =
      at - lastStart >= interval && at - (lastStarts.get(id) ?? NEVER) >= actorInterval;
    const voice = rested && allowed() ? play?.(binding) : null;
    if (!voice) return null;
    lastStart = at;
    lastStarts.set(id, at);
    played++;
    return voice;
  }

  return {
    update(pets: readonly SoundingPet[] = []) {
      if (!allowed()) for (const record of records.values()) silence(record);
      for (const pet of pets) if (pet.id.startsWith("cat-")) follow(pet);
      for (const [id, record] of records) {
        if (pets.some((pet) => pet.id === id)) continue;
        silence(record);
        records.delete(id);
      }
    },
    /** What is being performed stays silent to its end. */
    reset() {
      for (const record of records.values()) {
        silence(record);
        record.attempted = true;
      }
    },
    get diagnostics() {
      return { configured: bindings.length, played, tracked: records.size };
    },
  };
}

export type PetVocalScheduler = ReturnType<typeof createPetVocalizationScheduler>;
