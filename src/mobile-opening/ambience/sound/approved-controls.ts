// Not built yet: the sounds of buttons and switches.

export interface ApprovedControlsOptions {
  document: Document;
  emit(cue: string, event: Event): void;
  warm(event: Event): void;
  inScope(node: Element): boolean;
}

/** Returns what detaches the listeners. */
export function bindApprovedControls(_options: ApprovedControlsOptions): () => void {
  return () => {};
}
