export interface BrushWidth {
  id: "fine" | "medium" | "coarse";
  label: string;
  /** A fraction of the shorter side of the wall's texture. */
  width: number;
}

export const GRAFFITI_BRUSH_WIDTHS: readonly Readonly<BrushWidth>[] = Object.freeze([
  Object.freeze({ id: "fine", label: "细", width: 0.006 }),
  Object.freeze({ id: "medium", label: "中", width: 0.012 }),
  Object.freeze({ id: "coarse", label: "粗", width: 0.024 }),
]);

export const DEFAULT_GRAFFITI_BRUSH_WIDTH = GRAFFITI_BRUSH_WIDTHS[1];

export function nextGraffitiBrushWidth(width: number): Readonly<BrushWidth> {
  const at = GRAFFITI_BRUSH_WIDTHS.findIndex((brush) => brush.width === width);
  if (at < 0) return DEFAULT_GRAFFITI_BRUSH_WIDTH;
  return GRAFFITI_BRUSH_WIDTHS[(at + 1) % GRAFFITI_BRUSH_WIDTHS.length];
}
