/** What a refusal leaves behind, so that the visitor hears of it once and leisure doesn't insist. */

import type { ContactAnchor } from "../../contact-pose/anchors.ts";
import { sourceOf, surfacesFor } from "../../planning/action-vocabulary.ts";
import type { RejectedContact } from "../director-state.ts";
import { type Director, geometryRevision, openSessionOf } from "../director-state.ts";
import type { RoutineRequest } from "../director-types.ts";
import type { Finding } from "../ports.ts";
import { copiesOf } from "./session-values.ts";

const REJECTED_CONTACTS_KEPT = 32;
const REJECTED_STANDING_ACTIONS_KEPT = 24;
/** A refused standing action is left alone for so many seconds, within so many metres. */
const STANDING_BAR = { seconds: 60, radius: 0.35 };

export function rejectAction(director: Director, refusal: Finding, phase: string): void {
  const reason = refusal.reason ?? "no-route";
  const record = openSessionOf(director);
  if (record) {
    record.pendingOutcome = { kind: "rejected", reason };
    director.sessions.blocked(record, refusal.kind ?? "plan-stale", reason);
  }
  const { current, actionRequest: token, rejectedRequests } = director;
  if (!current?.manual || current.anchor?.key == null) return;
  if (!token || current.requestToken !== token || rejectedRequests.has(token)) return;
  rejectedRequests.add(token);
  director.actionRejection = Object.freeze({
    requestToken: token,
    id: current.id,
    targetKey: String(current.anchor.key),
    status: "blocked",
    reason,
    phase,
    geometryRevision: geometryRevision(director),
    ...copiesOf(refusal, "firstCollision", "continuity", "walkCause"),
  });
}

function contactOf(director: Director, id: string, anchor: ContactAnchor): RejectedContact {
  const target = sourceOf(anchor);
  return { target, id, revision: geometryRevision(director), surfaces: surfacesFor(id, target) };
}

const sameContact = (a: RejectedContact, b: RejectedContact) =>
  a.target === b.target &&
  a.id === b.id &&
  a.revision === b.revision &&
  a.surfaces.every((surface, at) => surface === b.surfaces[at]);

export function forgetRejectedContact(director: Director, id: string, anchor: ContactAnchor): void {
  if (!director.rejectedContacts.length) return;
  const contact = contactOf(director, id, anchor);
  director.rejectedContacts = director.rejectedContacts.filter((it) => !sameContact(it, contact));
}

export function rememberRejectedContact(
  director: Director,
  id: string,
  anchor: ContactAnchor,
): void {
  forgetRejectedContact(director, id, anchor);
  const all = [...director.rejectedContacts, contactOf(director, id, anchor)];
  director.rejectedContacts = all.slice(-REJECTED_CONTACTS_KEPT);
}

export function rememberRejectedStandingAction(director: Director, id: string): void {
  const refused = {
    id,
    revision: geometryRevision(director),
    point: director.root.position.clone(),
    until: director.clock + STANDING_BAR.seconds,
  };
  const all = [...director.rejectedStandingActions, refused];
  director.rejectedStandingActions = all.slice(-REJECTED_STANDING_ACTIONS_KEPT);
}

/** Whether the same was refused before. The visitor may always try again. */
export function rejectedAutomatic(director: Director, next: RoutineRequest): boolean {
  if (next.manual) return false;
  const contact = next.anchor && contactOf(director, next.id, next.anchor);
  if (contact && director.rejectedContacts.some((it) => sameContact(it, contact))) return true;
  return director.rejectedStandingActions.some(
    ({ id, revision, until, point }) =>
      id === next.id &&
      until > director.clock &&
      point.distanceTo(director.root.position) <= STANDING_BAR.radius &&
      revision === geometryRevision(director),
  );
}
