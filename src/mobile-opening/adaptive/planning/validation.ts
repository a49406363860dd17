import { geometryRevision } from "../contact-pose/room-floor.ts";
import { withPlanningSourceValidation } from "../planning-copy/actor-source.ts";
import type { Admitted } from "./action-context-port.ts";
import type { ActionAdmission, AdmissionValidation } from "./action-types.ts";
import { anchorsFor, surfaceCurrent, surfacesFor } from "./action-vocabulary.ts";
import type { AdmissionRecord, ContextState } from "./context-state.ts";

export const planOf = (given: Admitted): ActionAdmission => ("plan" in given ? given.plan : given);

export const recordOf = ({ records }: ContextState, given: object | null | undefined) =>
  given ? records.get(planOf(given as Admitted)) : undefined;

function staleness({ room }: ContextState, record: AdmissionRecord | undefined): string | null {
  if (!record) return "unowned-action-plan";
  const { id, source, world, surfaces } = record;
  if (source && !anchorsFor(room, id).includes(source)) return "target-not-in-current-room";
  if (room.actionGeometry !== world.geometry || geometryRevision(room) !== world.revision) {
    return "geometry-revision-changed";
  }
  const hasSurfaces = surfacesFor(id, source).every(
    (surface, at) =>
      surface === surfaces[at]?.surface &&
      surfaceCurrent(surface) &&
      surface.getRevision() === surfaces[at].revision,
  );
  if (!hasSurfaces) return "contact-surface-changed";
  return world.current() ? null : "planning-world-source-changed";
}

export function validate(
  state: ContextState,
  result: object | null | undefined,
  { phase = "approach" } = {},
): AdmissionValidation {
  const reason = withPlanningSourceValidation(
    () => state.owner.failure() ?? staleness(state, recordOf(state, result)),
  );
  if (!reason) return { status: "ready", cancel: false, replan: false, phase };
  const next =
    phase === "approach" ? "replan-before-continuing" : "retire-contact-through-existing-exit";
  return { status: "blocked", reason, cancel: true, replan: true, phase, next };
}

/** The refusal of `validate`, or null. */
export function staleIn(state: ContextState, result: object, phase: string) {
  const verdict = validate(state, result, { phase });
  return verdict.status === "ready" ? null : verdict;
}
