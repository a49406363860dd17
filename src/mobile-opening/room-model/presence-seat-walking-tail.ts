/** The last few centimetres of a walk to a seat's side, nearer than the floor graph dares to go. */
import { type Quaternion, Vector3 } from "three";
import { abortError } from "../../lib/abort.ts";
import { isTriple, type Triple } from "../../lib/numbers.ts";
import {
  flatDistance,
  headingOf,
  isFinitePoint,
  isFiniteRotation,
  rotationGap,
  yawRotation,
} from "../body/standing.ts";

export const SEAT_WALKING_TAIL_SCHEMA = "marquil-original-seat-walking-tail/v1";
const PROOF_SCHEMA = "marquil-seat-standing-entry/v1";
const PROOF_COVERAGE =
  "original-neutral-stand-and-idle-sole-envelope-plus-all-original-vertex-endpoints";
const SCOPE = "actor-certified-sampled-tail-ordinary-runtime-walking-and-landing-remain-required";

const SPACING = 0.025;
const MAX_POINTS = 6;

/** What a certifier answers: a proof that the body can stand at a point, or a refusal. */
export interface StandingVerdict {
  status: string;
  reason?: string;
  schema?: string;
  coverage?: string;
  continuousTrajectory?: boolean;
  poses?: number;
  skinVertices?: number;
  maxBoneLengthError?: number;
  point?: readonly number[];
  arrivalQuaternion?: readonly number[];
  seatedQuaternion?: readonly number[];
  /** The same for a body that faces the other way. */
  reverseProof?: StandingVerdict | null;
}

/** An accepted tail, as a seat anchor carries it. */
export interface SeatWalkingTailDescriptor {
  schema: typeof SEAT_WALKING_TAIL_SCHEMA;
  /** Where the walk ended without the tail, and where it ends now. */
  originalStation: Readonly<Triple>;
  station: Readonly<Triple>;
  checks: number;
  distance: number;
  /** In walking order; the last is `station`. */
  samples: readonly Readonly<Triple>[];
  sourceRevision: number;
  continuousTrajectory: false;
  runtimeOwner: "existing-walk-then-original-landing";
  scope: string;
}

export interface SeatWalkingTail<Proof> {
  status: "ready" | "unchanged";
  points: Vector3[];
  checks: number;
  /** Of the last point. */
  proof: Proof | null;
  reason?: string | null;
  distance?: number;
  continuousTrajectory?: false;
  scope?: string;
}

export interface TailProgress {
  stage: "seat-walking-tail-proof";
  checks: number;
  points: number;
}

export interface TailRequest<Proof, Step> {
  origin: Vector3;
  target: Vector3;
  forward: Vector3;
  seatedQuaternion: Quaternion;
  remainingChecks?: number;
  certify(
    point: Vector3,
    arrival: Quaternion,
    seated: Quaternion,
    reverse: Quaternion,
  ): Generator<Step, Proof>;
  current?(): boolean;
}

const equals = (given: readonly number[] | undefined, wanted: readonly number[]) =>
  given?.length === wanted.length && wanted.every((part, at) => Math.abs(given[at] - part) <= 1e-9);

function proves(
  proof: StandingVerdict | null | undefined,
  point: Vector3,
  arrival: Quaternion,
  seated: Quaternion,
): boolean {
  if (proof?.status !== "ready") return false;
  const { skinVertices = 0, maxBoneLengthError = Number.NaN } = proof;
  return (
    proof.schema === PROOF_SCHEMA &&
    proof.coverage === PROOF_COVERAGE &&
    proof.continuousTrajectory === false &&
    proof.poses === (rotationGap(arrival, seated) > 1e-12 ? 2 : 1) &&
    Number.isInteger(skinVertices) &&
    skinVertices > 0 &&
    Number.isFinite(maxBoneLengthError) &&
    maxBoneLengthError <= 0.002 &&
    equals(proof.point, point.toArray()) &&
    equals(proof.arrivalQuaternion, arrival.toArray()) &&
    equals(proof.seatedQuaternion, seated.toArray())
  );
}

/** The way along the seat's front to its middle, and how many points the checks pay for. */
function tailCourse(request: TailRequest<unknown, unknown>) {
  const { origin, target, forward, seatedQuaternion, remainingChecks = 0 } = request;
  const isSound =
    [origin, target, forward].every(isFinitePoint) && isFiniteRotation(seatedQuaternion);
  if (!isSound || !Number.isInteger(remainingChecks)) return null;
  const lateral = new Vector3(forward.z, 0, -forward.x).normalize();
  const offset = target.clone().sub(origin).dot(lateral);
  // Each point costs two checks, and so does the origin.
  const affordable = Math.floor(remainingChecks / 2) - 1;
  const count = Math.min(MAX_POINTS, affordable, Math.floor(Math.abs(offset) / SPACING));
  return count < 1 ? null : { lateral: lateral.multiplyScalar(Math.sign(offset)), count };
}

/** Keeps each step at which the body can stand facing both ways. It permits no movement by itself. */
export function* proposeSeatWalkingTail<Proof extends StandingVerdict, Step>(
  request: TailRequest<Proof, Step>,
): Generator<Step | TailProgress, SeatWalkingTail<Proof>> {
  const { origin, seatedQuaternion: seated, certify, current } = request;
  const tail: SeatWalkingTail<Proof> = { status: "unchanged", points: [], checks: 0, proof: null };
  const course = tailCourse(request);
  if (!course) return tail;
  const { lateral, count } = course;
  const heading = headingOf(lateral);
  const reverse = heading.clone().multiply(yawRotation(Math.PI));
  const check = () => {
    if (current?.() !== true) throw abortError("Seat walking tail source retired");
  };
  let reason: string | null = null;
  for (let step = 0; step <= count && !reason; step += 1) {
    const point = origin.clone().addScaledVector(lateral, step * SPACING);
    check();
    const proof = yield* certify(point, heading, seated, reverse);
    check();
    tail.checks += proof.status === "ready" ? 2 : 1;
    const holds =
      proves(proof, point, heading, seated) && proves(proof.reverseProof, point, reverse, seated);
    if (!holds && step === 0) {
      return {
        ...tail,
        reason: proof.reason ?? "original-tail-origin-not-bidirectionally-qualified",
      };
    }
    if (!holds) reason = proof.reason ?? "original-tail-stand-proof-incomplete";
    else if (step > 0) {
      Object.assign(tail, { status: "ready", proof });
      tail.points.push(point);
      yield { stage: "seat-walking-tail-proof", checks: tail.checks, points: tail.points.length };
    }
  }
  const distance = tail.points.length * SPACING;
  return { ...tail, reason, distance, continuousTrajectory: false, scope: SCOPE };
}

type Corridor = Pick<
  SeatWalkingTailDescriptor,
  "schema" | "originalStation" | "station" | "samples"
>;

/** The corridor's points from the first station on, and how far along it a point lies. */
function readCorridor({ schema, originalStation, station, samples }: Corridor) {
  const isListed = Array.isArray(samples) && samples.length > 0 && samples.length <= MAX_POINTS;
  if (schema !== SEAT_WALKING_TAIL_SCHEMA || !isListed) return null;
  if (![originalStation, station, ...samples].every(isTriple)) return null;
  const points = [originalStation, ...samples].map((point) => new Vector3().fromArray(point));
  const [start] = points;
  const axis = new Vector3(...station).sub(start).setY(0);
  const length = axis.length();
  if (length < 1e-8) return null;
  axis.normalize();
  const at = (point: Vector3) => point.clone().sub(start).dot(axis);
  const holds = (point: Vector3, heightTolerance: number) =>
    Math.abs(point.y - start.y) <= heightTolerance &&
    at(point) >= -1e-7 &&
    at(point) <= length + 1e-7 &&
    flatDistance(point, start.clone().addScaledVector(axis, at(point))) < 1e-6;
  const isSound =
    points.every(
      (point, step) => holds(point, 1e-8) && Math.abs(at(point) - step * SPACING) <= 1e-7,
    ) && equals(samples.at(-1), station);
  return isSound ? { points, at, holds } : null;
}

export interface CorridorRequest {
  from: Vector3;
  target: Vector3;
  descriptor: Corridor | null | undefined;
  /** A path that the route must equal. */
  remaining?: readonly Vector3[] | null;
  edgeAllowed?: ((points: readonly Vector3[]) => unknown) | null;
}

/** The tail's points between two places on it, either way; empty when `from` is at the target. */
export function seatWalkingCorridorRoute(request: CorridorRequest): Vector3[] | null {
  const { from, target, descriptor, remaining, edgeAllowed } = request;
  if (!descriptor || !isFinitePoint(from) || !isFinitePoint(target)) return null;
  const corridor = readCorridor(descriptor);
  if (!corridor?.holds(from, 0.003)) return null;
  const { points, at } = corridor;
  const destination = points.find((point) => point.distanceTo(target) <= 1e-8);
  if (!destination) return null;
  const sign = at(destination) >= at(from) ? 1 : -1;
  const beyond = (point: Vector3, mark: Vector3) => sign * (at(point) - at(mark)) > 1e-7;
  const route = points.filter((point) => beyond(point, from) && !beyond(point, destination));
  if (sign < 0) route.reverse();
  const isExpected =
    !remaining ||
    (remaining.length === route.length &&
      route.every((point, step) => point.distanceTo(remaining[step]) <= 1e-8));
  if (!isExpected) return null;
  return !edgeAllowed || edgeAllowed([from, ...route]) === true ? route : null;
}
