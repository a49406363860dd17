/** Animation frames that come when the test says so. */
export function handFrames() {
  const waiting = new Map<number, (now: number) => void>();
  let handles = 0;
  let now = 0;
  return {
    waiting,
    request: (tick: (now: number) => void) => waiting.set(++handles, tick) && handles,
    cancel: (handle: number) => void waiting.delete(handle),
    /** Lets so many seconds pass, in frames of 50 ms. */
    run(seconds: number) {
      for (let frame = 0; frame < Math.round(seconds * 20); frame++) {
        now += 50;
        const due = [...waiting.values()];
        waiting.clear();
        for (const tick of due) tick(now);
      }
    },
  };
}
