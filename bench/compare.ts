/**
 * A file `<topic>.bench.ts` in this folder exports a list of these as its default. What both sides
 * need is prepared in the file's body; each side does the same work once per call. An exported
 * `close` puts away what must not outlive the measurement.
 */
export interface Measurement {
  name: string;
  ours(): unknown;
  reference(): unknown;
  /** Untimed, after each side's turn: waits for what it left running. */
  settle?(): unknown;
}

/** In the same list: a time that has a limit instead of a reference. */
export interface LimitedTime {
  name: string;
  limitMs: number;
  /** Does the work once and tells the time in question. */
  measureMs(): Promise<number>;
}

const ROUNDS = 15;
/** Long enough to drown the clock's grain and short pauses. */
const ROUND_MS = 40;

/** Our time over the reference's: below 1 is better than the reference. */
export async function compare({ ours, reference, settle }: Measurement): Promise<number> {
  const calls = { ours: await callsPerRound(ours), reference: await callsPerRound(reference) };
  const ratios: number[] = [];
  // Both sides of a round meet the same state of the machine; the median drops the odd pause.
  for (let round = 0; round < ROUNDS; round += 1) {
    await settle?.();
    const our = await timePerCall(ours, calls.ours);
    await settle?.();
    const their = await timePerCall(reference, calls.reference);
    ratios.push(our / their);
  }
  return ratios.sort((a, b) => a - b)[ROUNDS >> 1];
}

/** Our time over its limit, in the median: up to 1 is within it. */
export async function compareWithLimit({ limitMs, measureMs }: LimitedTime): Promise<number> {
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) times.push(await measureMs());
  return times.sort((a, b) => a - b)[ROUNDS >> 1] / limitMs;
}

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
