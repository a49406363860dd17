import { vi } from "vitest";

/** Real audio nodes on a clock that the test sets; what they would sound like can be rendered. */
export function offlineAudio(seconds = 1) {
  const context = new OfflineAudioContext(1, seconds * 24_000, 24_000);
  const clock = { currentTime: 0, state: "running" };
  Object.defineProperties(context, {
    currentTime: { get: () => clock.currentTime },
    state: { get: () => clock.state },
  });
  return {
    context,
    clock,
    ports: [() => context, () => context.destination] as const,
    oscillators: vi.spyOn(context, "createOscillator"),
    bufferSources: vi.spyOn(context, "createBufferSource"),
    render: async () => (await context.startRendering()).getChannelData(0),
  };
}
