import { expect, test } from "vitest";
import {
  createLoadingStageDiagnostics,
  type LoadingStageEvent,
} from "./loading-stage-diagnostics.ts";

test("a stage ends once, whatever observer and clock do, and spans never collide", () => {
  expect(createLoadingStageDiagnostics(undefined)).toBeUndefined();
  const events: LoadingStageEvent[] = [];
  const observer = (event: LoadingStageEvent) => {
    events.push(event);
    throw new Error("observer");
  };
  const backwards = [10, 4];
  const end = createLoadingStageDiagnostics(observer, () => backwards.shift()!)!.begin("parse", {
    bytes: 1,
  });
  createLoadingStageDiagnostics(observer, () => {
    throw new Error("clock");
  })!.begin("other");
  end(undefined, { bytes: 2 });
  end("failed");
  const span = events[0]!.span!;
  expect(events).toEqual([
    { stage: "parse", edge: "start", span, at: 10, bytes: 1 },
    { stage: "other", edge: "start", span: span + 1, at: 0 },
    { stage: "parse", edge: "end", span, at: 4, wallMs: 0, outcome: "ready", bytes: 2 },
  ]);
});
