/** Where a palm or a head rests on a piece's own faces, and how long such a result holds. */
import { type Object3D, Quaternion, Vector3 } from "three";
import type { Triple } from "../../../lib/numbers.ts";
import type { MeshSurfaceHit } from "../../geometry/presence-geometry-runtime.ts";
import { isFinitePoint } from "../standing.ts";
import type { FurnitureContactSurface, SurfaceProbe } from "./furniture-contact-surface.ts";

/** Metres from the patch's point, along the axes of the rotation that comes with it. */
export interface Footprint {
  minX: number;
  maxX: number;
  minZ: number;
  maxZ: number;
}

export interface PatchSample {
  point: Triple;
  meshKey: string;
  normalY: number;
}

export interface ContactPatch {
  /** The face under the patch's point. */
  hit: MeshSurfaceHit;
  /** Of the highest of the nine probes. */
  height: number;
  samples: PatchSample[];
  sourceInstance: string;
}

export interface PatchRejection {
  reason?: string;
  point?: Triple | null;
}

export interface PatchOptions extends SurfaceProbe {
  /** How far a probe's face may lie from the centre's; metres. */
  maxDeviation?: number;
  /** Receives the rejection. */
  diagnostics?: PatchRejection;
}

export const PALM_NORMAL_Y = 0.85;

const spread = (min: number, max: number) => [min, (min + max) / 2, max];

const isRectangle = ({ minX, maxX, minZ, maxZ }: Footprint) =>
  [minX, maxX, minZ, maxZ].every(Number.isFinite) && minX <= maxX && minZ <= maxZ;

/** Nine probes tell whether a rectangle rests on the surface without a hole, a step or an edge. */
export function measureContactFootprint(
  surface: FurnitureContactSurface | null | undefined,
  point: Vector3,
  bodyQ: Quaternion,
  footprint: Footprint | null | undefined,
  options: PatchOptions = {},
): ContactPatch | null {
  if (!surface?.isCurrent() || !isFinitePoint(point) || !footprint || !isRectangle(footprint)) {
    return null;
  }
  const { minNormalY = PALM_NORMAL_Y, maxDeviation = 0.025, diagnostics } = options;
  const reject = (reason: string, at: Vector3) => {
    if (diagnostics) Object.assign(diagnostics, { reason, point: at.toArray() });
    return null;
  };
  const hit = surface.sample(point.x, point.z, options);
  if (!hit) return reject("missing-centre-face", point);

  const band = { reference: hit.y, maxRise: maxDeviation, minDrop: maxDeviation, minNormalY };
  const samples: PatchSample[] = [];
  for (const x of spread(footprint.minX, footprint.maxX)) {
    for (const z of spread(footprint.minZ, footprint.maxZ)) {
      const at = new Vector3(x, 0, z).applyQuaternion(bodyQ).add(point);
      const face = surface.sample(at.x, at.z, { ...options, ...band });
      if (!face || face.normalY < minNormalY || !(Math.abs(face.y - hit.y) <= maxDeviation)) {
        return reject("missing-or-discontinuous-footprint-face", at);
      }
      const { meshKey, normalY } = face;
      if (!surface.nodes.some(({ uuid }) => uuid === meshKey)) {
        return reject("face-owner-mismatch", at);
      }
      samples.push({ point: [at.x, face.y, at.z], meshKey, normalY });
    }
  }
  const height = Math.max(...samples.map(({ point: [, y] }) => y));
  return { hit, height, samples, sourceInstance: surface.key };
}

export interface HandContactRequest {
  surface: FurnitureContactSurface | null | undefined;
  /** Its world transform is the body's frame. */
  root: Object3D;
  shoulder: Vector3;
  /** The arm's length. */
  span: number;
  footprint: Footprint | null | undefined;
  /** Of the wrist above the face. */
  clearance: number;
  hover?: number;
}

export interface HandContactPlan {
  /** Where the wrist goes. */
  target: Vector3;
  /** From the shoulder, before the target was fitted to the patch. */
  distance: number;
  patch: ContactPatch;
}

/** Shares of the shoulder's offset from the middle, and of the arm's length ahead of the root. */
const LATERAL_SHARES = [0.45, 0.65, 0.85];
const FORWARD_SHARES = [0.35, 0.55, 0.75, 1, 1.25, 1.45];
const MEASURED_PROPOSALS = 4;

/** The place nearest to the shoulder at which the whole palm rests on the surface. */
export function planHandContact(request: HandContactRequest): HandContactPlan | null {
  const { surface, root, shoulder, span, footprint, clearance, hover = 0 } = request;
  const isUsable = isFinitePoint(shoulder) && Number.isFinite(span) && span > 0.02;
  if (!surface || !footprint || !isUsable) return null;
  const bodyQ = root.getWorldQuaternion(new Quaternion());
  const sideways = root.worldToLocal(shoulder.clone()).x;
  const level = { minNormalY: PALM_NORMAL_Y };
  const proposals = LATERAL_SHARES.flatMap((lateral) =>
    FORWARD_SHARES.flatMap((forward) => {
      const target = root.localToWorld(new Vector3(sideways * lateral, 0, span * forward));
      const face = surface.sample(target.x, target.z, level);
      if (!face) return [];
      target.y = face.y + clearance + hover;
      return { target, distance: target.distanceTo(shoulder) };
    }),
  ).sort((a, b) => a.distance - b.distance);
  for (const { target, distance } of proposals.slice(0, MEASURED_PROPOSALS)) {
    const patch = measureContactFootprint(surface, target, bodyQ, footprint, level);
    if (patch) return { target: target.setY(patch.height + clearance + hover), distance, patch };
  }
  return null;
}

export interface ContactStamp {
  surface: object;
  revision: number | null;
  /** The root's world matrix. */
  frame: number[];
}

export function contactStamp(
  surface: Partial<Pick<FurnitureContactSurface, "getRevision">> | null | undefined,
  root?: Object3D | null,
): ContactStamp | null {
  root?.updateWorldMatrix(true, false);
  if (!surface) return null;
  const frame = root ? [...root.matrixWorld.elements] : [];
  return { surface, revision: surface.getRevision?.() ?? null, frame };
}

/** Whether a result in world space that was made under one stamp holds under the other. */
export function sameContactStamp(a?: ContactStamp | null, b?: ContactStamp | null): boolean {
  if (!a || !b || a.surface !== b.surface || a.revision !== b.revision) return false;
  return (
    a.frame.length === b.frame.length &&
    a.frame.every((value, at) => Math.abs(value - b.frame[at]) < 1e-10)
  );
}
