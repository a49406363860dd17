import { type PerspectiveCamera, Spherical, Vector3 } from "three";
import { applyPose, type CameraPose, lookingAt } from "./camera-pose.ts";
import type { CameraSafety } from "./camera-safety.ts";
import { validPoint } from "./camera-shot.ts";
import type { CameraSubject } from "./camera-subject.ts";
import { contactFacingDot, MIN_CONTACT_FRONT_DOT } from "./contact-facing.ts";

/** Radians around the subject and down from above it, and metres away from it. */
export interface OrbitDelta {
  theta: number;
  phi: number;
  radius: number;
}

export interface OrbitRig {
  camera: PerspectiveCamera;
  look?: Vector3;
  safety: Pick<CameraSafety, "check">;
  probeAt(pose: CameraPose): PerspectiveCamera;
}

export interface OrbitVerdict {
  clear: boolean;
  moved?: boolean;
  reason?: string;
}

const SEGMENT_ANGLE = 0.02;
const MAX_SEGMENTS = 24;
const VIEWING_CONE = 0.61;
/** Radians a second by which the view turns towards the subject. */
export const TURN_RATE = 2.4;

const refused = (reason?: string): OrbitVerdict => ({ clear: false, reason });

function isOnViewingSide({ center, viewingNormal, contactFacing }: CameraSubject, eye: Vector3) {
  if (contactFacing && contactFacingDot(contactFacing, eye) < MIN_CONTACT_FRONT_DOT) return false;
  const alignment = viewingNormal?.dot(eye.clone().sub(center).normalize()) ?? 1;
  return alignment >= Math.cos(VIEWING_CONE);
}

/** A step by hand is free, through walls too; an automatic one is swept in short chords. */
function orbitStep(
  { camera, look, safety, probeAt }: OrbitRig,
  subject: CameraSubject,
  delta: OrbitDelta,
  { dt, manual }: { dt: number; manual: boolean },
): OrbitVerdict {
  const { center, viewTargetOffset } = subject;
  let from = validPoint(camera.position);
  if (!from || !validPoint(center)) return refused("geometry-unverified");
  const { radius, phi, theta } = new Spherical().setFromVector3(from.clone().sub(center));
  const angular = Math.max(Math.abs(delta.theta), Math.abs(delta.phi));
  const segments = Math.max(1, Math.min(MAX_SEGMENTS, Math.ceil(angular / SEGMENT_ANGLE)));
  const target = center.clone();
  if (!manual && viewTargetOffset) target.add(viewTargetOffset);

  let pose: CameraPose | undefined;
  for (let segment = 1; segment <= segments; segment += 1) {
    const t = segment / segments;
    const reach = radius + delta.radius * t;
    const eye = new Vector3().setFromSphericalCoords(
      reach,
      phi + delta.phi * t,
      theta + delta.theta * t,
    );
    eye.add(center);
    if (!manual && !isOnViewingSide(subject, eye)) return refused("outside-viewing-face");
    const quaternion = camera.quaternion
      .clone()
      .rotateTowards(lookingAt(eye, target), TURN_RATE * dt);
    if (!validPoint(eye) || !Number.isFinite(quaternion.length()))
      return refused("geometry-unverified");
    pose = { eye, target, quaternion, fov: camera.fov };
    if (manual) continue;
    const extraRadius = Math.max(radius, reach) * (1 - Math.cos(angular / segments / 2));
    const checkSight = segment === segments;
    const verdict = safety.check({
      from,
      to: eye,
      subject,
      extraRadius,
      view: probeAt(pose),
      checkSight,
    });
    if (!verdict.clear) return refused(verdict.reason);
    from = eye;
  }
  if (!pose) return refused("geometry-unverified");
  const moved =
    pose.eye.distanceToSquared(camera.position) >= 1e-12 ||
    pose.quaternion.angleTo(camera.quaternion) >= 1e-9;
  if (moved) applyPose(camera, pose, look);
  return { clear: true, moved };
}

/** Tries the step whole, and then halved up to four times. */
export function advanceOrbit(
  rig: OrbitRig,
  subject: CameraSubject,
  { theta, phi, radius }: OrbitDelta,
  pace: { dt: number; manual: boolean },
): OrbitVerdict {
  let reason: string | undefined;
  for (const share of [1, 1 / 2, 1 / 4, 1 / 8, 1 / 16]) {
    const delta = { theta: theta * share, phi: phi * share, radius: radius * share };
    const verdict = orbitStep(rig, subject, delta, pace);
    if (verdict.clear) return verdict;
    reason = verdict.reason;
  }
  return refused(reason ?? "orbit-obstructed");
}
