/** Stops a source now. Older WebKit throws for one that was given its end already. */
export function stopSource(source: AudioScheduledSourceNode): void {
  try {
    source.stop();
  } catch {
    // It is disconnected next, which silences it as well.
  }
}
