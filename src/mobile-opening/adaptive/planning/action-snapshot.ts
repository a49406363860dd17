import { presenceHumanMotions } from "../../../lib/game/human-motions.ts";
import { geometryRevision } from "../contact-pose/room-floor.ts";
import type { ActionItem, ActionRequest, ActionSnapshot, SnapshotOptions } from "./action-types.ts";
import { BASIC_ACTIONS, FURNITURE_ACTIONS, targetsFrom } from "./action-vocabulary.ts";
import { resolveRequest } from "./admission.ts";
import type { ContextState } from "./context-state.ts";

type Definition = Pick<ActionItem, "id" | "label" | "en"> & { contacts?: readonly string[] };

/** What the resident could do now. Every piece of furniture that is listed costs a whole solve. */
export function snapshot(state: ContextState, options: SnapshotOptions = {}): ActionSnapshot {
  const { room, character } = state;
  const { from = character.root.position, includeStanding = true, readyOnly = false } = options;
  const limit = Number.isFinite(options.limitPerKind)
    ? Math.floor(options.limitPerKind!)
    : Infinity;

  function itemOf(definition: Definition, request: ActionRequest): ActionItem {
    const plan = resolveRequest(state, request, from) ?? undefined;
    const admission = plan?.status === "ready" ? plan : undefined;
    return {
      ...definition,
      anchor: admission?.anchor ?? request.anchor ?? null,
      contacts: admission?.contacts ?? definition.contacts ?? ["feet"],
      request: admission?.request ?? request,
      status: plan?.status ?? "blocked",
      reason: plan?.status === "blocked" ? plan.reason : null,
      geometryRevision: geometryRevision(room),
      plan,
    };
  }

  function candidatesOf(action: Definition): ActionItem[] {
    const items: ActionItem[] = [];
    for (const anchor of targetsFrom(room, action.id, from)) {
      if (items.length >= limit) break;
      const item = itemOf(action, { id: action.id, anchor, label: action.label });
      if (!readyOnly || item.status === "ready") items.push(item);
    }
    return items;
  }

  const standing = includeStanding ? [...BASIC_ACTIONS, ...presenceHumanMotions] : [];
  return {
    standing: standing.map((action) => itemOf(action, { id: action.id, inPlace: true })),
    contactCandidates: FURNITURE_ACTIONS.flatMap(candidatesOf),
    geometryRevision: geometryRevision(room),
    advanced: {
      bedJump: false,
      bedKneel: false,
      advancedBedRise: false,
      furnitureArticulation: false,
      lighting: false,
    },
  };
}
