/** Which skin in a curved seat is the load that it bears, and how much other skin may touch. */
import { Vector2 } from "three";
import type { Point } from "../../../../lib/plane.ts";
import { locateSkin } from "../../../body/pose/anatomical-sole.ts";
import type { SkinWitness } from "../../../body/pose/presence-collision-policy.ts";
import type { SupportProjection } from "../../../body/pose/presence-support-projection.ts";
import { SOLE_CONTACT } from "../../../body/pose/sole-floor-report.ts";
import { LOAD_NORMAL_Y } from "../../../body/surfaces/furniture-contact-surface.ts";
import type { Penetration } from "../../../body/surfaces/seat-envelope.ts";
import { inspectPresenceSeatBearing } from "../seat/bearing/presence-seat-bearing.ts";
import { gapAbove, seatRelief } from "../seat/body/seat-relief.ts";
import {
  bodyRegions,
  createSeatEnvelopeContactObserver,
  membership,
} from "../seat/presence-seat-body-witness.ts";
import type { CurvedBody, PoseSnapshot } from "./curved-body.ts";
import type { CurvedCandidate } from "./curved-records.ts";

export type SeatContactPolicy = ReturnType<typeof createPresenceSeatContactPolicy>;
export type SeatLoad = ReturnType<SeatContactPolicy["measure"]>;
export type EnvelopeObservation = ReturnType<SeatContactPolicy["observation"]>;

type Row = SkinWitness & Penetration;

/** How deep flesh gives under the load, and how deep other skin may brush; metres. */
const [LOAD_DEPTH, SOFT_DEPTH] = [0.004, 0.003];
/** How near the seat the pelvis must be. The proof of a frame allows more, but frames settle anew; metres. */
const RESTING_GAP = 0.045;

export function createPresenceSeatContactPolicy(body: CurvedBody) {
  const { character } = body;
  const regions = bodyRegions(character);
  const bears = membership(regions.seat);
  // Some rigs' pelvis follows the lowest bone of the spine, and then counts as trunk.
  const pelvis = [...regions.seat, ...regions.trunk].filter(({ isCore }) => isCore);
  const mayBrush = membership([...regions.arm, ...regions.clothes]);
  const makeObserver = createSeatEnvelopeContactObserver(character);
  let scratch: PoseSnapshot | undefined;

  return {
    /**
     * A patch bears even while other skin is through the seat. So the least gap is that of all the
     * skin which a seated frame lifts out, and a body that has sunk isn't borne. Nor is one whose thighs
     * lie on a scoop's rim while the pelvis hangs over the hollow.
     */
    measure(candidate: CurvedCandidate) {
      const inspection = inspectPresenceSeatBearing(character, candidate);
      const relief = seatRelief(candidate);
      if (!relief || !("lobes" in inspection)) {
        return { status: "unsupported", bearing: null, samePoseLoadProof: null };
      }
      const minGap = Math.min(inspection.minGap, gapAbove(relief, locateSkin(regions.seat), 1));
      const rests = gapAbove(relief, locateSkin(pelvis), RESTING_GAP) < RESTING_GAP;
      const status = rests && minGap >= SOLE_CONTACT.least ? inspection.status : "unsupported";
      const samePoseLoadProof = status === "contact" ? body.snapshot() : null;
      return { status, bearing: { ...inspection, minGap }, samePoseLoadProof };
    },
    /** Nothing is load in any pose but the one that was proved to be borne. */
    classifier(proof: PoseSnapshot | null) {
      const now = (scratch = body.snapshot(scratch));
      const isProved = proof?.every((value, at) => value === now[at]) ?? false;
      return (row: Row) =>
        isProved && row.depth <= LOAD_DEPTH && row.top.normalY >= LOAD_NORMAL_Y && bears(row);
    },
    /**
     * Stricter than for a passing frame: the pose is held for minutes, and a shell is too thin for
     * anything to lie deep in it. Only arms may brush, since every frame lays them anew, and clothes.
     */
    observation(points: readonly SkinWitness[]) {
      const observer = makeObserver(points);
      let isCut = false;
      return {
        observe(row: Row): void {
          observer.observe(row);
          isCut ||= row.exit > SOFT_DEPTH && !mayBrush(row);
        },
        result: (scan: { status: string }) =>
          isCut
            ? { ...observer.summary(), status: "blocked", reason: "seated-skin-in-furniture" }
            : observer.result(scan),
        summary: observer.summary,
      };
    },
  };
}

interface ProjectionQuestion {
  projection: SupportProjection | null;
  patchAreas: readonly number[];
  position: Point;
  origin: Point;
  maxShift: number;
}

/** How far inside its support a load is aimed; metres. */
const SUPPORT_MARGIN = 0.005;

/** A place for the root that brings the hips over what carries them. */
export function nominateOriginalSupportProjection(question: ProjectionQuestion) {
  const { projection, patchAreas, position, origin, maxShift } = question;
  if (!projection || !patchAreas.some((area) => area > 0)) return { status: "unsupported" };
  const { hull, signedEdgeDistance } = projection;
  const from = new Vector2(...position);
  const next = hull
    .reduce((sum, corner) => sum.add(new Vector2(...corner)), new Vector2())
    .divideScalar(hull.length)
    .sub(from)
    .setLength(SUPPORT_MARGIN - signedEdgeDistance)
    .add(from);
  if (!(next.distanceTo(new Vector2(...origin)) <= maxShift)) return { status: "out-of-range" };
  return { status: "proposal", next: next.toArray() };
}
