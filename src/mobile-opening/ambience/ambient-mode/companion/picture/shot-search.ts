import { type Box3, MathUtils, Vector3 } from "three";
import { UP } from "../../../../body/standing.ts";
import type { CompanionFrame, CompanionTarget } from "../../../../presence/companion-target.ts";
import { type CompanionView, fitCompanionView, type PortraitOptions } from "./portrait-fit.ts";
import type { SightLines } from "./sight-lines.ts";

export interface ShotAttempt {
  angle: number;
  fov: number;
  reason: "frame" | "eye" | "head" | "body" | "pet";
  eye: number[] | undefined;
}

export interface ShotSearch {
  accepted?: { view: CompanionView; portrait: PortraitOptions };
  /** A person's first view that fits, whatever stands in the way. */
  frontal?: CompanionView;
  /** Their first such view that no more than a wall hides, which isn't drawn from there. */
  throughWall?: CompanionView;
  /** The first view of the actor alone that sees some of it. */
  partial?: CompanionView;
  attempts: ShotAttempt[];
}

/** Degrees around the actor, from its front. */
const ANGLES = [0, 30, -30, 60, -60, 90, -90, 120, -120, 180];
/** Somebody whom the visitor talks with shows their face; at a desk by a wall, their profile. */
const FACING = ANGLES.slice(0, 7);
const ELEVATIONS = [0, 0.55];
const LENSES = { pet: [48, 58, 65], human: [42, 52, 62] };

export const centreOf = (box: Box3) => box.getCenter(new Vector3());

/** The farthest partners are the first to be left out. */
function* candidates(frame: CompanionFrame, target: CompanionTarget) {
  const { pet, fullBody, dancePetBounds: partners = [] } = target;
  for (let count = partners.length; count >= 0; count--) {
    const participants = partners.slice(0, count);
    // Partners are left out before a person is seen from aside.
    const angles = target.person ? FACING.slice(0, count > 0 ? 1 : undefined) : ANGLES;
    for (const angle of angles) {
      const around = frame.forward
        .clone()
        .applyAxisAngle(frame.up ?? UP, MathUtils.degToRad(angle));
      for (const elevation of ELEVATIONS) {
        const direction = around.clone().addScaledVector(UP, elevation).normalize();
        for (const fov of pet ? LENSES.pet : LENSES.human)
          yield { angle, elevation, pet, fullBody, participants, direction, fov };
      }
    }
  }
}

/** Why a camera at `eye` won't do; nothing when it will. */
export function obstruction(
  sight: SightLines,
  eye: Vector3,
  { head, bounds }: CompanionFrame,
  participants: readonly Box3[] = [],
): ShotAttempt["reason"] | undefined {
  if (!sight.safeEye(eye)) return "eye";
  if (!sight.clear(eye, head)) return "head";
  if (!sight.clear(eye, centreOf(bounds).lerp(head, 0.55))) return "body";
  return participants.every((box) => sight.clear(eye, centreOf(box))) ? undefined : "pet";
}

/** Furniture at a wall that isn't drawn stands right before the lens, and may hide all but the head. */
function isDrawn(sight: SightLines, eye: Vector3, { head, bounds }: CompanionFrame): boolean {
  const thighs = centreOf(bounds);
  thighs.y = MathUtils.lerp(bounds.min.y, thighs.y, 0.6);
  return sight.safeEye(eye) && sight.seen(eye, head) && sight.seen(eye, thighs);
}

export function searchShot(
  frame: CompanionFrame,
  target: CompanionTarget,
  aspect: number | undefined,
  sight: SightLines,
): ShotSearch {
  const search: ShotSearch = { attempts: [] };
  // From so far outside that all of somebody fits, a level view shows more void than room.
  let wantsHigher = target.fullBody === true;
  for (const portrait of candidates(frame, target)) {
    const { angle, elevation, fov, participants } = portrait;
    if (angle !== 0 && search.throughWall) break;
    const view = fitCompanionView(frame, aspect, portrait);
    const reason = view ? obstruction(sight, view.eye, frame, participants) : "frame";
    if (!reason) return { ...search, accepted: { view: view!, portrait } };
    search.attempts.push({ angle, fov, reason, eye: view?.eye.toArray() });
    if (!view) continue;
    if (target.person) search.frontal ??= view;
    const improves = !search.throughWall || (wantsHigher && elevation > 0);
    if (target.person && improves && isDrawn(sight, view.eye, frame)) {
      search.throughWall = view;
      wantsHigher &&= elevation === 0;
    }
    if (search.partial || participants.length > 0 || reason === "eye") continue;
    if (reason === "body" || sight.clear(view.eye, centreOf(frame.bounds))) search.partial = view;
  }
  return search;
}
