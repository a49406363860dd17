interface Line {
  /** One hyphenated word that begins with its subject, as in "room-first-draw". */
  name: string;
  /** The largest ratio that passes. */
  atMost: number;
  /** Of how many runs the median is taken; 15 unless given. */
  rounds?: number;
}

/** Each side does the same work once per call; the ratio is that of their times. */
export interface Measurement extends Line {
  ours(): unknown;
  reference(): unknown;
  /** Untimed, after each side's turn: waits for what it left running. */
  settle?(): unknown;
}

/**
 * A figure that the line works out itself: a time over its budget, a length over the shortest, or what a
 * phone takes where the name ends in "ms".
 */
export interface OwnRatio extends Line {
  /** Does the work once. */
  ratio(): number | Promise<number>;
}

/**
 * A file `<topic>.bench.ts` in this folder exports a list of these as its default. What they need is
 * prepared in the file's body; an exported `close` puts away what must not outlive the measurement.
 */
export type BenchLine = Measurement | OwnRatio;

const ROUNDS = 15;
/** Long enough to drown the clock's grain and short pauses. */
const ROUND_MS = 40;

export const measure = (line: BenchLine) => ("ratio" in line ? repeat(line) : compare(line));

/** Our time over the reference's: below 1 is better than the reference. */
async function compare({ ours, reference, settle, rounds = ROUNDS }: Measurement): Promise<number> {
  const calls = { ours: await callsPerRound(ours), reference: await callsPerRound(reference) };
  const ratios: number[] = [];
  // Both sides of a round meet the same state of the machine; the median drops the odd pause.
  for (let round = 0; round < rounds; round += 1) {
    await settle?.();
    const our = await timePerCall(ours, calls.ours);
    await settle?.();
    const their = await timePerCall(reference, calls.reference);
    ratios.push(our / their);
  }
  return median(ratios);
}

async function repeat({ ratio, rounds = ROUNDS }: OwnRatio): Promise<number> {
  const ratios: number[] = [];
  for (let round = 0; round < rounds; round += 1) ratios.push(await ratio());
  return median(ratios);
}

/**
 * For the longest piece of some work. A virtual machine takes memory back that rests, and whatever touches
 * it again stands still for 5 to 40 ms, each time in another place; a collector's pause waits for threads
 * that have no processor. What the code always makes long is long in each trial; what it does only now
 * and then may be missed.
 */
export async function leastOfThree(trial: () => Promise<number>): Promise<number> {
  return Math.min(await trial(), await trial(), await trial());
}

export const median = (values: readonly number[]) =>
  [...values].sort((a, b) => a - b)[values.length >> 1];

/** Warms the code up on the way. */
async function callsPerRound(work: () => unknown): Promise<number> {
  let calls = 1;
  while ((await timePerCall(work, calls)) * calls < ROUND_MS) calls *= 2;
  return calls;
}

async function timePerCall(work: () => unknown, calls: number): Promise<number> {
  const start = performance.now();
  for (let call = 0; call < calls; call += 1) {
    const result = work();
    if (result instanceof Promise) await result;
  }
  return (performance.now() - start) / calls;
}
