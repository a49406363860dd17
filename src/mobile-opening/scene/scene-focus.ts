import { Vector3, type Vector3Like } from "three";
import type { LooseOrbitView, OrbitView } from "./input/gestures.ts";

export interface FocusViewInput {
  view: LooseOrbitView;
  /** The tapped point, world space. */
  hit: Vector3Like;
  /** The room's centre without any pan, world space. */
  target: Vector3Like;
  /** Unit vectors of the camera of `view`; `direction` points from the centre to the camera. */
  right: Vector3Like;
  up: Vector3Like;
  direction: Vector3Like;
  /** The room's radius, metres. */
  radius: number;
  /** Camera distance at zoom 1, metres. */
  fittedDistance: number;
  minZoom?: number;
  maxZoom?: number;
  /** Share of its distance to the point that the camera keeps, between 0 and 1. */
  distanceRatio?: number;
}

/** The camera never comes nearer to the point than this many room radii. */
const MIN_CLEARANCE = 0.15;

function isFinitePoint({ x, y, z }: Vector3Like): boolean {
  return Number.isFinite(x + y + z);
}

/**
 * A close-up of a tapped point: same yaw and pitch, the point in the middle, the camera nearer. It
 * never zooms out and never reaches the point; undefined when there is no such view.
 */
export function calculateFocusView({
  view,
  hit,
  target,
  right,
  up,
  direction,
  radius,
  fittedDistance,
  minZoom = 0.09,
  maxZoom = 1,
  distanceRatio = 0.42,
}: FocusViewInput): OrbitView | undefined {
  const { yaw, pitch, zoom, panX = 0, panY = 0 } = view;
  const isValid =
    Number.isFinite(yaw + pitch + zoom + panX + panY) &&
    [hit, target, right, up, direction].every(isFinitePoint) &&
    [radius, fittedDistance, minZoom].every((value) => Number.isFinite(value) && value > 0) &&
    Number.isFinite(maxZoom) &&
    maxZoom >= minZoom &&
    distanceRatio > 0 &&
    distanceRatio < 1;
  if (!isValid) return;

  const offset = new Vector3().subVectors(hit, target);
  /** How far the point lies from the centre towards the camera, and how far in front of the camera. */
  const depth = offset.dot(direction);
  const clearance = fittedDistance * zoom - depth;
  if (clearance <= 0) return;
  const kept = Math.min(clearance, Math.max(MIN_CLEARANCE * radius, clearance * distanceRatio));
  const closer = Math.max(minZoom, Math.min(maxZoom, zoom, (depth + kept) / fittedDistance));
  if (fittedDistance * closer <= depth) return;
  return {
    yaw,
    pitch,
    zoom: closer,
    panX: -offset.dot(right) / radius,
    panY: -offset.dot(up) / radius,
  };
}
