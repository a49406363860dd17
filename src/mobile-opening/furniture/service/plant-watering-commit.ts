import { passes } from "../../../lib/passes.ts";
import type { FurnitureAction } from "../world/furniture-action.ts";
import type { FurnitureSocialSession } from "./furniture-social-session.ts";
import {
  completedPlantWateringFact,
  ownedPlantWateringFact,
  type WateringFact,
  type WateringState,
} from "./plant-watering-intent.ts";
import { isOutcomeUnknown } from "./social-error.ts";
import type { FurnitureSocialReceipt } from "./social-wire.ts";

type Social = Pick<FurnitureSocialSession, "snapshot" | "waterRequest" | "water" | "resolveWater">;
type Status = "idle" | "recording" | "recorded" | "not-recorded" | "unknown" | "confirming";

export interface PlantWateringCommitOptions {
  action: FurnitureAction;
  /** The command is still this view's, and room and viewer are the same. */
  current(): boolean;
  social: Social | undefined;
  onChange?(): void;
}

export type PlantWateringCommit = ReturnType<typeof createPlantWateringCommit>;

const proves = (request: ReturnType<Social["waterRequest"]>, receipt?: FurnitureSocialReceipt) =>
  request?.status === "accepted" &&
  Boolean(request.clientRequestId) &&
  receipt?.operation === "plant.water" &&
  receipt.panel_id === request.panelId &&
  Number.isSafeInteger(receipt.revision) &&
  receipt.revision > 0;

/** Records a finished watering: at most one write and one lookup in all its life. It never throws. */
export function createPlantWateringCommit({
  action,
  current,
  social,
  onChange,
}: PlantWateringCommitOptions) {
  let status: Status = "idle";
  let submitted = false;
  let lookedUp = false;
  let disposed = false;
  let pending: Promise<void> | undefined;

  const isLive = () => !disposed && passes(current);

  function become(next: Status) {
    if (next === status || !isLive()) return;
    status = next;
    onChange?.();
  }

  /** The status is seen before the request leaves. */
  function begin(
    during: Status,
    work: () => Promise<Status>,
    onFailure: (error: unknown) => Status,
  ) {
    become(during);
    pending = Promise.resolve()
      .then(() => (isLive() ? work() : during))
      .catch(onFailure)
      .then(become);
  }

  function submit(service: Social, fact: WateringFact) {
    submitted = true;
    const write = async () => {
      const receipt = await service.water(fact);
      if (proves(service.waterRequest(fact), receipt)) return "recorded";
      return service.snapshot().unknown ? "unknown" : "not-recorded";
    };
    begin("recording", write, (error) => (isOutcomeUnknown(error) ? "unknown" : "not-recorded"));
  }

  function lookUp(service: Social, fact: WateringFact, clientRequestId: string) {
    lookedUp = true;
    const read = async () => {
      const receipt = await service.resolveWater(fact);
      const request = service.waterRequest(fact);
      return request?.clientRequestId === clientRequestId && proves(request, receipt)
        ? "recorded"
        : "unknown";
    };
    begin("confirming", read, () => "unknown");
  }

  function record(service: Social, fact: WateringFact) {
    const state = service.snapshot();
    if (!state.active || state.actionId !== action.id) return;
    const request = service.waterRequest(fact);
    if (submitted && proves(request, request?.receipt)) return become("recorded");
    if (state.pending) return;
    if (state.unknown) {
      const isOurs = submitted && request?.status === "unknown";
      if (isOurs && !lookedUp) lookUp(service, fact, request.clientRequestId);
    } else if (!submitted && state.authenticated && state.surface.available) submit(service, fact);
  }

  return {
    /** In every frame. Answers the last write or lookup. */
    update(state: WateringState | null, reported = state?.plantWatering) {
      const fact = ownedPlantWateringFact(action, state, reported);
      if (social && fact && completedPlantWateringFact(action, fact) && isLive())
        record(social, fact);
      return pending;
    },
    snapshot: () => ({ status, submitted }),
    dispose() {
      disposed = true;
    },
  };
}
