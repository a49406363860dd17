/** Lowers a trial's body, its feet planted and clear, until its own skin bears on the seat. */
import type { Vector3 } from "three";
import { SIDES } from "../../../../lib/game/character/character-rig.ts";
import { updateWorld } from "../../../../lib/game/character/rig-space.ts";
import { MIXED_SEAT } from "../../../body/pose/presence-seat-load-mode.ts";
import { SOLE_CONTACT } from "../../../body/pose/sole-floor-report.ts";
import type { FeetDiagnostic } from "../components.ts";
import type { CurvedCandidate, FootwearCorrection, Steps } from "./curved-records.ts";
import { clearOriginalFootwear, type FootwearRepairState } from "./footwear-clearing.ts";
import { nominateOriginalSupportProjection, type SeatLoad } from "./seat-contact-policy.ts";
import { refuse, type Trial } from "./trial-state.ts";

export interface SettledBody {
  fit: FeetDiagnostic;
  /** A row for each height that was measured. */
  trace: object[];
  corrections: FootwearCorrection[];
}

/** Heights of the root that were too low and too high. */
interface Bracket {
  lower?: number;
  upper?: number;
}

/** Where skin rests above the seat, and how near to that is near enough; metres. */
const [REST_GAP, REST_TOLERANCE] = [0.004, 0.001];
const LAST_ITERATION = 5;
/** How far the hips may be moved over their support, as a share of the leg. */
const MAX_SHIFT = 0.15;

const endsOf = ({ lower, upper }: Bracket) =>
  lower !== undefined && upper !== undefined ? [lower, upper] : null;

function nextHeight(bracket: Bracket, height: number, gap: number): number {
  bracket[gap >= REST_GAP ? "upper" : "lower"] = height;
  const ends = endsOf(bracket);
  return ends && ends[0] < ends[1] ? (ends[0] + ends[1]) / 2 : height + REST_GAP - gap;
}

/** A body that has sunk is raised first: moving it over the seat would only use up the iterations. */
function projectLoad({ body, spec }: Trial, { status, bearing }: SeatLoad, start: Vector3) {
  const isOutside = bearing?.mixedStability.classification === "outside";
  if (status === "contact" || spec.supportMode !== MIXED_SEAT || !isOutside) return undefined;
  if (bearing.minGap < SOLE_CONTACT.least) return undefined;
  const { x, z } = body.character.root.position;
  const legs = SIDES.map((side) => body.legs[side].upper + body.legs[side].lower);
  return nominateOriginalSupportProjection({
    projection: bearing.mixedProjection,
    patchAreas: bearing.patchSides.map((side) => bearing.lobes[side].patchArea),
    position: [x, z],
    origin: [start.x, start.z],
    maxShift: MAX_SHIFT * Math.min(...legs),
  });
}

/** Nothing for a refused trial. That the seat bears at the last height is still to be seen. */
export function* settleOnSeat(
  trial: Trial,
  candidate: CurvedCandidate,
): Steps<SettledBody | undefined> {
  const { body, policy, spec } = trial;
  const { root } = body.character;
  const start = root.position.clone();
  const footwear: FootwearRepairState = { corrections: [], directions: {}, repairs: 0 };
  const trace: object[] = [];
  let bracket: Bracket = {};

  for (let iteration = 0; ; iteration += 1) {
    updateWorld(root);
    const { solved, fit } = body.plantFeet(candidate);
    const unfit = { stanceShift: spec.stanceShift, solved, coupledFeet: fit, trace };
    if (fit?.status !== "contact") return refuse(trial, "posed-bearing-or-leg-fit", unfit);
    yield { stage: "curved-coupled-feet", iteration };
    body.noteFeet(candidate);
    const { repairs } = footwear;
    const cleared = yield* clearOriginalFootwear(trial, candidate, fit, footwear);
    if (cleared.status !== "ready") return refuse(trial, cleared.reason, { ...cleared, trace });
    if (footwear.repairs > repairs) bracket = {};

    const load = policy.measure(candidate);
    if (!load.bearing || !Number.isFinite(load.bearing.minGap)) {
      return refuse(trial, "posed-bearing-or-leg-fit", {
        ...unfit,
        bearingDiagnostic: load.bearing,
      });
    }
    const { minGap, maxGap, samples, supportMode } = load.bearing;
    const [isBorne, isLast] = [load.status === "contact", iteration === LAST_ITERATION];
    const proposal = isLast ? undefined : projectLoad(trial, load, start);
    trace.push({
      ...{ rootY: root.position.y, minGap, maxGap, samples, supportMode },
      supportQualified: isBorne,
      footwearRepairs: footwear.repairs,
      bracket: endsOf(bracket),
      ...(proposal && { projectionProposal: proposal }),
    });
    const measured = { iteration, sourceSamples: samples, actualSupport: isBorne };
    yield { stage: "curved-current-load-height", ...measured };
    if (proposal?.next) {
      [root.position.x, root.position.z] = proposal.next;
      bracket = {};
      yield { stage: "curved-current-load-projection", iteration, proposal, actualSupport: false };
    } else if (isBorne || isLast || Math.abs(REST_GAP - minGap) < REST_TOLERANCE) {
      return { fit: cleared.feet, trace, corrections: footwear.corrections };
    } else root.position.y = nextHeight(bracket, root.position.y, minGap);
  }
}
