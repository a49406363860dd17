import type {
  EnvironmentActionState,
  EnvironmentEffect,
} from "../../commands/environment-effect.ts";
import { changed, type Host, visible } from "../../host/host.ts";
import { interruptForReach } from "../../host/interrupts.ts";
import { isSettled } from "../engine.ts";
import type { ResidentFrame } from "../engine-parts.ts";
import { adaptiveResident } from "./adaptive-resident.ts";
import {
  createEnvironmentReachSession,
  type EnvironmentReachSession,
} from "./presence-environment-action.ts";
import { armsOf } from "./reach-arm.ts";

/** The host's one reach for a thing in the room. */
export function createReachCommands(host: Host) {
  let session: EnvironmentReachSession | undefined;
  let last: EnvironmentActionState | undefined;

  function tell(state: EnvironmentActionState) {
    last = state;
    host.status.keep("presenceEnvironmentAction", state.phase);
    if (state.done) session = undefined;
  }

  function command(effect: EnvironmentEffect) {
    host.freeActivity.cancel();
    const resident = adaptiveResident(host);
    if (host.engine.bed.busy || !visible(host) || !isSettled(resident)) return null;
    host.catalogue.cancel();
    session?.cancel("replaced");
    const { getContext } = host.options;
    session = createEnvironmentReachSession({ ...resident, effect, getContext, onChange: tell });
    if (!session) return null;
    interruptForReach(host);
    changed(host);
    return session;
  }

  return {
    reaching: () => session !== undefined,
    cancel: (reason: string) => session?.cancel(reason),
    beforeTick: () => session?.beforeTick(),
    afterTick(dt: number, state: ResidentFrame) {
      if (session && !host.engine.bed.busy)
        tell(session.update({ dt, state, active: visible(host) }));
    },
    command,
    last: () => last,
    state: () => session?.snapshot() ?? last,
    isAvailable: () => isSettled(host.resident) && armsOf(host.resident.character).length > 0,
  };
}
