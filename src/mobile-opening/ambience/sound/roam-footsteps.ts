import { roomSoundEnabled } from "../../../lib/room-sound.ts";
import type { FloorMaterial } from "../../presence/sound-frames.ts";
import { createFootstepBank, type FootstepDiagnostics } from "./footstep-bank.ts";
import { createFootstepCadence } from "./footstep-cadence.ts";
import { openMaster } from "./sound-engine.ts";

export interface RoamFootstepsOptions {
  hidden?(): boolean;
  onState?(diagnostics: FootstepDiagnostics): void;
  Context?: typeof AudioContext;
}

/** Footsteps with an audio engine of their own, for a view that has no soundscape. */
export function createRoamFootsteps(options: RoamFootstepsOptions = {}) {
  const { hidden = () => document.hidden, Context = globalThis.AudioContext, onState } = options;
  let engine: ReturnType<typeof openMaster> | undefined;
  let active = false;
  let disposed = false;
  const audible = () => roomSoundEnabled() && !hidden();
  const bank = createFootstepBank({
    context: () => engine?.context,
    output: () => engine?.master,
    allowed: () => active && audible(),
    onState,
  });
  const cadence = createFootstepCadence(bank.step);

  function stop() {
    cadence.reset();
    bank.stop();
  }

  return {
    async unlock(material: FloorMaterial = "wood") {
      if (!Context || disposed || !audible()) return;
      active = true;
      try {
        engine ??= openMaster(Context, 1);
        await engine.context.resume();
        await bank.warm(material);
      } catch {
        // A device without sound still walks.
      }
    },
    advance: cadence.advance,
    stop,
    pause() {
      active = false;
      stop();
      engine?.context.suspend().catch(() => {});
    },
    dispose() {
      active = false;
      disposed = true;
      bank.dispose();
      engine?.context.close().catch(() => {});
      engine = undefined;
    },
    get diagnostics() {
      return bank.diagnostics;
    },
  };
}
