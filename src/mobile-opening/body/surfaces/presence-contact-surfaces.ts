/**
 * Patches of furniture that were measured for a role. A patch only records where triangles were
 * found: every later point is sampled on the triangles again.
 */
import { type Box3, Vector3 } from "three";
import { clamp, type Triple } from "../../../lib/numbers.ts";
import type { GeometryQueries, MeshSurfaceHit } from "../../geometry/presence-geometry-runtime.ts";
import { CONTACT_ROLES, type ContactHints, type ContactRole } from "../catalogue/contact-hints.ts";
import { CATEGORY } from "../furniture-categories.ts";
import { isFinitePoint } from "../standing.ts";
import type { FurnitureContactSurface } from "./furniture-contact-surface.ts";
import type { PatchSample } from "./presence-contact-pose.ts";

export { validateContactSurfaceHints } from "../catalogue/contact-hints.ts";

type RoomGeometry = Pick<GeometryQueries, "surfaceDown" | "batch" | "getRevision">;
type Offset = readonly [side: number, forward: number];

export interface ContactHit extends MeshSurfaceHit {
  role: ContactRole;
  sourceInstance: string;
}

/** Why the last point had no contact. */
export interface ContactRejection {
  reason?: string;
  point?: Triple;
  covers?: { meshKey: string; y: number }[];
}

/** Metres. */
export interface MeasureOptions {
  role: ContactRole;
  centre: Vector3;
  reference: number;
  forward?: Vector3;
  halfWidth?: number;
  halfDepth?: number;
  maxDeviation?: number;
  /** How much room must be free above the patch. */
  clearance?: number;
  minNormalY?: number;
  orientation?: unknown;
  diagnostics?: ContactRejection | null;
  /** In place of the grid of five by five. */
  sampleOffsets?: readonly Offset[];
}

export interface MeasuredContactDescriptor {
  version: 1;
  coordinates: "gltf-y-up";
  units: "m";
  role: ContactRole;
  sourceInstance: string;
  source: "runtime-triangle-measurement";
  confidenceBasis: "all-requested-samples-supported";
  meshNodes: string[];
  geometryRevision: number;
  confidence: 1;
  sampleCount: number;
  samples: PatchSample[];
  yRange: [lowest: number, highest: number];
  orientation: unknown;
}

export interface MeasuredContactSurface
  extends Pick<
    FurnitureContactSurface,
    "key" | "nodes" | "bounds" | "getRevision" | "batch" | "hits"
  > {
  role: ContactRole;
  descriptor: Readonly<MeasuredContactDescriptor>;
  sample(x: number, z: number, options?: { probeRadius?: number }): ContactHit | null;
  /** These three follow the piece when it is moved. */
  currentCentre(): Vector3;
  currentReference(): number;
  currentSupportHeight(): number;
}

const GRID = [-1, -0.5, 0, 0.5, 1];
/** What lies closer above a face than this belongs to it. */
const COVER_GAP = 0.006;
const TABLE_PROBE_RADIUS = 0.018;

function withDefaults(options: MeasureOptions) {
  const { halfWidth = 0.16, halfDepth = 0.16, maxDeviation = 0.055, clearance = 0.08 } = options;
  const { minNormalY = 0.72, forward = new Vector3(0, 0, 1), sampleOffsets } = options;
  const grid = GRID.flatMap((side) =>
    GRID.map((ahead): Offset => [side * halfWidth, ahead * halfDepth]),
  );
  const sizes = { halfWidth, halfDepth, maxDeviation, clearance, minNormalY };
  return { ...options, ...sizes, forward: forward.clone().setY(0), offsets: sampleOffsets ?? grid };
}

type Measure = ReturnType<typeof withDefaults>;

function isMeasurable(measure: Measure): boolean {
  const upTo = (value: number, limit: number) => value > 0 && value <= limit;
  const { offsets, clearance } = measure;
  return (
    CONTACT_ROLES.includes(measure.role) &&
    isFinitePoint(measure.centre) &&
    [measure.reference, measure.minNormalY].every(Number.isFinite) &&
    measure.forward.lengthSq() >= 0.5 &&
    upTo(measure.halfWidth, 2) &&
    upTo(measure.halfDepth, 2) &&
    upTo(measure.maxDeviation, 0.25) &&
    (clearance === 0 || upTo(clearance, 0.5)) &&
    offsets.length >= 9 &&
    offsets.length <= 81 &&
    offsets.flat().every((offset) => Math.abs(offset) <= 2)
  );
}

function contactRule(surface: FurnitureContactSurface, room: RoomGeometry, measure: Measure) {
  const { role, maxDeviation, clearance, minNormalY, diagnostics } = measure;
  const reject = (rejection: ContactRejection) => {
    if (diagnostics) Object.assign(diagnostics, rejection);
    return null;
  };
  return function contactAt(x: number, z: number, y: number, radius = 0): ContactHit | null {
    if (![x, z, y, radius].every(Number.isFinite)) return null;
    const band = { reference: y, maxRise: maxDeviation, minDrop: maxDeviation, minNormalY };
    const [hit] = surface.hits(x, z, band);
    if (!hit) return reject({ reason: "missing-support", point: [x, y, z] });
    const covers = room
      .surfaceDown(x, z, hit.y + clearance, hit.y + COVER_GAP, { minNormalY: 0, maxHits: 32 })
      .map(({ meshKey, y: height }) => ({ meshKey, y: height }));
    if (covers.length) return reject({ reason: "covered-contact", point: [x, hit.y, z], covers });
    const isEven = (dx: number, dz: number) => {
      const neighbour = contactAt(x + dx, z + dz, y);
      return neighbour !== null && Math.abs(neighbour.y - hit.y) <= maxDeviation;
    };
    const holds =
      radius <= 0 ||
      (isEven(radius, 0) && isEven(-radius, 0) && isEven(0, radius) && isEven(0, -radius));
    return holds ? { ...hit, role, sourceInstance: surface.key } : null;
  };
}

/** Null unless every point of the patch has a face of the piece that nothing in the room covers. */
export function createMeasuredContactSurface(
  surface: FurnitureContactSurface | null | undefined,
  room: RoomGeometry | null | undefined,
  options: MeasureOptions,
): MeasuredContactSurface | null {
  const measure = withDefaults(options);
  const node = surface?.nodes[0];
  if (!surface || !room || !node || !isMeasurable(measure)) return null;
  const { role, reference, offsets, orientation = null } = measure;
  const centre = measure.centre.clone().setY(reference);
  const forward = measure.forward.normalize();
  const side = new Vector3(-forward.z, 0, forward.x);
  const contactAt = contactRule(surface, room, measure);
  const batch: MeasuredContactSurface["batch"] = (run) => room.batch(() => surface.batch(run));

  const samples: PatchSample[] = [];
  const isSupported = ([across, ahead]: Offset) => {
    const { x, z } = centre.clone().addScaledVector(side, across).addScaledVector(forward, ahead);
    const hit = contactAt(x, z, reference);
    if (hit) samples.push({ point: [x, hit.y, z], meshKey: hit.meshKey, normalY: hit.normalY });
    return hit !== null;
  };
  if (!batch(() => offsets.every(isSupported))) return null;

  node.updateWorldMatrix(true, false);
  const toNode = node.matrixWorld.clone().invert();
  const carried = (point: Vector3) => node.localToWorld(point.clone().applyMatrix4(toNode));
  const heights = samples.map(({ point }) => point[1]);
  return {
    key: surface.key,
    role,
    descriptor: Object.freeze({
      version: 1,
      coordinates: "gltf-y-up",
      units: "m",
      role,
      sourceInstance: surface.key,
      source: "runtime-triangle-measurement",
      confidenceBasis: "all-requested-samples-supported",
      meshNodes: surface.nodes.map(({ name }) => name),
      geometryRevision: room.getRevision(),
      confidence: 1,
      sampleCount: samples.length,
      samples,
      yRange: [Math.min(...heights), Math.max(...heights)],
      orientation,
    } satisfies MeasuredContactDescriptor),
    nodes: surface.nodes,
    bounds: surface.bounds,
    getRevision: surface.getRevision,
    batch,
    sample: (x, z, { probeRadius = role === "table" ? TABLE_PROBE_RADIUS : 0 } = {}) =>
      contactAt(x, z, carried(centre).y, probeRadius),
    currentCentre: () => carried(centre),
    hits: surface.hits,
    currentReference: () => carried(centre).y,
    currentSupportHeight: () =>
      Math.max(...samples.map(({ point }) => carried(new Vector3(...point)).y)),
  };
}

export interface FindOptions extends Omit<MeasureOptions, "centre" | "reference"> {
  hints?: ContactHints | null;
  /** World heights between which the patch must lie. */
  heightRange?: readonly [lowest: number, highest: number];
}

/** How a patch was come upon. */
export interface ProducerEvidence {
  seed: "catalogue-hint" | "bounds-scan";
  attempts: number;
}

/** Shares of a piece's box at which a patch is looked for, from its middle outwards. */
const SCAN_SHARES = [0, -0.15, 0.15, -0.3, 0.3]
  .flatMap((x, _, shares) => shares.map((z) => [x, z]))
  .sort((a, b) => Math.hypot(...a) - Math.hypot(...b));

function scanPoints(bounds: Box3): Vector3[] {
  const [middle, size] = [bounds.getCenter(new Vector3()), bounds.getSize(new Vector3())];
  return SCAN_SHARES.map(([x, z]) => new Vector3(x, 0, z).multiply(size).add(middle));
}

/** Finds a patch for a role: first where the hints point, then from the piece's middle outwards. */
export function findMeasuredContactSurface(
  surface: FurnitureContactSurface | null | undefined,
  room: RoomGeometry | null | undefined,
  { hints, heightRange: [lowest, highest] = [-Infinity, Infinity], ...options }: FindOptions,
): (MeasuredContactSurface & { producerEvidence: ProducerEvidence }) | null {
  const { role, diagnostics, minNormalY } = options;
  if (diagnostics) diagnostics.reason = "missing-support";
  if (!surface) return null;
  const hinted = (hints?.surfaces ?? []).flatMap((hint) =>
    hint.role === role && hint.centre ? [new Vector3(...hint.centre)] : [],
  );
  let attempts = 0;
  for (const centre of [...hinted, ...scanPoints(surface.bounds())]) {
    const isHinted = hinted.includes(centre);
    const face = surface
      .hits(centre.x, centre.z, { minNormalY, reference: isHinted ? centre.y : undefined })
      .find(({ y }) => y >= lowest && y <= highest);
    if (!face) continue;
    attempts += 1;
    const patch = { ...options, centre, reference: face.y };
    const measured = createMeasuredContactSurface(surface, room, patch);
    if (!measured) continue;
    const seed = isHinted ? "catalogue-hint" : "bounds-scan";
    return { ...measured, producerEvidence: { seed, attempts } };
  }
  return null;
}

interface FacingSeat {
  seatFrame?: { current(): { centre: Vector3; forward: Vector3 } | null } | null;
}

/** The one table in front of a seat; null when two are about as near. */
export function findNearbyTableContact<
  Surface extends Pick<FurnitureContactSurface, "bounds" | "sample">,
>(
  seat: FacingSeat,
  tables: readonly { item: { category: string | null }; surface?: Surface | null }[],
  { maxDistance = 0.95 } = {},
): Surface | null {
  const frame = seat.seatFrame?.current();
  if (!frame) return null;
  const { centre, forward } = frame;
  const [nearest, second] = tables
    .flatMap(({ item, surface }) => {
      if (item.category !== CATEGORY.table || !surface) return [];
      const { min, max } = surface.bounds();
      const way = surface.bounds().getCenter(new Vector3()).sub(centre).setY(0);
      const distance = way.length();
      const isAhead = way.dot(forward) > 0.65 * distance;
      if (distance <= 0.001 || distance > maxDistance || !isAhead) return [];
      const probe = centre.clone().addScaledVector(forward, Math.min(0.55, distance));
      const x = clamp(probe.x, min.x + 0.04, max.x - 0.04);
      const z = clamp(probe.z, min.z + 0.04, max.z - 0.04);
      return surface.sample(x, z) ? [{ surface, distance }] : [];
    })
    .sort((a, b) => a.distance - b.distance);
  if (!nearest || (second && second.distance - nearest.distance < 0.04)) return null;
  return nearest.surface;
}
