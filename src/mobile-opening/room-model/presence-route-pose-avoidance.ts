/** Leads later routes of one action around the edges at which a leg or a foot was refused. */
import { type Object3D, type Quaternion, Vector3 } from "three";
import { SIDES, skinnedMeshes } from "../../lib/game/character/character-rig.ts";
import { type MeasuredActor, subtreeOf } from "../../lib/game/character/skin-samples.ts";
import { clamp, isTriple } from "../../lib/numbers.ts";
import { flatDistance, isFinitePoint, isFiniteRotation } from "../body/standing.ts";
import type { GeometryQueries } from "../geometry/presence-geometry-runtime.ts";
import type { ProvedFloorGraph } from "./floor/floor-graph.ts";
import { type FloorGraph, MAX_STEP } from "./floor-graph-port.ts";
import { weightOn } from "./foot-shape-records.ts";
import {
  FOOT_SHAPE_LANDING,
  hasMesh,
  hasVertex,
  isSameProgress,
  type NavigationHindranceReceipt,
  type PoseRefusal,
  readOriginalNavigationHindrance,
  SKIN_PENETRATION,
  type SkinCollision,
  TURN_SOURCE,
  type TurnEvidence,
} from "./presence-navigation-hindrance.ts";

/**
 * Both picked members may be absent. Without `canWalk`, `isWalkable` fails and no edge can be
 * vetoed; without `withRouteQueries`, `route` runs its searches directly.
 */
type Graph = FloorGraph & Partial<Pick<ProvedFloorGraph, "canWalk" | "withRouteQueries">>;

export interface RouteAvoidanceOptions {
  character: MeasuredActor;
  room: { graph?: Graph; actionGeometry?: GeometryQueries };
  session: { sessionId: unknown };
  /** Without it every call is refused. */
  current?(): boolean;
  /** How many edges may be vetoed: 1 to 4. */
  limit?: number;
}

/** The turn on the spot before a walk along the edge. */
export interface DepartureTurn {
  /**
   * Compared by identity with the session object in the options, not by its `sessionId`.
   */
  session: unknown;
  actorRoot: Object3D;
  geometry: unknown;
  revision: unknown;
  origin: Vector3;
  targetQuaternion: Quaternion;
  recipe: { schema?: string };
  progress: number;
  native?: TurnEvidence | null;
}

export interface EdgeRefusal {
  from: Vector3;
  to: Vector3;
  proposedRoot: Vector3;
  heading: Quaternion;
  failure: PoseRefusal & {
    phase?: string;
    navigationHindrance?: NavigationHindranceReceipt | null;
  };
  /**
   * Needed only when the phase is "departure-turn"; an "approach" refusal is judged without it.
   */
  turn?: DepartureTurn | null;
}

export type EdgeVerdict =
  { status: "ready"; rejections: number } | { status: "blocked"; reason: string };

export type RoutePoseAvoidance = ReturnType<typeof createRoutePoseAvoidance>;

interface Edge {
  a: Vector3;
  b: Vector3;
  /** Refused before the walk along it, in the turn towards it. */
  isTurn: boolean;
}

/**
 * The options plus the geometry revision read when the avoidance was created, so a turn recorded
 * at another revision fails `provesTurn`.
 */
type Source = RouteAvoidanceOptions & { revision: number | undefined };

const MAX_VETOES = 4;
/** How far a point may lie from the floor graph's own, and a stretch from a vetoed edge. */
const TOLERANCE = 0.002;
/** Headings that differ by less lead a turning foot to the same hindrance; radians. */
const SAME_HEADING = 0.8;

/** Metres along an edge and beside it, seen from above. */
function placeOn({ a, b }: Pick<Edge, "a" | "b">, point: Vector3) {
  // Two ends at the same spot seen from above give 0 / 0, thus NaN. `liesOnEdge` turns such an
  // edge down, so it never gets among the vetoes.
  const length = flatDistance(a, b);
  const [dx, dz] = [(b.x - a.x) / length, (b.z - a.z) / length];
  const [x, z] = [point.x - a.x, point.z - a.z];
  // `along` is signed: negative before `a`, more than `length` past `b`. For a = (0, 0), b = (2,
  // 0) and a point at (0.5, 0.1), it is 0.5 and `beside` is 0.1.
  return { length, along: x * dx + z * dz, beside: Math.abs(x * dz - z * dx) };
}

/** Routes sample an edge at other points from another start, so sharing a part of it counts. */
function runsOver(edge: Edge, from: Vector3, to: Vector3): boolean {
  const [start, end] = [placeOn(edge, from), placeOn(edge, to)];
  // On an edge of 1 m, a stretch from 0.4 to 1.5 shares 1 - 0.4 = 0.6 and counts. Walked back from
  // 0.8 to 0.2 it gives -0.6, so the opposite direction stays open, and merely touching an end
  // gives 0.
  const shared = Math.min(end.along, end.length) - Math.max(start.along, 0);
  return Math.max(start.beside, end.beside) <= TOLERANCE && shared > 5e-7;
}

function leavesAlike({ a, b, isTurn }: Edge, from: Vector3, to: Vector3): boolean {
  if (!isTurn || flatDistance(a, from) > TOLERANCE) return false;
  // Height is dropped because a turn on the spot depends only on the compass direction of the way.
  const headings = [b.clone().sub(a), to.clone().sub(from)].map((way) => way.setY(0));
  // A stretch of 2 mm or less has no usable heading and never matches. Beside an edge towards +x,
  // a way 0.5 rad off is avoided and one 1 rad off is not.
  return headings[1].length() > TOLERANCE && headings[0].angleTo(headings[1]) < SAME_HEADING;
}

function liesOnEdge({ from: a, to: b, proposedRoot, heading }: EdgeRefusal): boolean {
  if (![a, b, proposedRoot].every(isFinitePoint) || !isFiniteRotation(heading)) return false;
  const { length, along, beside } = placeOn({ a, b }, proposedRoot);
  const t = along / length;
  // The root must keep to the straight line between the ends: halfway from height 0 to 0.2 it is
  // expected at 0.1, give or take 2 mm.
  const rise = proposedRoot.y - (a.y + t * (b.y - a.y));
  return (
    length >= 1e-6 && t >= -1e-7 && t <= 1 + 1e-7 && beside <= 1e-7 && Math.abs(rise) <= TOLERANCE
  );
}

function provesTurn(source: Source, refusal: EdgeRefusal, isFootShape: boolean): boolean {
  const { from, to, proposedRoot, failure, turn } = refusal;
  if (failure.phase !== "departure-turn" || !turn?.native) return false;
  const { native, origin, progress } = turn;
  if (![origin, from, to, proposedRoot].every(isFinitePoint)) return false;
  // A turn that ended as "unsupported" counts only for a foot shape, and only if it names the same
  // reason as the refusal; otherwise the turn must have ended in contact.
  const isRefusedLanding =
    isFootShape && native.status === "unsupported" && native.reason === failure.reason;
  // The actor's front is +Z. Turned by the target rotation, it must point along the edge to within
  // about 0.00014 rad, or the turn belongs to another departure.
  const facing = new Vector3(0, 0, 1).applyQuaternion(turn.targetQuaternion);
  return (
    turn.session === source.session &&
    turn.actorRoot === source.character.root &&
    turn.geometry === source.room.actionGeometry &&
    turn.revision === source.revision &&
    turn.recipe.schema === "original-standing-turn-v1" &&
    progress > 0 &&
    progress <= 1 &&
    (native.status === "contact" || isRefusedLanding) &&
    native.source === TURN_SOURCE &&
    isSameProgress(native.progress, progress) &&
    [origin, proposedRoot].every((point) => point.distanceTo(from) <= 1e-8) &&
    flatDistance(from, to) > 1e-6 &&
    facing.dot(to.clone().sub(from).setY(0).normalize()) > 1 - 1e-8
  );
}

/** Whether legs alone move the vertex. */
function isLowerLimb({ model, bones }: MeasuredActor, actor: SkinCollision["actor"]): boolean {
  const mesh = skinnedMeshes(model).find(
    ({ uuid }) => uuid === (actor.sourceMeshId ?? actor.meshId),
  );
  // An unknown mesh leaves both attributes undefined, and the next line then answers false instead
  // of throwing.
  const { skinIndex, skinWeight } = mesh?.geometry.attributes ?? {};
  if (!mesh || !skinIndex || !skinWeight || !hasVertex(mesh, actor.vertex)) return false;
  const legs = new Set(SIDES.flatMap((side) => [...subtreeOf(bones[`${side}UpLeg`])]));
  const others = new Set(mesh.skeleton.bones.filter((bone) => !legs.has(bone)));
  // A vertex that shares even a little weight with a bone outside both legs is rejected, for
  // example one with 0.9 on a thigh and 0.1 on the hips.
  return weightOn(mesh, actor.vertex, legs) > 0 && weightOn(mesh, actor.vertex, others) === 0;
}

function blamesLeg(source: Source, refusal: EdgeRefusal, hit: SkinCollision): boolean {
  const { phase, reason, navigationHindrance } = refusal.failure;
  const isFootShape = navigationHindrance?.kind === "original-foot-shape-landing";
  const geometry = source.room.actionGeometry;
  // A refusal during the walk needs no further evidence of its phase, but one during the turn must
  // pass `provesTurn`. A foot shape has to carry its own reason and skips the limb test; any other
  // hit must be a skin penetration by a leg vertex. The mesh that was hit must still be part of
  // the geometry.
  return (
    (phase === "approach" || provesTurn(source, refusal, isFootShape)) &&
    (isFootShape
      ? reason === FOOT_SHAPE_LANDING
      : reason === SKIN_PENETRATION && isLowerLimb(source.character, hit.actor)) &&
    Number.isFinite(hit.depth) &&
    hit.depth > 0 &&
    isTriple(hit.position) &&
    Boolean(geometry && hasMesh(geometry, hit.world.meshKey))
  );
}

/** A route rises before what it steps over; the floor's own samples don't. */
const isUnder = (point: Vector3, sample: Vector3) =>
  flatDistance(sample, point) <= TOLERANCE &&
  sample.y <= point.y + TOLERANCE &&
  sample.y >= point.y - MAX_STEP - TOLERANCE;

function isWalkable(graph: Graph | undefined, { from, to }: EdgeRefusal): boolean {
  // The floor graph is asked without any vetoes, since the question is whether the edge exists at
  // all. No answer, or fewer than two points, means it doesn't.
  const way = graph?.canWalk?.(from, to);
  if (!way || way.length < 2 || !way.every(isFinitePoint)) return false;
  return isUnder(from, way[0]) && isUnder(to, way[way.length - 1]);
}

/** Why a refusal can't veto its edge; null if it can. */
function objection(source: Source, refusal: EdgeRefusal): string | null {
  const { character, room, session } = source;
  const { failure, proposedRoot, heading, turn } = refusal;
  const { navigationHindrance: receipt, phase } = failure;
  const pose = { phase, proposedRoot, heading, native: turn?.native };
  // A receipt is read back against this actor, room, session and pose, so one issued for another
  // pose can't veto this edge.
  const question = { character, room, sessionId: session.sessionId, ...pose };
  if (receipt && !readOriginalNavigationHindrance(receipt, question)) {
    return "route-pose-hindrance-source-changed";
  }
  // A receipt takes precedence over `firstCollision`. Its `amount` is copied to `depth` so that
  // `blamesLeg` can test both kinds alike.
  const hit = receipt ? { ...receipt, depth: receipt.amount } : failure.firstCollision;
  if (!hit || !blamesLeg(source, refusal, hit)) return "route-pose-unverified-lower-limb-rejection";
  if (!liesOnEdge(refusal)) return "route-pose-unbound-edge";
  return isWalkable(room.graph, refusal) ? null : "route-pose-unproved-source-edge";
}

/** It certifies nothing and exempts nothing. Once the room's geometry changes, it refuses all. */
export function createRoutePoseAvoidance(options: RouteAvoidanceOptions) {
  const { character, room, current, limit: wanted = MAX_VETOES } = options;
  // Whole numbers are clamped, so 9 becomes 4 and 0 becomes 1. A fraction such as 2.5 falls back
  // to 4.
  const limit = Number.isInteger(wanted) ? clamp(wanted, 1, MAX_VETOES) : MAX_VETOES;
  const revision = room.actionGeometry?.getRevision();
  // Compared one by one with `===`. The root's parent is among them, so moving the actor to
  // another parent node also ends the validity.
  const facts = () => [
    character.root,
    character.model,
    character.root.parent,
    room.graph,
    room.actionGeometry,
    room.actionGeometry?.getRevision(),
  ];
  const pinned = facts();
  let vetoed: Edge[] = [];
  let disposed = false;

  // `current` must return exactly true. The pinned facts are never renewed, so after a lasting
  // change a new avoidance has to be created.
  const isCurrent = () =>
    !disposed && current?.() === true && facts().every((fact, at) => fact === pinned[at]);
  // Each pair of neighbouring points is tested against each veto. Index 0 has no predecessor, so a
  // path of one point or none passes.
  const avoids = (meets: typeof runsOver) => (points: readonly Vector3[]) =>
    vetoed.every((edge) => points.every((to, at) => !at || !meets(edge, points[at - 1], to)));
  const avoidsVetoes = avoids(runsOver);
  // Stricter than `avoidsVetoes`: it also shuns ways that would repeat a refused turn from the
  // same spot.
  const turnsElsewhere = avoids((...way) => runsOver(...way) || leavesAlike(...way));
  const edgeAllowed = (points: readonly Vector3[]) => isCurrent() && avoidsVetoes(points);

  function whyNot(refusal: EdgeRefusal): string | null {
    if (!isCurrent()) return "route-pose-source-changed";
    const reason = objection({ ...options, revision }, refusal);
    if (reason) return reason;
    // Asked again because `objection` calls into the graph and the receipt reader, during which
    // the sources may have changed.
    if (!isCurrent()) return "route-pose-unproved-source-edge";
    // Tested before the duplicate check, so once the budget is spent a repeated edge is also
    // reported as exhausted.
    if (vetoed.length >= limit) return "route-pose-retry-budget-exhausted";
    return avoidsVetoes([refusal.from, refusal.to]) ? null : "route-pose-edge-already-rejected";
  }

  return {
    /** Vetoes the edge in its direction. */
    reject(refusal: EdgeRefusal): EdgeVerdict {
      const reason = whyNot(refusal);
      if (reason) return { status: "blocked", reason };
      const isTurn = refusal.failure.phase === "departure-turn";
      // Vectors are mutable, so the veto keeps copies that the caller can't shift later.
      vetoed.push({ a: refusal.from.clone(), b: refusal.to.clone(), isTurn });
      return { status: "ready", rejections: vetoed.length };
    },
    route(from: Vector3, to: Vector3): Vector3[] | null {
      const { graph } = room;
      if (!graph || !isCurrent() || !isFinitePoint(from) || !isFinitePoint(to)) return null;
      // The strict search comes first. If it finds nothing, a similar departure heading is
      // tolerated, but a vetoed edge still isn't.
      const search = () =>
        graph.route(from, to, { edgeAllowed: turnsElsewhere }) ??
        graph.route(from, to, { edgeAllowed: avoidsVetoes });
      // Both searches run inside one `withRouteQueries` call where the graph offers it.
      const path = graph.withRouteQueries ? graph.withRouteQueries(search) : search();
      // The finished path is tested again as a whole, along with the sources, before it is handed
      // out. It uses the looser rule, or paths from the second search would be lost.
      return path && edgeAllowed(path) ? path : null;
    },
    edgeAllowed,
    // From here on `reject` and `route` refuse, and the snapshot counts 0 rejections.
    dispose(): void {
      disposed = true;
      vetoed = [];
    },
    get snapshot() {
      return Object.freeze({ rejections: vetoed.length, limit, disposed, revision });
    },
  };
}
