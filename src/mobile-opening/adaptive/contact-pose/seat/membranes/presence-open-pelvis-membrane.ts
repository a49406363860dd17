/**
 * Finds thin open sheets that hang behind the pelvis, such as a coat's tail, from a mesh alone. All
 * positions are of the rest pose, in the actor's frame; metres.
 */
import { Line3, Plane, Triangle, Vector3 } from "three";
import { SIDES, type Side } from "../../../../../lib/game/character/character-rig.ts";
import type { Triple } from "../../../../../lib/numbers.ts";
import { inspectOriginalSupportProjection } from "../../../../body/pose/presence-support-projection.ts";
import { type TriangleList, type WeldedMesh, weldMesh } from "./welded-mesh.ts";

export interface MembraneVertexRow {
  index: number;
  neutral: Triple;
  /** Shares of the skin weight. */
  weights: Record<Side | "pelvis" | "torso" | "head" | "other", number>;
  hardOwnerWeight?: number;
}

/** A closed thigh: one connected part of the mesh that surrounds the bone from hip to knee. */
export interface ThighCore {
  component: number;
  radial: number;
  vertices: number;
}

export interface PelvisMembraneRef {
  neutral: Triple;
  hangingReach: number;
  depthReach: number;
  originalCoreSeparation: number;
  attachmentReach: number;
  originalLeafDistance: number;
  originalLeafPlaneDistance: number;
  originalLeafPlaneBand: number;
  triangle: number;
  coreSide: Side;
  sourceCoreVertices: number;
  sourceCoreRadius: number;
  domain: "original-open-trailing-pelvis-membrane";
}

export interface RefusedLeaf {
  reason: string;
  tip: number;
  triangle: number;
  corners?: MembraneVertexRow[];
  radial?: number;
  cores?: ThighCore[];
}

export interface MembraneSearch {
  /** Row i describes vertex i. */
  rows: readonly MembraneVertexRow[];
  geometry: TriangleList;
  hip: Vector3;
  joints: Partial<Record<Side, Vector3>>;
  knees: Partial<Record<Side, Vector3>>;
  hipSpan: number;
  /** The thigh's length. */
  upper: number;
  protectedIndices?: ReadonlySet<number>;
  onDiagnostic?(refused: RefusedLeaf): void;
}

interface Search extends MembraneSearch {
  mesh: WeldedMesh;
  thighs: Partial<Record<Side, Thigh>>;
}

interface Thigh {
  radialOf(row: MembraneVertexRow): number;
  cores: ThighCore[];
}

/** A triangle with two free edges, whose tip trails outside the thigh. */
interface Leaf {
  tip: number;
  triangle: number;
  side: Side;
  shape: Triangle;
  thigh: Thigh;
  coreRadius: number;
  coreVertices: number;
  reach: number;
  band: number;
  hang: number;
}

const EPSILON = 0.000001;
const TRACE = 0.001;

const pointOf = ({ neutral }: MembraneVertexRow) => new Vector3(...neutral);
const isHard = ({ hardOwnerWeight = 0 }: MembraneVertexRow) => hardOwnerWeight > TRACE;
const isLowerBody = ({ weights }: MembraneVertexRow) =>
  weights.other <= TRACE && weights.head <= TRACE;

function trails({ hip, hipSpan, upper }: Search, row: MembraneVertexRow, minRear = 0): boolean {
  const {
    neutral: [x, y, z],
    weights,
  } = row;
  return (
    !isHard(row) &&
    isLowerBody(row) &&
    weights.torso <= 0.5 &&
    weights.Left + weights.Right > 0 &&
    hip.y - y >= -hipSpan / 2 &&
    hip.y - y <= upper &&
    hip.z - z > minRear &&
    Math.abs(x - hip.x) <= hipSpan + upper / 4
  );
}

const hangsFromWaist = ({ hip }: Search, { neutral, weights }: MembraneVertexRow, side: Side) =>
  hip.y > neutral[1] && weights[side] >= 0.2 && weights.pelvis + weights.torso > 0.01;

function measureThigh(
  { rows, joints, knees }: MembraneSearch,
  mesh: WeldedMesh,
  side: Side,
): Thigh | undefined {
  const [joint, knee] = [joints[side], knees[side]];
  const length = joint && knee?.distanceTo(joint);
  if (!joint || !knee || !length) return undefined;
  const axis = knee.clone().sub(joint).normalize();
  const across = new Vector3(1, 0, 0).projectOnPlane(axis);
  if (across.lengthSq() < 1e-10) across.set(0, 0, 1).projectOnPlane(axis);
  const third = axis.clone().cross(across.normalize());
  const project = (row: MembraneVertexRow) => {
    const offset = pointOf(row).sub(joint);
    const section = [offset.dot(across), 0, offset.dot(third)];
    return { along: offset.dot(axis) / length, section, radial: Math.hypot(...section) };
  };
  const owned = rows.filter((row) => row.weights[side] >= 0.65 && isLowerBody(row));
  const components = new Set(owned.map(({ index }) => mesh.componentOf(index)));
  const cores = [...components].flatMap((component) => {
    const members = owned.filter(({ index }) => mesh.componentOf(index) === component);
    const placed = members.map(project);
    const within = (from: number, to: number) =>
      placed.filter(({ along }) => along >= from && along <= to);
    const spans = within(-Infinity, 0.25).length > 0 && within(0.75, Infinity).length > 0;
    const ring = within(0.2, 0.8).map(({ section }) => section);
    if (!spans || !inspectOriginalSupportProjection(ring, [0, 0, 0])?.inside) return [];
    const radial = within(0, 1).reduce((most, point) => Math.max(most, point.radial), 0);
    return radial > 0 ? [{ component, radial, vertices: members.length }] : [];
  });
  return { radialOf: (row) => project(row).radial, cores };
}

function leafOf(
  search: Search,
  corners: readonly number[],
  triangle: number,
): Leaf | RefusedLeaf | null {
  const { rows, mesh, hip, hipSpan, upper, protectedIndices } = search;
  const uses = corners.map((corner, at) => mesh.edgeUses(corner, corners[(at + 1) % 3]));
  const tip = corners.find((corner) => mesh.trianglesAt(corner).length === 1);
  const isBarred = (member: number) => isHard(rows[member]) || protectedIndices?.has(member);
  if (uses.sort().join() !== "1,1,2" || tip === undefined) return null;
  if (corners.flatMap(mesh.membersOf).some(isBarred)) return null;
  const cornerRows = corners.map((corner) => rows[corner]);
  if (!cornerRows.every((row) => trails(search, row))) {
    return { reason: "outside-finite-trailing-waist", tip, triangle, corners: cornerRows };
  }
  const row = rows[tip];
  const side = row.weights.Left >= row.weights.Right ? "Left" : "Right";
  if (!trails(search, row, hipSpan / 2) || !hangsFromWaist(search, row, side)) {
    return { reason: "not-open-waist-attached-owner", tip, triangle };
  }
  const thigh = search.thighs[side];
  const cores = thigh?.cores.filter(({ component }) => component !== mesh.componentOf(tip)) ?? [];
  const refused = { tip, triangle, radial: thigh?.radialOf(row), cores };
  if (!thigh || !cores.length) return { reason: "no-independent-original-thigh-core", ...refused };
  const coreRadius = Math.max(...cores.map(({ radial }) => radial));
  const separation = thigh.radialOf(row) - coreRadius;
  if (separation <= EPSILON) return { reason: "within-original-core-envelope", ...refused };

  const point = pointOf(row);
  const attachment = new Line3(...cornerRows.filter((other) => other !== row).map(pointOf));
  const reach = attachment.closestPointToPoint(point, true, new Vector3()).distanceTo(point);
  if (reach <= EPSILON || reach > upper) return null;
  const shape = new Triangle(...cornerRows.map(pointOf));
  const coreVertices = cores.reduce((sum, { vertices }) => sum + vertices, 0);
  const [band, hang] = [Math.min(reach, separation), point.distanceTo(hip)];
  return { tip, triangle, side, shape, thigh, coreRadius, coreVertices, reach, band, hang };
}

/** The welded vertices of the sheet around a leaf that lie near enough to be named. */
function* sheetAround(search: Search, { tip, shape, reach, hang, band }: Leaf) {
  const { rows, mesh, protectedIndices } = search;
  const plane = shape.getPlane(new Plane());
  const visited = new Set<number>();
  const pending = [tip];
  for (let vertex = pending.pop(); vertex !== undefined; vertex = pending.pop()) {
    if (visited.has(vertex)) continue;
    visited.add(vertex);
    const [point, members] = [pointOf(rows[vertex]), mesh.membersOf(vertex)];
    const toPlane = Math.abs(plane.distanceToPoint(point));
    const toLeaf = shape.closestPointToPoint(point, new Vector3()).distanceTo(point);
    const isSheet = trails(search, rows[vertex]) && !members.some((member) => isHard(rows[member]));
    if (!isSheet || toPlane > reach + EPSILON || toLeaf > hang + EPSILON) continue;
    for (const next of mesh.trianglesAt(vertex).flat()) {
      if (next !== vertex && mesh.edgeUses(vertex, next) <= 2) pending.push(next);
    }
    const isProtected = members.some((member) => protectedIndices?.has(member));
    if (isProtected || toPlane > band + EPSILON || toLeaf > reach + EPSILON) continue;
    for (const member of members) yield { row: rows[member], toPlane, toLeaf };
  }
}

function nominate(
  search: Search,
  leaf: Leaf,
  found: Map<number, Readonly<PelvisMembraneRef>>,
): void {
  for (const { row, toPlane, toLeaf } of sheetAround(search, leaf)) {
    const separation = leaf.thigh.radialOf(row) - leaf.coreRadius;
    if (!trails(search, row) || !hangsFromWaist(search, row, leaf.side) || separation <= EPSILON)
      continue;
    const depthReach = Math.min(leaf.hang, leaf.reach, separation);
    if ((found.get(row.index)?.depthReach ?? Infinity) <= depthReach) continue;
    const ref: PelvisMembraneRef = {
      neutral: [...row.neutral],
      hangingReach: pointOf(row).distanceTo(search.hip),
      depthReach,
      originalCoreSeparation: separation,
      attachmentReach: leaf.reach,
      originalLeafDistance: toLeaf,
      originalLeafPlaneDistance: toPlane,
      originalLeafPlaneBand: leaf.band,
      triangle: leaf.triangle,
      coreSide: leaf.side,
      sourceCoreVertices: leaf.coreVertices,
      sourceCoreRadius: leaf.coreRadius,
      domain: "original-open-trailing-pelvis-membrane",
    };
    found.set(row.index, Object.freeze(ref));
  }
}

/** By vertex number; empty for a closed mesh. */
export function enumerateOriginalOpenPelvisMembranes(request: MembraneSearch) {
  const found = new Map<number, Readonly<PelvisMembraneRef>>();
  if (!request.rows.length || !(request.hipSpan > 0 && request.upper > 0)) return found;
  const mesh = weldMesh(
    request.rows.map(({ neutral }) => neutral),
    request.geometry,
  );
  const [Left, Right] = SIDES.map((side) => measureThigh(request, mesh, side));
  const search = { ...request, mesh, thighs: { Left, Right } };
  for (const [triangle, corners] of mesh.triangles) {
    const leaf = leafOf(search, corners, triangle);
    if (leaf && "reason" in leaf) request.onDiagnostic?.(leaf);
    else if (leaf) nominate(search, leaf, found);
  }
  return found;
}
