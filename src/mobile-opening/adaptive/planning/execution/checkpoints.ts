/** Checkpoints of the visible resident, which the director takes before every frame. */

import { geometryRevision } from "../../contact-pose/room-floor.ts";
import type { ContextState } from "../context-state.ts";
import type { VisibleExecutionCheckpoint } from "./execution-state.ts";
import type { Handle } from "./execution-types.ts";
import { supportedReturnCurrent } from "./supported-poses.ts";

function capture(state: ContextState): VisibleExecutionCheckpoint | null {
  const { owner, motion, room, returns } = state;
  const visible = owner.isCurrent() && motion.captureExecutionCheckpoint();
  if (!visible) return null;
  const { actionGeometry, graph } = room;
  const revision = geometryRevision(room);
  return {
    visible,
    authority: owner.authority.captureCheckpoint(),
    returns: Array.from(returns.values(), (row) => ({
      row,
      evidence: row.evidence,
      progress: row.progress,
    })),
    isSameWorld: () =>
      room.actionGeometry === actionGeometry &&
      room.graph === graph &&
      geometryRevision(room) === revision,
  };
}

const restore = ({ motion, owner }: ContextState, saved: VisibleExecutionCheckpoint) =>
  motion.restoreExecutionCheckpoint(saved.visible) &&
  owner.authority.restoreCheckpoint(saved.authority, owner.isCurrent);

function release({ motion, owner }: ContextState, saved: VisibleExecutionCheckpoint): boolean {
  owner.authority.releaseCheckpoint(saved.authority);
  return motion.releaseExecutionCheckpoint(saved.visible);
}

export function captureExecutionCheckpoint(state: ContextState): Handle | null {
  const saved = capture(state);
  return saved && state.checkpoints.issue(saved);
}

/** False leaves the resident as it was. The token stays good until it is released. */
export function restoreExecutionCheckpoint(state: ContextState, token: Handle): boolean {
  const saved = state.checkpoints.get(token);
  const before = saved?.isSameWorld() && capture(state);
  if (!saved || !before) return false;
  try {
    // A return that hasn't moved since the checkpoint outlives the restore; any other goes stale.
    const continuing = saved.returns.filter(
      ({ row, evidence, progress }) =>
        row.evidence === evidence &&
        row.progress === progress &&
        supportedReturnCurrent(state, row, { visible: true }),
    );
    if (!restore(state, saved)) {
      restore(state, before);
      return false;
    }
    const { authority } = state.owner;
    for (const { row } of continuing) {
      if (authority.matches(row.evidence)) row.epoch = authority.revision;
    }
    return true;
  } finally {
    release(state, before);
  }
}

export function releaseExecutionCheckpoint(state: ContextState, token: Handle): boolean {
  const saved = state.checkpoints.get(token);
  state.checkpoints.delete(token);
  return saved !== undefined && release(state, saved);
}
