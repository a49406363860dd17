import type { Point } from "../../lib/plane.ts";

/** A line for the display to animate. */
export interface AnalysisTrace {
  points: readonly Point[];
  /** Metres above the floor. */
  height: number;
  /** Brightness at each point. */
  energy: number[];
  /** From 0 to below 1: where in its cycle the animation starts. */
  phase: number;
  role?: "primary" | "secondary";
}

export interface ActivityField {
  /** Every cell of the grid, shown or not. */
  points: Point[];
  /** From 0, still, to 1, busy. */
  values: number[];
  /** Three cells a triangle. */
  indices: number[];
}

export interface FloorPlanAnalysis {
  mode: "flow" | "air" | "activity";
  traces: AnalysisTrace[];
  field?: ActivityField;
  source: Point | null;
  targets: Point[];
  /** Why there is nothing to show; empty otherwise. */
  reason: string;
  cells: number;
  /** What the user should know before believing the picture. */
  assumptions: readonly string[];
}

export const NO_ENTRANCE = "户型未提供有效入口";

/** For air and activity: cells may lie close to the walls, and straight lines closer still. */
export const FINE_CLEARANCE = { cell: 0.025, line: 0.015 };

export const failure = (mode: FloorPlanAnalysis["mode"], reason: string): FloorPlanAnalysis => ({
  mode,
  traces: [],
  source: null,
  targets: [],
  reason,
  cells: 0,
  assumptions: [],
});
