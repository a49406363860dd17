import type { ExpressionFrame } from "./expression-timing.ts";

/** Damps the cheerful expressions for a face on which they would look startled. */
export function calibrateExpression(frame: ExpressionFrame, characterId: string): ExpressionFrame {
  const cheerful = frame.selected === "happy" || frame.selected === "greeting";
  if (!cheerful || characterId !== "nitro-preview") return frame;
  return { ...frame, brow: frame.brow * 0.65, jaw: frame.jaw * 0.3 };
}
