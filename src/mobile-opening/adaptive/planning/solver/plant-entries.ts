import { Vector3 } from "three";
import { standingCandidates } from "../../contact-pose/seat-trajectory.ts";
import { type EntryRole, type EntrySearch, onlyTarget } from "./entry-search.ts";
import type { EntryCandidate } from "./solver-types.ts";

export const directEntry = ({ source }: EntrySearch): EntryCandidate => ({
  point: source.approach,
  method: "direct",
  penalty: 0,
});

/** All round the piece, within arm's reach. */
export const reachSides = ({ source, room, height }: EntrySearch): EntryCandidate[] =>
  standingCandidates(source, room, null, 0.17 * height).map((point) => ({
    point,
    method: "reach-side",
    penalty: 0.05,
  }));

/** A plant is watered only from the point that the can was qualified for. */
export function plantEntries(search: EntrySearch, station: Vector3): EntryRole {
  const centre = search.source.bounds?.getCenter(new Vector3());
  const all = [directEntry(search), ...(centre ? reachSides(search) : [])];
  search.ledger.candidates.push(...all.filter(({ point }) => point.distanceTo(station) <= 0.001));
  return { centre, targets: onlyTarget(search) };
}
