/** Whether a torso gets from a standing point down onto a seat without passing through anything. */
import { MathUtils, Quaternion, Vector3 } from "three";
import { flatDistance } from "../../../body/standing.ts";
import { seatCurve, TORSO } from "../../contact-pose/seat-trajectory.ts";
import { bodyMeasures, type EntryRole, type EntrySearch } from "./entry-search.ts";
import type { EntryCandidate, FittedPair, Steps } from "./solver-types.ts";

const LAST_SAMPLE = 10;
const SOFA_REACH = 0.36;
const CORNERS = [-0.075, 0.075].flatMap((x) => [-0.06, 0.06].map((z) => new Vector3(x, 0, z)));

/** The first sample at which the torso collides, if any does. */
function* sweepTorso(
  search: EntrySearch,
  { point, method }: EntryCandidate,
  seatedHip: Vector3,
  stage: string,
): Steps<number | undefined> {
  const { height, options, room } = search;
  const standingHip = point.clone().setY(point.y + bodyMeasures(search).hip.y);
  for (let sample = 0; room.actionGeometry && sample <= LAST_SAMPLE; sample++) {
    const { travel, lower } = seatCurve(sample / LAST_SAMPLE, method.startsWith("side"));
    const hipY = MathUtils.lerp(standingHip.y, seatedHip.y, lower);
    const start = standingHip
      .clone()
      .lerp(seatedHip, travel)
      .setY(hipY + TORSO.from * height);
    const end = start.clone().setY(hipY + TORSO.to * height);
    const radius = TORSO.radius * height;
    if (options.prepareCapsules) yield { stage, capsule: { start, end, radius } };
    if (!room.actionGeometry.capsuleClear(start, end, radius)) return sample;
  }
  return undefined;
}

function hasCushion({ anchor }: EntrySearch, target: Vector3): boolean {
  const { seatSurface, surface: reference = Number.NaN, quaternion = new Quaternion() } = anchor;
  return (
    !seatSurface ||
    CORNERS.every((corner) => {
      const { x, z } = corner.clone().applyQuaternion(quaternion).add(target);
      const hit = seatSurface.sample(x, z, { reference, maxRise: 0.05 });
      return hit !== null && Math.abs(hit.y - reference) <= 0.07;
    })
  );
}

/** Judges by the seat's own height, before any body is fitted. */
export const coarseSeatEntry = (search: EntrySearch): EntryRole["corridor"] =>
  function* (pair) {
    const { source, anchor, ledger, height } = search;
    const { point, method, target } = pair;
    if (!source.seatFrame || !target) return true;
    const record = { method, target: target.toArray() };
    if (pair.denseEntry && flatDistance(point, target) > SOFA_REACH * height) {
      return ledger.reject({ ...record, stage: "near-entry" });
    }
    const hip = target.clone().setY((anchor.surface ?? 0) + bodyMeasures(search).seatClearance);
    const collision = yield* sweepTorso(search, pair, hip, "entry-capsule-preparation");
    if (collision === 0) ledger.blocked.add(point);
    if (collision !== undefined) return ledger.reject({ ...record, stage: collision });
    return hasCushion(search, target);
  };

export function* sweepFittedTorso(search: EntrySearch, pair: FittedPair): Steps<boolean> {
  const { position, surface = 0, seatConstraint } = pair.proposed;
  if (!seatConstraint || !position) return true;
  const hip = position.clone().setY(surface + (seatConstraint.pelvisClearance ?? 0));
  const sample = yield* sweepTorso(search, pair, hip, "fitted-capsule-preparation");
  return (
    sample === undefined ||
    search.ledger.reject({
      method: pair.method,
      stage: "fitted-torso-sweep",
      sample,
      reason: "fitted-seat-original-torso-sweep",
      point: pair.point.toArray(),
    })
  );
}
