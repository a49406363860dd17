/** The figure that the pets draw around a dancer, phrase by phrase. */
import {
  finitePetPoint,
  groundDistance,
  type PetPoint,
  pointAhead,
} from "../ground/ground-step.ts";

export interface PetDanceCue {
  id: string;
  /** Seconds, and beats, into the dance. */
  elapsed: number;
  beat: number;
  /** Where the dancer is. */
  anchor: PetPoint;
  reducedMotion: boolean;
}

export type PetDanceMove = { phrase: number; look: PetPoint } & (
  | { kind: "face" | "play" | "accent" }
  | { kind: "chase" | "orbit"; target: PetPoint }
);

/** Metres from the dancer within which a pet takes a full part. */
export const DANCE_REACH = 2.4;
const PLAY_REACH = 1.65;
const PHRASES_PER_SECTION = 8;

export const validPetDance = (cue: PetDanceCue | null | undefined): cue is PetDanceCue =>
  !!cue?.id &&
  Number.isFinite(cue.elapsed) &&
  Number.isFinite(cue.beat) &&
  finitePetPoint(cue.anchor);

/** `slot` of `count` is the pet's place among the dancers; `pairedSlot` is 0 or 1 with a `peer`, else −1. */
export function petDanceStep(
  { beat, anchor, reducedMotion }: PetDanceCue,
  slot: number,
  count: number,
  pairedSlot: number,
  from: PetPoint,
  peer?: PetPoint,
): PetDanceMove {
  const phrase = Math.floor(beat / (reducedMotion ? 4 : 2));
  if (reducedMotion) return { phrase, kind: "face", look: anchor };
  const [bar, section] = [phrase % PHRASES_PER_SECTION, Math.floor(phrase / PHRASES_PER_SECTION)];
  const turned = ((phrase % 6) * Math.PI) / 3 + ((section % 2) * Math.PI) / 5;
  const ring = (heading: number, radius: number) => ({
    ...pointAhead(anchor, heading, radius),
    y: from.y,
  });
  const isNear = groundDistance(from, anchor) <= DANCE_REACH;

  if (pairedSlot >= 0 && peer && isNear && Math.abs(peer.y - from.y) <= 0.18) {
    if ((bar === 2 || bar === 6) && groundDistance(from, peer) <= PLAY_REACH)
      return { phrase, kind: "play", look: peer };
    const leads = (pairedSlot + section) % 2 === 0;
    const target = leads ? ring(turned + 0.42, 1.25) : ring(turned - 0.5, 1.35);
    if (bar % 2) return { phrase, kind: "chase", look: peer, target };
  }
  if (isNear && (bar + slot) % 5 === 0) return { phrase, kind: "accent", look: anchor };
  const angle = (slot * 2 * Math.PI) / Math.max(1, count) + turned;
  return { phrase, kind: "orbit", look: anchor, target: ring(angle, bar % 2 ? 0.95 : 1.25) };
}
