/** The watering controller of the room that is prepared, and its place in the host's frame. */
import {
  createPresenceWatering,
  type QualifiedWatering,
} from "../../../adaptive/contact-pose/plant/presence-watering.ts";
import type { RoutineFrameState } from "../../../adaptive/routine/director-types.ts";
import type { StartupRun } from "../../admission/startup-run.ts";
import { changed, type Host, visible } from "../../host/host.ts";
import { createPropWarmup } from "../../resources/presence-warmup.ts";
import type { ResidentFrame } from "../engine-parts.ts";
import { type AdaptiveResident, adaptiveResident } from "./adaptive-resident.ts";

export function createHostWatering(host: Host) {
  let controller: QualifiedWatering<NonNullable<RoutineFrameState["requestToken"]>> | undefined;

  function dispose(): void {
    controller?.dispose();
    controller = undefined;
  }

  return {
    prepare(
      { context, signal }: StartupRun,
      { character, motion, room, figure }: AdaptiveResident,
    ) {
      dispose();
      controller = createPresenceWatering({
        character,
        motion,
        roomRoot: context.root,
        scene: context.scene,
        floorGeometry: room?.actionGeometry,
        navigationGraph: room?.graph,
        signal,
        enabled: host.options.viewport.dataset.presenceWatering !== "false",
        onChange: () => changed(host),
        dressProp: (can) => figure.shareLight(can),
        warmProp: createPropWarmup(context),
      });
      return controller.prepare();
    },
    restore: () => controller?.restore(),
    update(dt: number, state: ResidentFrame): void {
      const plan = adaptiveResident(host)?.director?.environmentPlan;
      controller?.update({
        dt,
        time: host.time,
        state,
        anchor: plan?.status === "ready" ? plan.anchor : null,
        active: visible(host) && !host.engine.bed.busy,
        reducedMotion: host.reducedMotion.matches,
      });
    },
    clear: (reason: string) => controller?.clear(reason),
    dispose,
    snapshot: () => controller?.snapshot(),
    /** Only of the request that the director is carrying out. */
    factAbout(key: string) {
      const fact = controller?.snapshot().fact;
      const isCurrent = fact?.requestToken === host.resident?.director?.actionRequest;
      return fact && isCurrent && fact.targetKey === String(key) ? fact : null;
    },
  };
}
