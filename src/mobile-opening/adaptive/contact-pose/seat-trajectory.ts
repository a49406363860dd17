/** What the seat search and the seat transition both know of a way into a seat. */
import { type Box3, Vector3 } from "three";
import { PELVIS_SEAT, seatLoadMode } from "../../body/pose/presence-seat-load-mode.ts";
import { smooth } from "../../body/pose-curves.ts";
import type { FloorGraph } from "../../room-model/floor-graph-port.ts";
import type { ContactAnchor, ContactTrajectory } from "./anchors.ts";
import type { ContactProducerCoverage } from "./motion-types.ts";

/** Weights of turning, lowering and travelling, from standing (0) to seated (1). */
export const seatCurve = (progress: number, side: boolean) => ({
  turn: smooth(progress / 0.3),
  // From the side the knees bend before the hip crosses the seat's edge.
  lower: side ? smooth((progress - 0.2) / 0.58) : smooth((progress - 0.27) / 0.66),
  travel: side ? smooth((progress - 0.48) / 0.48) : smooth((progress - 0.3) / 0.63),
});

/** In body heights. The capsule starts clear of the cushion, so it meets all but the seat itself. */
export const TORSO = { from: 0.11, to: 0.4, radius: 0.065 };

type Producer = Partial<
  Pick<ContactProducerCoverage, "seatBody" | "arrivalSupportVersion" | "seatTurnSupportVersion">
>;

/** Which way of sitting down a planned seat gets from the solvers at hand. */
export function createSeatTrajectoryFacts(
  anchor: Pick<ContactAnchor, "entry" | "seatConstraint">,
  producer?: Producer | null,
): ContactTrajectory {
  const side = anchor.entry?.method?.startsWith("side") ?? false;
  const coupled = Boolean(anchor.seatConstraint);
  const ownsArrival =
    coupled && Boolean(producer?.seatBody) && producer?.arrivalSupportVersion === 1;
  const isStepped = ownsArrival && producer?.seatTurnSupportVersion === 1;
  const version = isStepped ? 3 : ownsArrival ? 2 : 1;
  const isSlow = coupled && !ownsArrival;
  const transfersLoad = ownsArrival && seatLoadMode(anchor) === PELVIS_SEAT;
  return Object.freeze({
    schema: `marquil-seat-trajectory/v${version}`,
    version,
    curve: "seatCurve-v1",
    supportVersion: 1,
    ...(transfersLoad && { loadTransferVersion: 1, legTransferDuration: 0.8 }),
    ...(isStepped && { turnSupportVersion: 1 }),
    footOwner: ownsArrival ? "actual-arrival-world-stance" : "legacy-seat-feet",
    side,
    coupled,
    preparationDuration: isSlow ? 1.2 : 0,
    movementDuration: (side ? 2.15 : 1.8) * (isSlow ? 2 : 1),
    torsoSamples: 11,
  } as const);
}

interface RejectedTrial {
  reason?: string | null;
}

export interface BodyFitFailure {
  reason: string;
  trials: number;
  byReason: Record<string, number>;
  first: RejectedTrial[];
  last: RejectedTrial[];
  ms: number | null;
}

export function summarizeBodyFitFailure(fit: {
  reason?: string | null;
  rejected?: readonly RejectedTrial[];
  ms?: number | null;
  fitFailure?: BodyFitFailure;
}): BodyFitFailure {
  if (fit.fitFailure) return fit.fitFailure;
  const { rejected = [] } = fit;
  const byReason: Record<string, number> = {};
  for (const trial of rejected) {
    const reason = trial.reason ?? "unproven";
    byReason[reason] = (byReason[reason] ?? 0) + 1;
  }
  return {
    reason: fit.reason ?? "unproven",
    trials: rejected.length,
    byReason,
    first: rejected.slice(0, 2),
    last: rejected.length > 2 ? rejected.slice(-2) : [],
    ms: fit.ms ?? null,
  };
}

const RING_WIDTH = 0.75;
/** The cosine to the seat's facing below which a point lies behind its back. */
const BEHIND = -0.3;

/** The floor graph's own points in a ring around a piece of furniture. */
export function standingCandidates(
  anchor: { bounds?: Box3; approach: Vector3 },
  room: { graph?: Pick<FloorGraph, "nodes"> },
  forward: Vector3 | null | undefined,
  radius: number,
  centre?: Vector3 | null,
): Vector3[] {
  const middle = centre ?? anchor.bounds?.getCenter(new Vector3()) ?? anchor.approach;
  const offset = new Vector3();
  return (room.graph?.nodes ?? [])
    .map(({ point }) => point)
    .filter((point) => {
      const distance = offset.subVectors(point, middle).setY(0).length();
      const isInRing = distance >= radius && distance <= radius + RING_WIDTH;
      return isInRing && (!forward || offset.normalize().dot(forward) >= BEHIND);
    });
}
