import type { Vector3 } from "three";
import type { FaceWatch } from "./face-watch.ts";

/** One composition. Points are in world metres. */
export interface AmbientShot {
  key: string;
  /** A source text, which the visitor sees as the composition's name. */
  kind: string;
  subject?: "resident" | "space";
  /** The furniture category of what is looked at. */
  category?: string | null;
  eye: Vector3;
  look: Vector3;
  /** The sight point now; a shot that follows somebody may also move its `eye` here. */
  resolveLook?(): Vector3;
  up?: Vector3;
  /** Vertical, in degrees. */
  fov?: number;
  /** Without sway and drift. */
  steady?: boolean;
  framing?: "partial" | "overview";
  clearView?(): boolean;
  /** Fits the shot again, in place, after its subject has moved. */
  refreshFrame?(elapsed: number, force?: boolean): boolean;
  replan?(): AmbientShot | undefined;
  /** Of the tour's look at the resident. */
  face?: FaceWatch;
}

export const DEFAULT_FOV = 58;
/** So far the tour's camera turns to the left during a hold, in radians. */
export const SWAY = 0.065;

export const sightPoint = (shot: Pick<AmbientShot, "look" | "resolveLook">) =>
  shot.resolveLook?.() ?? shot.look;
