/** Reads an actor's skin and tests it against furniture, in slices that a frame can afford. */
import { type Box3, type Mesh, type SkinnedMesh, Vector3 } from "three";
import { attributeVersion } from "../../../../lib/attribute-version.ts";
import { isCharacterMesh, nodesOf } from "../../../../lib/game/character/character-rig.ts";
import { updateWorld } from "../../../../lib/game/character/rig-space.ts";
import type { MeasuredActor } from "../../../../lib/game/character/skin-samples.ts";
import { posedSkin } from "../../../../lib/game/posed-skin.ts";
import { clamp } from "../../../../lib/numbers.ts";
import type { SkinVertex } from "../../../body/pose/body-skin.ts";
import type { Solid } from "../../../body/surfaces/presence-seat-surface-guard.ts";
import {
  type EnvelopeOptions,
  type EnvelopePoint,
  type EnvelopeScan,
  evaluateSeatEnvelope,
  type InvalidEnvelope,
  SKIN_TOLERANCE,
} from "../../../body/surfaces/seat-envelope.ts";
import type { Steps } from "./curved-records.ts";

export const SLICE_MS = 2;
const SLICE_VERTICES = 256;
const GROUP = 4;
const [LISTED_INTERSECTIONS, LISTED_CONTACTS] = [32, 8];

export interface ScannedSolid extends Solid {
  getRevision?(): number;
  batch?<Result>(run: () => Result): Result;
}

/** The lists are cut short; the counts cover all. */
export interface CurvedEnvelopeResult<Point> extends EnvelopeScan<Point> {
  sampleCount: number;
  exactCandidates: number;
}

interface ScanOptions<Point> extends Pick<EnvelopeOptions<Point>, "observeIntersection"> {
  /** A classifier lives for one slice. */
  createClassifier?(): EnvelopeOptions<Point>["classifyIntersection"];
  /** At 0, a slice is one group of points. */
  sliceMs?: number;
  stage?: string;
}

export const invalid = (reason: string): InvalidEnvelope => ({ status: "invalid", reason });

/** Visits one slice of the items from `from` on, and answers where the next begins. */
export function visitSlice(from: number, count: number, visit: (at: number) => void): number {
  const [end, deadline] = [Math.min(count, from + SLICE_VERTICES), performance.now() + SLICE_MS];
  let at = from;
  do visit(at++);
  while (at < end && performance.now() < deadline);
  return at;
}

/** Reads the mesh as it is posed now. World matrices must be up to date. */
export function vertexReader(mesh: Mesh): (index: number) => SkinVertex {
  (mesh as SkinnedMesh).skeleton?.update();
  const [{ locate }, point] = [posedSkin(mesh as SkinnedMesh), new Vector3()];
  return (index) => ({
    position: locate(index, point).toArray(),
    mesh: mesh.name,
    meshId: mesh.uuid,
    index,
  });
}

export const isFiniteVertex = ({ position }: EnvelopePoint) => position.every(Number.isFinite);

export function pointsNear<Point extends EnvelopePoint>(points: readonly Point[], bounds: Box3) {
  const [grown, at] = [bounds.clone().expandByScalar(SKIN_TOLERANCE), new Vector3()];
  return points.filter(({ position }) => grown.containsPoint(at.fromArray(position)));
}

export function* snapshotCompleteCurvedEnvelopeSteps(
  { root, model }: MeasuredActor,
  { current = (): boolean => true } = {},
): Steps<SkinVertex[] | InvalidEnvelope> {
  const pins = nodesOf(model)
    .filter(isCharacterMesh)
    .flatMap((mesh) => {
      const { geometry } = mesh;
      const { position } = geometry.attributes;
      return position ? [{ mesh, geometry, position, version: attributeVersion(position) }] : [];
    });
  const holds = () =>
    current() &&
    pins.every(
      ({ mesh, geometry, position, version }) =>
        mesh.geometry === geometry &&
        geometry.attributes.position === position &&
        attributeVersion(position) === version,
    );
  const changed = invalid("complete-original-skin-source-changed");
  const points: SkinVertex[] = [];
  for (const { mesh, position } of pins) {
    for (let next = 0; next < position.count; ) {
      if (!holds()) return changed;
      updateWorld(root);
      const [read, before] = [vertexReader(mesh), points.length];
      next = visitSlice(next, position.count, (index) => points.push(read(index)));
      if (!points.slice(before).every(isFiniteVertex)) {
        return invalid("complete-original-skin-vertex-invalid");
      }
      yield { stage: "curved-complete-envelope-vertices", vertices: points.length };
    }
  }
  return holds() ? points : changed;
}

function mergeScans<Point>(scans: readonly EnvelopeScan<Point>[]): EnvelopeScan<Point> {
  const intersections = scans.flatMap((scan) => scan.intersections);
  const contacts = scans.flatMap((scan) => scan.intendedContacts);
  const touching = contacts.length ? "intended-load-contact" : "no-sampled-intersection";
  return {
    status: intersections.length ? "intersecting" : touching,
    intersectionCount: intersections.length,
    maxDepth: Math.max(0, ...scans.map((scan) => scan.maxDepth)),
    intersections: intersections.sort((a, b) => b.depth - a.depth).slice(0, LISTED_INTERSECTIONS),
    intendedContactCount: contacts.length,
    intendedMaxDepth: Math.max(0, ...scans.map((scan) => scan.intendedMaxDepth)),
    intendedContacts: contacts.slice(0, LISTED_CONTACTS),
  };
}

export function* evaluateCurvedEnvelopeSteps<Point extends EnvelopePoint>(
  points: readonly Point[],
  surface: ScannedSolid,
  options: ScanOptions<Point> = {},
): Steps<CurvedEnvelopeResult<Point> | InvalidEnvelope> {
  const { observeIntersection, sliceMs = 0, stage = "curved-envelope-triangles" } = options;
  const revision = surface.getRevision?.();
  const holds = () => surface.isCurrent?.() !== false && surface.getRevision?.() === revision;
  const bounds = surface.bounds();
  if (!holds() || bounds.isEmpty()) return invalid("current-original-envelope-bounds-unavailable");
  const changed = invalid("complete-original-envelope-source-changed");
  const near = pointsNear(points, bounds);
  const scans: EnvelopeScan<Point>[] = [];
  let done = 0;

  function scanSlice(): InvalidEnvelope | null {
    const deadline = performance.now() + clamp(sliceMs, 0, SLICE_MS);
    const hooks = { classifyIntersection: options.createClassifier?.(), observeIntersection };
    do {
      const group = near.slice(done, done + GROUP);
      const scan = evaluateSeatEnvelope(group, surface, hooks);
      if (scan.status === "invalid") return scan;
      scans.push(scan);
      done += group.length;
    } while (done < near.length && performance.now() < deadline);
    return null;
  }

  while (done < near.length) {
    if (!holds()) return changed;
    const failure = surface.batch ? surface.batch(scanSlice) : scanSlice();
    if (failure || !holds()) return failure ?? changed;
    yield { stage, vertices: done, sourceSamples: points.length, exactCandidates: near.length };
  }
  return { ...mergeScans(scans), sampleCount: points.length, exactCandidates: near.length };
}
