import { isAbortError, type LinkedAbort, linkAbort } from "../../../lib/abort.ts";
import { passes } from "../../../lib/passes.ts";
import {
  type CameraTargetRequest,
  prepareCameraTargetGeometry,
} from "../camera/camera-geometry.ts";
import type { PanelError } from "../panel/panel-records.ts";
import { errorText } from "../panel/panel-status.ts";

export interface ContactFocusState {
  status: "idle" | "pending" | "ready" | "error";
  error?: string;
}

/** Indexes the furniture off the frame, before it is looked at closely. A stale result makes it idle again. */
export function createContactFocusPreparation(options: {
  onReady(): void;
  onState(state: ContactFocusState): void;
}) {
  let state: ContactFocusState = { status: "idle" };
  let work: LinkedAbort | undefined;
  let check = () => {};

  function become(next: ContactFocusState) {
    if (next.status === state.status) return;
    state = next;
    options.onState(next);
  }

  function cancel() {
    work?.abort();
    work = undefined;
    if (state.status !== "error") become({ status: "idle" });
  }

  return {
    async start(request: CameraTargetRequest) {
      const own = linkAbort(request.signal);
      work = own;
      become({ status: "pending" });
      try {
        ({ check } = await prepareCameraTargetGeometry({ ...request, signal: own.signal }));
        if (work !== own) return;
        become({ status: "ready" });
        options.onReady();
      } catch (error) {
        if (work !== own) return;
        become(
          isAbortError(error)
            ? { status: "idle" }
            : { status: "error", error: errorText(error as PanelError) },
        );
      } finally {
        own.release();
      }
    },
    snapshot: () => state,
    takeReady(): boolean {
      if (state.status !== "ready") return false;
      if (passes(check)) return true;
      cancel();
      return false;
    },
    cancel,
  };
}
