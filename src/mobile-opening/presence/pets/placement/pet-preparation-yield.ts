import { abortError } from "../../../../lib/abort.ts";
import {
  createResourcePreparationYield,
  type PacedYieldOptions,
  untilAborted,
  type Yield,
} from "../../../../lib/yielding.ts";

/** A minimised window draws no frames; the work goes on after this while. */
const FRAME_FALLBACK_MS = 50;

/** Yields a task at every call, and first waits for a frame when the frame's budget is spent. */
export function createPetPreparationYield({
  current,
  ...pace
}: PacedYieldOptions & { current?(): boolean } = {}) {
  const counts = { frameWaits: 0, frameFallbacks: 0, taskYields: 0 };

  const waitForFrame: Yield = (signal) =>
    untilAborted(signal, (done) => {
      counts.frameWaits += 1;
      const frame = requestAnimationFrame(done);
      const timer = setTimeout(() => {
        counts.frameFallbacks += 1;
        done();
      }, FRAME_FALLBACK_MS);
      return () => {
        cancelAnimationFrame(frame);
        clearTimeout(timer);
      };
    });
  const yieldOnce = createResourcePreparationYield({
    ...pace,
    yieldFrame: (signal) => typeof requestAnimationFrame === "function" && waitForFrame(signal),
  });

  function check(signal?: AbortSignal | null): void {
    signal?.throwIfAborted();
    if (current?.() === false) throw abortError("Pet preparation owner changed");
  }

  const yieldChecked: Yield = async (signal) => {
    check(signal);
    await yieldOnce(signal);
    check(signal);
    counts.taskYields += 1;
  };
  return Object.assign(yieldChecked, { diagnostics: counts as Readonly<typeof counts> });
}
