import { expect, test, vi } from "vitest";
import { createOpeningRevealDiagnostics } from "./reveal-diagnostics.ts";

function setUp() {
  let time = 0;
  const document = Object.assign(new EventTarget(), { hidden: false }) as unknown as Document;
  const onChange = vi.fn(() => {
    throw new Error("must not reach the load");
  });
  const diagnostics = createOpeningRevealDiagnostics({
    enabled: true,
    document,
    events: new EventTarget(),
    now: () => ++time,
    onChange,
  })!;
  return { diagnostics, document, onChange };
}

test("records the current load's boundaries and ignores what belongs to none", () => {
  const { diagnostics, onChange } = setUp();
  diagnostics.begin(1);
  diagnostics.begin(2);
  for (const phase of ["model", "model", "decode", "model"] as const) {
    diagnostics.stage(2, "entry", phase);
  }
  diagnostics.stage(1, "gpu", "upload");
  diagnostics.stage(2, "room", "upload" as never);
  diagnostics.mark(2, "accepted-frame-submitted", { frame: 12 });
  expect(diagnostics.snapshot(1)).toBeNull();
  const snapshot = diagnostics.snapshot(2)!;
  expect(snapshot.loadStages.map(({ phase }) => phase)).toEqual(["model", "decode", "model"]);
  expect(snapshot).toMatchObject({ acceptedFrame: 12, canvasUnhiddenAt: null, hidden: false });
  expect(snapshot.acceptedFrameSubmittedAt).toBeGreaterThan(snapshot.loadStages[2].at);
  expect(onChange).toHaveBeenCalledTimes(6);
});

test("keeps the latest records within bounds", () => {
  const { diagnostics, document } = setUp();
  diagnostics.begin(1);
  for (let count = 0; count < 97; count++) {
    diagnostics.stage(1, "entry", count % 2 ? "decode" : "model");
  }
  for (let count = 0; count < 20; count++) document.dispatchEvent(new Event("visibilitychange"));
  const { loadStages, loadStageDropped, visibilityHistory } = diagnostics.snapshot(1)!;
  expect([loadStages.length, loadStageDropped, visibilityHistory.length]).toEqual([96, 1, 16]);
  expect([loadStages[95].phase, visibilityHistory[0].event]).toEqual(["model", "visibilitychange"]);
});

test("costs nothing unless asked for", () => {
  const now = vi.fn();
  const page = new EventTarget() as Document;
  expect(createOpeningRevealDiagnostics({ document: page, events: page, now })).toBeNull();
  expect(now).not.toHaveBeenCalled();
});
