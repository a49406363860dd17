/** Lays the body on a bed for a trial, and lowers an anchor that was measured above its mattress. */
import { restorePose, snapshotPose } from "../../../../lib/game/character/character-pose.ts";
import { updateWorld } from "../../../../lib/game/character/rig-space.ts";
import { blocked, type Diagnostic } from "../../../body/pose/verdict.ts";
import type { FurnitureContactSurface } from "../../../body/surfaces/furniture-contact-surface.ts";
import type { ContactAnchor } from "../anchors.ts";
import { gapOverBed, LYING_GAP, raiseRoot } from "../bed/bed-skin.ts";
import { createMeasuredBedCalibration } from "../bed/presence-bed-calibration.ts";
import type { AdaptiveContact, BedLower, MeasuredBed } from "../components.ts";
import type { PlanningHooks } from "../motion-types.ts";
import type { MotionState } from "./motion-state.ts";

type Planner = NonNullable<PlanningHooks["planLegacyBed"]>;
type Room = Parameters<Planner>[1];
/**
 * An anchor with all that a trial needs, as isBed has checked.
 */
type Bed = ContactAnchor &
  Required<Pick<ContactAnchor, "position" | "quaternion" | "surface">> & {
    contactSurface: FurnitureContactSurface;
  };

/**
 * What one round of attempts shares. The calibration is a fresh one made for the trial, so the
 * live measured bed keeps its own state.
 */
interface Trial {
  state: MotionState;
  adaptive: AdaptiveContact;
  lower: BedLower;
  preview: MeasuredBed;
}

/** Metres: a mattress this far under its anchor is repaired, by the first of these drops that serves. */
const SUNKEN = { least: 0.18, most: 0.24 };
/**
 * Tried from small to large, so the body is lowered no further than needed. The first entry tests
 * the bed just as it is.
 */
const DROPS = [0, 0.035, 0.07, 0.105, 0.14, 0.175, 0.21];

/**
 * The surface height is tested apart from the rest, because 0 is a valid height that a truth test
 * would reject.
 */
const isBed = (anchor: ContactAnchor): anchor is Bed =>
  Boolean(anchor.position && anchor.quaternion && anchor.contactSurface) &&
  Number.isFinite(anchor.surface);

const touches = (found?: Diagnostic | null) => found?.status === "contact";

/**
 * A bed is sunken if its surface is found under the anchor but not near the stated height. With an
 * anchor at 0.60 and cloth at 0.40 the gap of 0.20 calls for repair; at 0.30 the gap is too large
 * and the anchor is left alone.
 */
function needsRepair({ position: { x, z }, surface, contactSurface }: Bed): boolean {
  const footEnd = contactSurface.sample(x, z);
  if (!footEnd || contactSurface.sample(x, z, { reference: surface })) return false;
  return surface - footEnd.y > SUNKEN.least && surface - footEnd.y <= SUNKEN.most;
}

/**
 * Legs come off before the head, the reverse of layDown.
 */
function takeOff({ adaptive, lower }: Trial): void {
  lower.clear();
  adaptive.restore();
}

function layLegs({ lower }: Trial, anchor: Bed): Diagnostic {
  const surface = anchor.contactSurface;
  lower.save();
  return surface.batch(() => lower.apply({ surface, anchor, weight: 1 }));
}

/**
 * Begins from released contacts, so a repeated call at a new height isn't affected by the last
 * one. Legs are tried only if the head has contact.
 */
function layDown(trial: Trial, anchor: Bed) {
  takeOff(trial);
  trial.adaptive.apply({ id: "sleep", anchor, dt: 0, transition: null, walking: false });
  const head = trial.adaptive.diagnostic;
  return { head, lower: touches(head) ? layLegs(trial, anchor) : null };
}

/** At the height at which the calibration will hold the body. */
function captureLying(trial: Trial, bed: Bed) {
  const { character, parts } = trial.state;
  takeOff(trial);
  // The gap is measured with the contacts taken off. If it is 0.01 too small, the root rises by
  // 0.01; without hits the height stays.
  const { hits, minGap } = gapOverBed(bed, trial.lower.bodyRefs);
  if (hits) raiseRoot(character, LYING_GAP - minGap);
  layLegs(trial, bed);
  return parts.bedUpper.capture(bed);
}

/** The anchor to lie on, or why this drop doesn't serve. */
function tryDrop(trial: Trial, source: Bed, room: Room, drop: number): ContactAnchor | string {
  const { character, body, parts } = trial.state;
  // The copy takes the room's geometry and floor, and the source anchor itself is never changed.
  const inRoom = { ...source, poseGeometry: room.actionGeometry, floorY: room.floorY };
  const bed: Bed = {
    ...inRoom,
    surface: source.surface - drop,
    position: source.position.clone(),
    environmentSource: source,
    ...(drop > 0 && { bedCalibration: "body-head-support-v1" }),
  };
  // Each drop starts from the neutral body, so one failed attempt can't influence the next.
  restorePose(body.neutral);
  character.root.position.copy(bed.position).setY(bed.surface + parts.contact.backClearance);
  character.root.quaternion.copy(bed.quaternion);
  updateWorld(character.root);
  let laid = layDown(trial, bed);
  // A function and not a value, because refit replaces the result while the calibration runs.
  const lies = () => touches(laid.head) && touches(laid.lower);
  // A bed that fits without a drop is returned without calibration or repair mark, just with the
  // captured upper pose.
  if (!drop && lies()) return { ...inRoom, bedLyingUpperPose: captureLying(trial, bed) };

  const refit = () => {
    laid = layDown(trial, bed);
  };
  // Reached with contact only for a real drop. The preview may move the root and calls refit to
  // lay the body again at the new height.
  const settled = lies() ? trial.preview.apply(bed, null, 0, refit) : null;
  const { penetration } = trial.lower.inspect(bed.contactSurface, bed.surface);
  // Contact has to hold after the calibration as well, and the body may not sink into the
  // mattress. The legs' reason is reported first, then the head's, then the calibration's.
  if (!lies() || !touches(settled) || penetration?.status !== "above-bed-surface") {
    const reason = laid.lower?.reason ?? laid.head?.reason ?? settled?.reason;
    return reason ?? "posed-bed-contact-unavailable";
  }
  // Records how the repaired anchor came about. Its presence also tells the planner's cache that
  // the plan depends on the measured bed.
  const legacyBedContactFit = {
    sourceSurface: source.surface,
    reference: bed.surface,
    drop,
    bodySamples: trial.lower.bodyRefs.length,
    bodySupport: settled?.support,
    sourceKey: source.key,
    geometryRevision: room.actionGeometry?.getRevision(),
  };
  return { ...bed, bedLyingUpperPose: captureLying(trial, bed), legacyBedContactFit };
}

/**
 * Stops at the first drop that serves. A bed that isn't sunken gets a single try without a drop,
 * and if that fails its source anchor is still returned as ready; only a sunken bed can be blocked
 * here.
 */
function tryDrops(trial: Trial, source: Bed, room: Room, isSunken: boolean): ReturnType<Planner> {
  const reasons: { drop: number; reason: string }[] = [];
  for (const drop of isSunken ? DROPS : [0]) {
    try {
      const outcome = tryDrop(trial, source, room, drop);
      if (typeof outcome !== "string") return { status: "ready", anchor: outcome };
      reasons.push({ drop, reason: outcome });
    } finally {
      // Cleared after each try, also after a successful one or a throw, so that no trial contact
      // stays on the body.
      trial.preview.clear();
      takeOff(trial);
    }
  }
  if (!isSunken) return { status: "ready", anchor: source };
  return { ...blocked("no-current-legacy-bed-contact"), ...{ reasons } };
}

/** Leaves pose and solvers as they were. */
function proveBed(state: MotionState, source: Bed, room: Room): ReturnType<Planner> {
  const { character, body } = state;
  const { adaptive, bedLower: lower, seatFeet, measuredBed } = state.parts;
  const isSunken = needsRepair(source);
  // Without the measuring parts no trial is possible. That blocks a sunken bed, which can't be
  // used unrepaired, while any other is passed through as it is.
  if (!adaptive || !lower || !seatFeet || !measuredBed?.isCurrent()) {
    const unmeasured = blocked("legacy-bed-repair-measurement-unavailable");
    return isSunken ? unmeasured : { status: "ready", anchor: source };
  }
  // Taken before the contacts are released, so it includes their effect on the visible pose.
  const shown = snapshotPose([character.root, ...body.bones]);
  const run = () => {
    const preview = createMeasuredBedCalibration(character, lower, seatFeet);
    const trial = { state, adaptive, lower, preview };
    takeOff(trial);
    return tryDrops(trial, source, room, isSunken);
  };
  try {
    // The two solvers guard their own state around the trial, while the finally block brings back
    // root and bones even if the trial throws.
    return adaptive.withPreservedState(() => lower.withPreservedState(run));
  } finally {
    restorePose(shown);
    updateWorld(character.root);
    character.syncAppearance();
  }
}

/**
 * Gives a planner that remembers its results per source anchor. Anchors that aren't beds come back
 * unchanged, and a stale surface is refused before anything is tried.
 */
export function createLegacyBedPlanner(state: MotionState): Planner {
  // Held weakly, so a plan can vanish together with its source anchor.
  const plans = new WeakMap<ContactAnchor, { key: string; anchor: ContactAnchor }>();
  return (source, room) => {
    if (!isBed(source)) return { status: "ready", anchor: source };
    const { contactSurface, surface, position, quaternion } = source;
    if (!contactSurface.isCurrent()) return blocked("legacy-bed-source-stale");
    const revisions = [room.actionGeometry?.getRevision(), contactSurface.getRevision()];
    // Position and rotation are part of the key because an anchor can be moved in place and still
    // be the same object. Any change in a revision, the height or the placement leads to a new
    // trial.
    const key = [...revisions, surface, ...position, ...quaternion].join();
    const known = plans.get(source);
    if (known?.key === key && known.anchor.contactSurface === contactSurface) {
      // A repaired plan rests on body measurements and holds only while those are current. A plan
      // without a repair doesn't depend on them.
      const holds = !known.anchor.legacyBedContactFit || state.parts.measuredBed?.isCurrent();
      if (holds) return { status: "ready", anchor: known.anchor };
    }
    const plan = proveBed(state, source, room);
    // Refusals aren't remembered, so the next request tries again.
    if (plan.status === "ready") plans.set(source, { key, anchor: plan.anchor });
    return plan;
  };
}
