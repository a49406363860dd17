import type { WebGLRenderer } from "three";

export interface DrawingBufferDiagnostics {
  suspended: boolean;
  /** Device pixels; 0 without a renderer. */
  width: number;
  height: number;
  colorBytesEstimate: number;
}

export interface DrawingBufferOwner {
  /** While true, the home's resize leaves the drawing buffer alone. */
  readonly suspended: boolean;
  readonly diagnostics: DrawingBufferDiagnostics;
  suspend(): void;
  /** Only ends the suspension; the next resize restores the size. */
  resume(): void;
}

/** Shrinks the renderer's buffer to one pixel while another screen has the display. */
export function createDrawingBufferOwner(
  getRenderer: () => Pick<WebGLRenderer, "domElement" | "setDrawingBufferSize"> | null | undefined,
): DrawingBufferOwner {
  let suspended = false;
  return {
    get suspended() {
      return suspended;
    },
    get diagnostics() {
      const { width = 0, height = 0 } = getRenderer()?.domElement ?? {};
      return { suspended, width, height, colorBytesEstimate: width * height * 4 };
    },
    suspend() {
      suspended = true;
      getRenderer()?.setDrawingBufferSize(1, 1, 1);
    },
    resume() {
      suspended = false;
    },
  };
}
