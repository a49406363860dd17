import type { Vector3 } from "three";
import type { PlantWateringFact } from "../../room-model/action-request.ts";

/** What a furniture panel knows of its command. Nothing here commands the resident. */

export {
  createFurnitureActionProgress,
  type FurnitureActionProgress,
} from "./furniture-action-progress.ts";
export {
  type FurnitureCommandStatus,
  furnitureCommandAvailability,
} from "./furniture-command-availability.ts";
export { type FurnitureActionRecipe, furnitureActionRecipe } from "./furniture-recipes.ts";

/** Stands for one admitted command; compare it by identity. */
interface Token {
  readonly sessionId?: string | null;
}

/** A director's refusal of a route, or its retirement of a contact. */
export interface FailureEvent {
  targetKey?: string | null;
  id?: string;
  requestToken?: Token | null;
  reason?: string | null;
  phase?: string | null;
  retryable?: boolean | null;
}

export interface ManualFurnitureRequest {
  id: string;
  key: string;
  requestToken?: Token | null;
  sessionId?: string | null;
  preparationToken?: object;
  preparationStatus?: "preparing" | "prepared" | "commanded" | "rejected";
  preparationReason?: string | null;
  preparationFailure?: { stage?: string | null; reason?: string; retryable?: boolean | null };
  /** The director's last failures before this request, which therefore aren't its own. */
  initialRejection?: FailureEvent | null;
  initialRetirement?: FailureEvent | null;
}

interface Session {
  sessionId: string;
  terminal?: boolean;
  outcome?: { kind: string } | null;
  phase?: string;
  reason?: string | null;
  status?: string;
}

interface FrameState {
  requestToken?: Token | null;
  phase?: string;
  id?: string;
  moving?: boolean;
  session?: Session | null;
}

export interface FurnitureActionState {
  /** Whether the request still has the resident. */
  owned: boolean;
  requestToken: Token | null;
  preparationToken?: object;
  status: "preparing" | "rejected" | "blocked" | "ended" | "contact" | "pending";
  phase?: string;
  reason?: string | null;
  stage?: string | null;
  retryable?: boolean | null;
  sessionId?: string;
  terminal?: boolean;
  outcome?: Session["outcome"];
  /** These two are from the legacy driver only. */
  place?: Vector3;
  plantWatering?: PlantWateringFact | null;
}

export interface FurnitureActionInputs {
  key: string | number;
  request?: ManualFurnitureRequest | null;
  state?: FrameState | null;
  retirement?: FailureEvent | null;
  rejection?: FailureEvent | null;
}

type Progress = Omit<FurnitureActionState, "owned" | "requestToken">;

function preparationProgress(request: ManualFurnitureRequest): Progress | null {
  const { preparationToken, preparationStatus: status, preparationFailure: failure } = request;
  if (!preparationToken) return null;
  if (status === "preparing") return { preparationToken, status, phase: "preparing" };
  if (status !== "rejected") return null;
  return {
    preparationToken,
    status,
    phase: "free",
    reason: request.preparationReason,
    stage: failure?.stage ?? "preparation",
    retryable: failure?.retryable ?? null,
  };
}

function sessionProgress(request: ManualFurnitureRequest, state?: FrameState | null) {
  const session = state?.session;
  const sessionId = request.sessionId ?? request.requestToken?.sessionId;
  if (!session || session.sessionId !== sessionId) return null;
  const { terminal, outcome, reason } = session;
  if (!terminal && session.status !== "blocked") return null;
  const hasFailed = outcome?.kind === "rejected" || outcome?.kind === "owner-retired";
  const ending = hasFailed ? "rejected" : "ended";
  const status: Progress["status"] = terminal ? ending : "blocked";
  return { sessionId, terminal, outcome, phase: state.phase ?? session.phase, reason, status };
}

function failureProgress(
  request: ManualFurnitureRequest,
  { state, rejection, retirement }: FurnitureActionInputs,
): Progress | null {
  const token = request.requestToken;
  const isOwn = (event: FailureEvent | null | undefined, initial: unknown): event is FailureEvent =>
    event !== initial &&
    event?.targetKey === request.key &&
    event.id === request.id &&
    (!token || event.requestToken === token);
  const failed = (event: FailureEvent, stage: string): Progress => ({
    status: "rejected",
    phase: state?.phase ?? "pending",
    reason: event.reason,
    stage: event.phase ?? stage,
    retryable: event.retryable ?? null,
  });
  if (token && isOwn(rejection, request.initialRejection)) return failed(rejection, "preparation");
  return isOwn(retirement, request.initialRetirement) ? failed(retirement, "contact") : null;
}

/** One request as the panel of `key` sees it; null when it is for other furniture. */
export function furnitureActionState(inputs: FurnitureActionInputs): FurnitureActionState | null {
  const { key, request, state } = inputs;
  if (!request || request.key !== String(key)) return null;
  const preparation = preparationProgress(request);
  if (preparation) return { owned: true, requestToken: null, ...preparation };

  const { requestToken = null, preparationToken } = request;
  const owned = !requestToken || state?.requestToken === requestToken;
  const owner = { owned, requestToken, ...(preparationToken && { preparationToken }) };
  const end = sessionProgress(request, state) ?? failureProgress(request, inputs);
  if (end) return { ...owner, ...end };
  const isInContact =
    owned && state?.phase === "contact" && state.id === request.id && !state.moving;
  return {
    ...owner,
    status: isInContact ? "contact" : "pending",
    phase: state?.phase ?? "pending",
  };
}
