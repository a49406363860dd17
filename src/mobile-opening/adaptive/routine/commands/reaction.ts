/** The wave that answers a tap. It rides on the running activity and has no session of its own. */
import { type Director, resolveRequest, staleReason } from "../director-state.ts";
import { ownerRefusal, retirement } from "../retirement.ts";
import { automaticIdle, setDesired } from "../sessions/requests.ts";
import { standsFree } from "../sessions/session-records.ts";

const WAVE_SECONDS = 2.2;
const UNOCCUPIED = ["idle", "idleLook", "stroll", "tired"];

function isUnoccupied(director: Director): boolean {
  const { execution, current } = director;
  const busy =
    director.reaction ||
    director.reducedMotion ||
    director.companion ||
    director.manualPreparation ||
    director.scheduledPreparation ||
    director.routePreparation ||
    director.request ||
    execution.headingTurn ||
    execution.walkRecovery ||
    execution.blocked;
  return !busy && standsFree(execution) && UNOCCUPIED.includes(current?.id ?? "");
}

export function react(director: Director, live: () => unknown = () => true): boolean {
  if (!isUnoccupied(director) || !live() || ownerRefusal(director)) return false;
  const plan = resolveRequest(director, { id: "wave", inPlace: true, automatic: true });
  if (plan?.status !== "ready" || staleReason(director, plan, "free")) return false;

  const { _session, label, requestToken } = director.current!;
  if (_session.terminal) {
    // An ended session has no sampler. Adopting the grounded pose would end the new one too.
    setDesired(director, { ...automaticIdle(label), requestToken });
    director.begin({ groundedContinuation: true });
    if (retirement(director) || director.execution.blocked) return false;
  }
  const owner = director.current!;
  if (owner._session.terminal) return false;
  director.micro.cancel("reaction");
  const { actionRequest: request, root, clock } = director;
  director.reaction = {
    owner,
    request,
    parent: root.parent,
    plan,
    live,
    until: clock + WAVE_SECONDS,
  };
  return true;
}

export function endLapsedReaction(director: Director): void {
  const { reaction } = director;
  if (!reaction) return;
  const lasts =
    director.clock < reaction.until &&
    reaction.owner === director.current &&
    reaction.request === director.actionRequest &&
    reaction.parent === director.root.parent &&
    !director.character.disposed &&
    !director.execution.grounding &&
    reaction.live() &&
    !staleReason(director, reaction.plan, "free");
  if (!lasts) director.reaction = null;
}
