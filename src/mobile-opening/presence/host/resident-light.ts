import { Color, type Object3D } from "three";
import {
  type CharacterLightingSample,
  type CharacterLightUniforms,
  createCharacterLightingSample,
  sampleCharacterLighting,
  writeCharacterLight,
} from "../../../lib/game/character-lighting.ts";
import type { StageFrame } from "../../../lib/game/motion/motion-definition.ts";
import {
  syncRoomCharacterLighting,
  turnCharacterLighting,
} from "../../room-files/room-light-rig.ts";
import {
  createPresenceLighting,
  type PresenceLightingDiagnostics,
} from "../../scene/light/presence-lighting.ts";
import type { PresenceContext } from "../presence-context.ts";
import type { Figure } from "./figure.ts";
import { type Host, lightingPosition } from "./host.ts";
import type { PresenceStatus } from "./status.ts";

const REPORT_INTERVAL_MS = 500;

const tint = new Color();

function lightStage({ characterKey, characterFill }: CharacterLightUniforms, stage: StageFrame) {
  characterKey.value.lerp(tint.set(stage.colours[0]), 0.42);
  characterKey.value.multiplyScalar(0.75 + 0.55 * stage.light);
  characterFill.value.lerp(tint.set(stage.colours[1]), 0.32);
}

function report(status: PresenceStatus, probe: PresenceLightingDiagnostics) {
  status.keep("presenceLightSource", probe.source);
  status.keep("presenceLightLuminance", probe.probeLuminance?.toFixed(3) ?? "");
  status.keep("presenceLightGain", probe.gain.toFixed(3));
  status.keep("presenceLightProbes", probe.probes);
  status.keep("presenceLightRays", probe.rays);
  status.keep("presenceLightSamples", probe.samples);
  status.keep("presenceLightTextureReads", probe.textureReads);
  status.keep("presenceLightTextureFailures", probe.textureFailures);
  status.keep("presenceLightProbeCpuMs", probe.probeCpuMs.toFixed(2));
  status.keep("presenceLightMaxRayMs", probe.maxRayMs.toFixed(2));
}

/** Lights a figure by the hour, by the baked room around it and by that room's lamps. */
export function createResidentLight(
  { options, status }: Pick<Host, "options" | "status">,
  room: Object3D,
  { character: { root }, light }: Figure,
) {
  const probe = createPresenceLighting(room, { onUpdate: options.draw });
  const base = createCharacterLightingSample();
  const rig = { publish: false, requestRender: options.draw };
  let last: CharacterLightingSample | undefined;
  let reportedAt = -Infinity;

  return {
    /** The light of the last draw, without a dance's colours. */
    get last() {
      return last;
    },
    update(context: PresenceContext, stage: StageFrame | undefined) {
      const now = performance.now();
      const due = now - reportedAt >= REPORT_INTERVAL_MS;
      // The rig writes to the viewport itself, so only the owner lets it.
      rig.publish = due && options.hostRole !== "visitor";
      sampleCharacterLighting(lightingPosition(options), base);
      last = probe.update(root.position, base, context.lighting);
      syncRoomCharacterLighting(last, context, root, rig);
      turnCharacterLighting(last, root);
      writeCharacterLight(light, last);
      if (stage) lightStage(light, stage);
      if (!due) return;
      reportedAt = now;
      report(status, probe.diagnostics);
    },
    dispose: () => probe.dispose(),
  };
}

export type ResidentLight = ReturnType<typeof createResidentLight>;
