/**
 * How motions are written down. A move has a line for each part of the body that it uses. The words
 * of a line are spread evenly over the move's beats, the first on its first beat, and each says where
 * that part has arrived by then: "." stays as it was, "_" passes on toward the next word.
 */

/**
 * Lines of numbers, with what a mirror does to their sign. Lengths are centimetres, angles degrees,
 * and whatever has a side counts toward the dancer's left.
 */
const MIRROR_SIGNS = {
  /** The whole body's heading; feet that step are put down in it. */
  face: -1,
  /** The hips: sideways, downward, and turned. */
  sway: -1,
  dip: 1,
  hip: -1,
  /** How deep the knees give on every beat. */
  bounce: 1,
  /** The chest: turned, bent sideways and bent forward. */
  twist: -1,
  lean: -1,
  bow: 1,
  /** The head, in the same three ways. */
  look: -1,
  tilt: -1,
  nod: 1,
  /** The shoulders: both up, and one up with the other down. */
  shrug: 1,
  rock: -1,
} as const;

export type NumberLine = keyof typeof MIRROR_SIGNS;
export const NUMBER_LINES = Object.keys(MIRROR_SIGNS) as NumberLine[];

/** Words for `feet` and `arms` are "left/right", or one word for both. */
export type Lines = Partial<Record<NumberLine | "feet" | "arms", string>>;

export interface Move extends Lines {
  beats: number;
}

export interface Choreography {
  moves: Move[];
  /** From 0, flowing through its poses, to 1, darting to each and holding it. */
  snap: number;
}

/** A dance whose music follows it, and that therefore sets the tempo. */
export interface ScoredDance extends Choreography {
  bpm: number;
}

export interface Key<Value> {
  beat: number;
  value: Value;
}

const mapWords = (line: string, change: (word: string) => string) =>
  line.split(" ").map(change).join(" ");

export const move = (beats: number, lines: Lines): Move => ({ beats, ...lines });

/** The same move to the other side. */
export function mirror(original: Move): Move {
  const mirrored = { ...original };
  for (const name of ["feet", "arms"] as const) {
    mirrored[name] &&= mapWords(mirrored[name], (word) => word.split("/").reverse().join("/"));
  }
  for (const name of NUMBER_LINES) {
    mirrored[name] &&= mapWords(mirrored[name], (word) =>
      /\d/.test(word) ? `${MIRROR_SIGNS[name] * Number(word)}` : word,
    );
  }
  return mirrored;
}

/** A move to the left, then to the right. */
export const bothWays = (original: Move): Move[] => [original, mirror(original)];

export const beatsOf = (moves: readonly Move[]) => moves.reduce((sum, { beats }) => sum + beats, 0);

/** One line through all moves. A move without that line rests in `resting` on every beat. */
export function wordsOf(moves: readonly Move[], name: keyof Lines, resting: string): Key<string>[] {
  return moves.flatMap(({ beats, [name]: line = resting }, index) => {
    const start = beatsOf(moves.slice(0, index));
    const written = line.split(" ");
    const words = written.length > 1 ? written : Array<string>(Math.ceil(beats)).fill(line);
    return words.map((value, at) => ({ beat: start + (at * beats) / words.length, value }));
  });
}

/** One side's share of words for both. */
export function sideOf(words: readonly Key<string>[], side: number): Key<string>[] {
  return words.map(({ beat, value }) => ({ beat, value: value.split("/").at(-side)! }));
}

/** The words' meanings, with "." repeating the one before and "_" left out. */
export function readWords<Value>(
  words: readonly Key<string>[],
  read: (word: string, beat: number) => Value,
): Key<Value>[] {
  const keys: Key<Value>[] = [];
  const written = words.filter(({ value }) => value !== "_");
  // A motion is a loop: what its first word keeps is what its last one set.
  const last = written.findLast(({ value }) => value !== ".")!;
  for (const { beat, value } of written) {
    const kept = () => keys.at(-1)?.value ?? read(last.value, last.beat);
    keys.push({ beat, value: value === "." ? kept() : read(value, beat) });
  }
  return keys;
}

export function lookUp<Value>(table: Record<string, Value>, word: string): Value {
  if (!Object.hasOwn(table, word)) throw new Error(`No pose is called "${word}"`);
  return table[word];
}
