/** Not built yet: a usage observation of one journey through the plaza. It records nothing so far. */
export interface PlazaJourney {
  mark(stage: string, result?: string): void;
  /** Ends the observation unfinished. */
  cancel(): void;
}

export function beginPlazaJourney(
  _journey: string,
  _entry: string,
  _options?: { target?: EventTarget; doc?: Document },
): PlazaJourney {
  return { mark() {}, cancel() {} };
}
