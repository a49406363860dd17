import { type Box3, Vector3 } from "three";
import { LEVEL_ENOUGH } from "../../body/surfaces/lying-strip.ts";
import type { GeometryQueries } from "../../geometry/presence-geometry-runtime.ts";

/** Heights from which and down to which to look. */
export type Span = readonly [top: number, bottom: number];

/** The height of the highest upward face of one piece of furniture under a point. */
export const topOf = (
  geometry: GeometryQueries,
  key: string,
  { x, z }: { x: number; z: number },
  [top, bottom]: Span,
  minNormalY = LEVEL_ENOUGH,
) => geometry.surfaceDown(x, z, top, bottom, { objectId: key, minNormalY, maxHits: 1 }).at(0)?.y;

export const facing = (yaw: number) => new Vector3(Math.sin(yaw), 0, Math.cos(yaw));

/** Horizontal, and a quarter turn from `forward`. */
export const sideOf = (forward: Vector3) => new Vector3(forward.z, 0, -forward.x);

/** A new point, `along` one direction and `across` another from `origin`. */
export const offsetFrom = (
  origin: Vector3,
  [forward, side]: readonly [Vector3, Vector3],
  along: number,
  across: number,
) => origin.clone().addScaledVector(forward, along).addScaledVector(side, across);

export const within = (value: number, min: number, max: number) => value >= min && value <= max;

export const centreOf = ({ bounds }: { bounds: Box3 }) => bounds.getCenter(new Vector3());
