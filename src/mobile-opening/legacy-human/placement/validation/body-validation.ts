/** Holds a posed body against the room, and against the furniture that is to carry it. */
import { Box3, type Vector3 } from "three";
import type { Character } from "../../../../lib/game/character/character.ts";
import { FRAME_HEIGHT, LEVEL_ENOUGH } from "../../../body/surfaces/lying-strip.ts";
import { planDistance } from "../../../room-model/floor/floor-samples.ts";
import { topOf, within } from "../furniture-measures.ts";
import { blocked, GEOMETRY_EVIDENCE } from "../legacy-placement-standing.ts";
import { occupancyClear } from "../occupancy.ts";
import type {
  PlacementTarget,
  PlacementVerdict,
  RefusedPlacement,
  RestingTarget,
} from "../placement-types.ts";
import { inspectFloor } from "../room-floor.ts";
import type { PointRoomState } from "../room-state.ts";
import { isOfGroup } from "../target-ownership.ts";
import {
  axisPoints,
  BODY_INTERSECTS,
  gapAboveBed,
  isClear,
  supportedBedCoreContact,
} from "./bed-contact.ts";
import type { BodyCapsule, PosedBody } from "./posed-body.ts";
import {
  type ContactPermission,
  MAX_HIP_OFFSET,
  supportedSeatCoreContact,
  supportedSeatLowerLegContact,
  supportedThighContact,
} from "./seat-permissions.ts";

export interface PosedTrial {
  character: Character;
  target: PlacementTarget;
  body: PosedBody;
  phase: "transfer" | "contact";
  /** Its capsules aren't tested. */
  isPresented: boolean;
}

type ContactCounts = Record<
  "localSeatContacts" | "localBedContacts" | "localSeatCoreContacts",
  number
> & { localSeatLowerLegContacts?: number };
type Permissions = Partial<
  Record<BodyCapsule["part"], readonly [ContactPermission, keyof ContactCounts]>
>;

const ON_A_BED: Permissions = {
  pelvis: [supportedBedCoreContact, "localBedContacts"],
  chest: [supportedBedCoreContact, "localBedContacts"],
};
const ON_A_SEAT: Permissions = {
  pelvis: [supportedSeatCoreContact, "localSeatCoreContacts"],
  thigh: [supportedThighContact, "localSeatContacts"],
  shin: [supportedSeatLowerLegContact, "localSeatLowerLegContacts"],
};

export const proved = (scope: string) =>
  ({ status: "supported", scope, evidence: GEOMETRY_EVIDENCE, bodyClear: true }) as const;

function supportUnder({ geometry }: PointRoomState, bed: PlacementTarget, capsule: BodyCapsule) {
  const [top, bottom] = [bed.bounds.max.y + 0.03, bed.bounds.min.y + FRAME_HEIGHT];
  try {
    return axisPoints(capsule).map((point) => ({
      point: point.toArray(),
      hits: geometry
        .down(point.x, point.z, top, bottom, true, LEVEL_ENOUGH)
        .slice(0, 6)
        .map(({ id, kind, y }) => ({ id, kind, y })),
    }));
  } catch {
    return { status: "query-unavailable" };
  }
}

function bodyBlocked(room: PointRoomState, trial: PosedTrial, capsule: BodyCapsule) {
  const { target, body, phase } = trial;
  const { segment: bodySegment, start, end, radius } = capsule;
  const bones = Object.entries(body.points).map(([role, point]) => [role, point.toArray()]);
  room.diagnostics.lastBodyContact = {
    phase,
    key: target.key,
    category: target.category,
    bodySegment,
    start: start.toArray(),
    end: end.toArray(),
    radius,
    surface: target.surface ?? null,
    ...(isOfGroup(room, target, "beds") && {
      localSupport: supportUnder(room, target, capsule),
      bodyPoints: Object.fromEntries(bones),
    }),
  };
  return { ...blocked(BODY_INTERSECTS), bodySegment };
}

/** Which count a touch of the target goes to; nothing when it isn't allowed. */
function permittedAs(room: PointRoomState, target: PlacementTarget, capsule: BodyCapsule) {
  const isBed = isOfGroup(room, target, "beds");
  if (!isBed && !isOfGroup(room, target, "seats")) return undefined;
  const [allows, count] = (isBed ? ON_A_BED : ON_A_SEAT)[capsule.part] ?? [];
  return allows?.(room, target, capsule) ? count : undefined;
}

function isCarriedByBed(room: PointRoomState, bed: RestingTarget, body: PosedBody): boolean {
  const { Hips, Spine, Head, LeftFoot, RightFoot } = body.points;
  // A shifted body may have come too near an edge.
  const feet = room.variantRegistry.get(bed)?.family === "bed-contact" ? [LeftFoot, RightFoot] : [];
  return [Hips, Spine, Head, ...feet].every((point) =>
    within(gapAboveBed(room, bed, point), -0.04, body.maxBedGap),
  );
}

function isCarriedBySeat({ geometry }: PointRoomState, seat: RestingTarget, hip: Vector3): boolean {
  const { key, surface, position } = seat;
  const cushion = topOf(geometry, key, hip, [surface + 0.12, surface - 0.1]) ?? Number.NaN;
  return planDistance(hip, position) <= MAX_HIP_OFFSET && within(hip.y - cushion, -0.04, 0.3);
}

function lackOfSupport(room: PointRoomState, trial: PosedTrial): RefusedPlacement | null {
  const { character, target, body } = trial;
  if (isOfGroup(room, target, "beds")) {
    return isCarriedByBed(room, target, body) ? null : blocked("legacy-point-bed-body-unsupported");
  }
  if (isOfGroup(room, target, "seats")) {
    const isCarried = isCarriedBySeat(room, target, body.points.Hips);
    return isCarried ? null : blocked("legacy-point-seat-body-unsupported");
  }
  const feet = character.root.position;
  if (feet.distanceTo(target.position) > 0.06) {
    return blocked("legacy-point-plant-position-mismatch");
  }
  const floor = inspectFloor(room, feet);
  return floor.status === "supported" ? null : floor;
}

export function validateBody(room: PointRoomState, trial: PosedTrial): PlacementVerdict {
  const { character, target, body, phase, isPresented } = trial;
  const counts: ContactCounts = {
    localSeatContacts: 0,
    localBedContacts: 0,
    localSeatCoreContacts: 0,
  };
  for (const capsule of isPresented ? [] : body.capsules) {
    if (isClear(room.geometry, capsule)) continue;
    const count = permittedAs(room, target, capsule);
    if (!count) return bodyBlocked(room, trial, capsule);
    counts[count] = (counts[count] ?? 0) + 1;
  }
  const box = new Box3().setFromPoints(Object.values(body.points)).expandByScalar(body.coreRadius);
  if (phase === "transfer") {
    return (
      occupancyClear(room, box, character) ?? proved("bed-transfer-full-body-not-final-support")
    );
  }
  const refusal = lackOfSupport(room, trial) ?? occupancyClear(room, box, character);
  return refusal ?? { ...proved("posed-core-and-real-target-support"), ...counts };
}
