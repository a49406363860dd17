import type { Page } from "playwright";

export type Tapped = Window & { taps?: AnalyserNode[] };

/** Listens to whatever reaches a loudspeaker. Runs in the page. */
export function tapOutputs() {
  const taps: AnalyserNode[] = [];
  (window as Tapped).taps = taps;
  const connect = AudioNode.prototype.connect as (this: AudioNode, to: AudioNode) => AudioNode;
  AudioNode.prototype.connect = function (this: AudioNode, to: AudioNode) {
    if (to === this.context.destination)
      taps.push(connect.call(this, this.context.createAnalyser()) as AnalyserNode);
    return connect.call(this, to);
  } as never;
}

/** How many of the page's outputs carry sound. A suspended one keeps its last samples, but plays none. */
export const sounding = (page: Page) =>
  page.evaluate(
    () =>
      (window as Tapped).taps!.filter((tap) => {
        const samples = new Float32Array(tap.fftSize);
        tap.getFloatTimeDomainData(samples);
        return (
          tap.context.state === "running" && samples.some((sample) => Math.abs(sample) > 0.001)
        );
      }).length,
  );
