/** Turns a request into an admission. Nothing here moves the resident or changes a clip. */
import type { Vector3 } from "three";
import { presenceHumanMotion } from "../../../lib/game/human-motions.ts";
import { blocked, detailOf } from "../../body/pose/verdict.ts";
import { isFinitePoint } from "../../body/standing.ts";
import type { ContactAnchor } from "../contact-pose/anchors.ts";
import { geometryRevision } from "../contact-pose/room-floor.ts";
import { clonePlanningFacts } from "../planning-copy/presence-planning-plan.ts";
import { capturePlanningWorld } from "../planning-copy/presence-planning-world.ts";
import type {
  ActionAdmission,
  ActionRequest,
  PreparedPlan,
  Refusal,
  SolvedPlan,
} from "./action-types.ts";
import {
  anchorsFor,
  BASIC_ACTIONS,
  type FurnitureAction,
  furnitureAction,
  sourceOf,
  surfaceCurrent,
  surfacesFor,
} from "./action-vocabulary.ts";
import { bindContactPlan, resolveIsolated } from "./actor-lease.ts";
import { bedContact, handContacts } from "./contact-preflight.ts";
import type { ContextState } from "./context-state.ts";

type Answer = ActionAdmission | Refusal;
type OfferedPlan = PreparedPlan | Refusal | null | undefined;
/** Finds the plan of a furniture request that has passed the cheap gates. */
type Planner = (source: ContactAnchor) => SolvedPlan | OfferedPlan;

const RECEIPT_ONLY = ["tired", "stroll", "walk"];
/** Metres by which a resident may have moved since its plan was made. */
export const ORIGIN_TOLERANCE = 1e-7;

function remember(
  { room, records }: ContextState,
  admission: ActionAdmission,
  source: ContactAnchor | null = null,
): ActionAdmission {
  const { id, arrivalContinuation = null, contactPlan } = admission;
  records.set(admission, {
    id,
    source,
    arrivalContinuation: clonePlanningFacts(arrivalContinuation, { immutable: true }),
    producer: contactPlan?.binding.producer ?? null,
    world: capturePlanningWorld(room, source, { id }),
    surfaces: surfacesFor(id, source)
      .filter(surfaceCurrent)
      .map((surface) => ({ surface, revision: surface.getRevision() })),
    budgets: new Map(),
  });
  Object.freeze(admission.request);
  return Object.freeze(admission);
}

const admitOnFeet = (state: ContextState, request: ActionRequest, path: Vector3[] = []) =>
  remember(state, {
    status: "ready",
    id: request.id,
    anchor: null,
    path,
    contacts: ["feet"],
    execution: path.length ? "navigation" : "standing",
    geometryRevision: geometryRevision(state.room),
    request: { ...request, anchor: null },
  });

function admitWalk(state: ContextState, request: ActionRequest, from: Vector3): Answer {
  const { destination } = request;
  if (!isFinitePoint(from) || !isFinitePoint(destination)) {
    return blocked("invalid-walk-destination");
  }
  try {
    const path = state.room.graph?.route(from, destination);
    if (!path?.length) return blocked("no-safe-route");
    return admitOnFeet(state, { ...request, inPlace: false }, path);
  } catch {
    return blocked("route-query-failed");
  }
}

function admitStanding(state: ContextState, request: ActionRequest): Answer {
  if (request.anchor) return blocked("standing-motion-cannot-use-furniture-anchor");
  const clip = presenceHumanMotion(request.id)?.clip;
  if (clip && !(state.character.motionDuration?.(clip) > 0)) {
    return blocked("standing-motion-not-loaded");
  }
  return admitOnFeet(state, { ...request, inPlace: true });
}

function admitFurniture(
  state: ContextState,
  { id, contacts, reachTarget }: FurnitureAction,
  request: ActionRequest,
  from: Vector3,
  planner: Planner,
): Answer {
  const source = sourceOf(request.anchor);
  if (!source || !anchorsFor(state.room, id).includes(source)) {
    return blocked("target-not-in-current-room");
  }
  if (!isFinitePoint(from)) return blocked("missing-current-route-origin");
  if (!surfacesFor(id, source).every(surfaceCurrent)) {
    return blocked(id === "read" ? "missing-current-desktop" : "missing-current-contact-surface");
  }
  const plan = planner(source) ?? blocked("missing-environment-plan");
  if (plan.status !== "ready") return plan;

  const preflight = id === "read" ? handContacts : id === "sleep" ? bedContact : null;
  const contactPreflight = preflight?.(state, plan.anchor) ?? null;
  if (contactPreflight?.status === "blocked") {
    return blocked(contactPreflight.reason, {
      ...contactPreflight,
      geometryRevision: geometryRevision(state.room),
    });
  }
  const bound =
    "contactPlan" in plan
      ? plan
      : bindContactPlan(state, plan, { id, source, from, planningVersion: state.planningVersion });
  const admission: ActionAdmission = {
    ...bound,
    id,
    contacts: [...contacts],
    execution: "environment",
    reachTarget: reachTarget ?? null,
    contactPreflight,
    request: { ...request, anchor: bound.anchor },
  };
  return remember(state, admission, source);
}

function resolve(state: ContextState, request: ActionRequest, from: Vector3, planner: Planner) {
  const failure = state.owner.failure();
  if (failure) return blocked(failure);
  if (typeof request?.id !== "string") return blocked("invalid-action-request");
  const { id, anchor, destination } = request;
  // A tap on the floor names "idle", its pose on arrival: it must not pass for standing in place.
  if (destination && !anchor && (id === "idle" || id === "walk")) {
    return admitWalk(state, request, from);
  }
  if (presenceHumanMotion(id) || BASIC_ACTIONS.some((action) => action.id === id)) {
    return admitStanding(state, request);
  }
  const action = furnitureAction(id);
  if (action) return admitFurniture(state, action, request, from, planner);
  return anchor ? blocked("unknown-furniture-action") : null;
}

export function resolveRequest(
  state: ContextState,
  request: ActionRequest,
  from = state.character.root.position,
): Answer | null {
  return resolve(state, request, from, (source) => {
    try {
      return resolveIsolated(state, { ...request, anchor: source }, from);
    } catch (error) {
      return blocked("contact-plan-query-failed", { detail: detailOf(error) });
    }
  });
}

export function resolvePreparedRequest(
  state: ContextState,
  request: ActionRequest,
  from: Vector3 | undefined,
  plan: OfferedPlan,
): Answer | null {
  const origin = from ?? state.character.root.position;
  return resolve(state, request, origin, (source) => {
    if (plan?.status !== "ready") return plan;
    const geometry = source.poseGeometry ?? state.room.actionGeometry;
    if (sourceOf(plan.anchor) !== source || plan.anchor.poseGeometry !== geometry) {
      return blocked("prepared-plan-target-changed");
    }
    const facts = state.preparedFacts.get(plan);
    const isOwn = facts?.id === request.id && facts.source === source;
    if (!isOwn || facts.origin.distanceTo(origin) > ORIGIN_TOLERANCE) {
      return blocked("unowned-prepared-contact-plan");
    }
    return facts.world.current() ? plan : blocked("prepared-contact-source-changed");
  });
}

export function resolveExecutionReceipt(
  state: ContextState,
  request: ActionRequest,
  from?: Vector3,
): Answer {
  const answer = resolveRequest(state, request, from);
  if (answer) return answer;
  return RECEIPT_ONLY.includes(request.id)
    ? admitOnFeet(state, request)
    : blocked("unknown-execution-action");
}
