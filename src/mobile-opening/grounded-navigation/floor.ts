/** The judge of grounded navigation: where a resident can stand, and walk in a straight line. */
import { type Box3, Vector3 } from "three";
import { OldestOutMap } from "../../lib/oldest-out-map.ts";
import type { MeshSurfaceHit } from "../geometry/presence-geometry-runtime.ts";
import { fitsWithin, type TakeSample } from "../navigation/graph/floor-probes.ts";
import { flatDistance, sampleAt } from "../navigation/graph/polylines.ts";
import { isFinitePoint } from "../room-model/floor-graph-port.ts";
import type { MovementStep, MovementStepReceipt } from "../room-model/resident-room.ts";
import {
  GROUNDED_FLOOR_POLICIES,
  GROUNDED_FLOOR_POLICY,
  type GroundedFloorPolicy,
} from "./floor-policy.ts";
import { type Ground, measureFootprint, refuseSweep } from "./footprint.ts";

export interface GroundedFloorOptions extends Omit<Ground, "policy"> {
  bounds: Box3;
  policy?: GroundedFloorPolicy;
  current?(): boolean;
  getObstacleRevision?(): number;
  /** Whether no occupant is in the way. Asked for every answer, and never remembered. */
  extraBodyClear?(x: number, z: number, supportY: number): boolean;
  /** Contacts keep the whole witness of their triangle. */
  diagnosticWitness?: boolean;
}

interface Finding {
  status: "supported";
  /** Tells which floor has measured. */
  owner: object;
  revision: string;
  evidence: string;
}

export interface GroundedContact extends Finding {
  /** The root point. */
  point: Vector3;
  supportY: number;
  bodyBaseY: number;
  supportKind: "architecture";
  bodyClear: true;
  footprintRadius: number;
  heightSpread: number;
  contacts: readonly (MeshSurfaceHit & { triangle?: number | null })[];
}

export interface GroundedSweepProof extends Finding {
  from: Vector3;
  to: Vector3;
  samples: number;
  spacing: number;
}

export interface GroundedRefusal {
  status: "blocked";
  reason: string;
  [detail: string]: unknown;
}

export interface SweepOptions {
  cache?: boolean;
  takeSample?: TakeSample;
}

export type GroundedFloor = ReturnType<typeof createLegacyGroundedFloor>;

type Standing = GroundedContact | GroundedRefusal;
type Sweep = GroundedSweepProof | GroundedRefusal;
type Floor = ReturnType<typeof openFloor>;

const OWNER_CHANGED = "grounded-owner-changed";
const OWNER_UNAVAILABLE = "grounded-owner-unavailable";

function openFloor(options: GroundedFloorOptions) {
  const { policy = GROUNDED_FLOOR_POLICY, support, bounds, floorY } = options;
  if (!GROUNDED_FLOOR_POLICIES.includes(policy)) {
    throw new TypeError("Verified grounded floor policy required");
  }
  if (!support?.seatGeometry || !bounds?.isBox3 || !Number.isFinite(floorY)) {
    throw new TypeError("Original geometry support, bounds and floorY required");
  }
  return {
    current: () => true,
    getObstacleRevision: () => 0,
    extraBodyClear: () => true,
    ...options,
    policy,
    owner: Object.freeze({}),
    contacts: new OldestOutMap<string, Standing>(16_000),
    proofs: new OldestOutMap<string, GroundedSweepProof>(8000),
    lastRevision: null as string | null,
    diagnostics: {
      contacts: 0,
      contactCacheHits: 0,
      sweepProofs: 0,
      sweepSamples: 0,
      sweepCacheHits: 0,
      refusals: {} as Record<string, number>,
    },
  };
}

function orNull<Value>(read: () => Value | null): Value | null {
  try {
    return read();
  } catch {
    return null;
  }
}

const geometryRevision = ({ current, support }: Floor) =>
  orNull(() => {
    const revision = current() === true ? support.getSupportRevision() : null;
    return Number.isFinite(revision) && current() === true ? revision : null;
  });

/** Null while the floor has no owner. Nothing that was cached outlives a change. */
function refresh(floor: Floor): string | null {
  const geometry = geometryRevision(floor);
  const obstacles = geometry === null ? null : orNull(floor.getObstacleRevision);
  const holds = Number.isFinite(obstacles) && geometryRevision(floor) === geometry;
  const revision = holds ? `${geometry}:${obstacles}` : null;
  if (revision !== floor.lastRevision) {
    floor.contacts.clear();
    floor.proofs.clear();
    floor.lastRevision = revision;
  }
  return revision;
}

function refuse({ diagnostics }: Floor, reason: string, detail?: object): GroundedRefusal {
  diagnostics.refusals[reason] = (diagnostics.refusals[reason] ?? 0) + 1;
  return { status: "blocked", reason, ...detail };
}

const briefHit = ({ id, kind, y, meshKey, normalY, triangleWitness }: MeshSurfaceHit) => {
  return { id, kind, y, meshKey, normalY, triangle: triangleWitness?.triangle ?? null };
};

function measure(floor: Floor, x: number, z: number, revision: string): Standing {
  floor.diagnostics.contacts += 1;
  const found = measureFootprint(floor, x, z);
  if ("reason" in found) return refuse(floor, found.reason, found.detail);
  const { hits, supportY, heightSpread } = found;
  return {
    status: "supported",
    owner: floor.owner,
    revision,
    evidence: floor.policy.version,
    point: new Vector3(x, supportY + floor.policy.rootSkin, z),
    supportY,
    bodyBaseY: supportY,
    supportKind: "architecture",
    bodyClear: true,
    footprintRadius: floor.policy.footRadius,
    heightSpread,
    contacts: hits.map((hit) => Object.freeze(floor.diagnosticWitness ? hit : briefHit(hit))),
  };
}

function expose(floor: Floor, contact: GroundedContact): Standing {
  const { point, supportY, contacts } = contact;
  const isFree = orNull(() => floor.extraBodyClear(point.x, point.z, supportY) === true);
  if (isFree === null) return refuse(floor, "grounded-dynamic-body-query-failed");
  if (!isFree) return refuse(floor, "grounded-dynamic-body-collision");
  return { ...contact, point: point.clone(), contacts: [...contacts] };
}

/** Whoever asks looks at the revision again afterwards: a sweep does so once for all its samples. */
function standingAt(floor: Floor, x: number, z: number, revision: string): Standing {
  if (!fitsWithin(floor.bounds, x, z)) return refuse(floor, "grounded-outside-original-bounds");
  const key = `${x},${z}`;
  const known = floor.contacts.get(key);
  const standing = known ?? measure(floor, x, z, revision);
  if (known) floor.diagnostics.contactCacheHits += 1;
  else if (floor.lastRevision === revision) floor.contacts.set(key, standing);
  return standing.status === "supported" ? expose(floor, standing) : { ...standing };
}

function contactAt(floor: Floor, x: number, z: number): Standing {
  const revision = refresh(floor);
  if (revision === null) return refuse(floor, OWNER_UNAVAILABLE);
  const standing = standingAt(floor, x, z, revision);
  return refresh(floor) === revision ? standing : refuse(floor, OWNER_CHANGED);
}

function inspect(floor: Floor, point: Vector3): Standing {
  if (!isFinitePoint(point)) return refuse(floor, "grounded-point-invalid");
  const contact = contactAt(floor, point.x, point.z);
  if (contact.status !== "supported") return contact;
  if (Math.abs(point.y - contact.point.y) <= floor.policy.maxRootGap) return contact;
  const heights = { actualY: point.y, contactRootY: contact.point.y };
  return refuse(floor, "grounded-root-height-mismatch", heights);
}

/** The root point of every sample. A replay leaves out the static tests between them. */
function sweep(
  floor: Floor,
  from: Vector3,
  to: Vector3,
  { takeSample, isReplay, revision }: SweepOptions & { isReplay: boolean; revision: string },
): Vector3[] | GroundedRefusal {
  const count = Math.max(1, Math.ceil(flatDistance(from, to) / floor.policy.sweepSpacing));
  const roots: Vector3[] = [];
  for (let sample = 0; sample <= count; sample += 1) {
    if (takeSample?.() === false) return refuse(floor, "grounded-sweep-budget");
    floor.diagnostics.sweepSamples += 1;
    const contact = standingAt(floor, ...sampleAt(from, to, sample, count), revision);
    if (contact.status !== "supported") {
      return isReplay
        ? refuse(floor, "grounded-cached-sweep-live-contact-refused")
        : refuse(floor, "grounded-sweep-contact-unavailable", { sample, cause: contact.reason });
    }
    const reason = sample > 0 && !isReplay && refuseSweep(floor, roots[sample - 1], contact.point);
    if (reason) return refuse(floor, reason);
    roots.push(contact.point);
  }
  return roots;
}

function proveSegment(floor: Floor, from: Vector3, to: Vector3, options: SweepOptions = {}): Sweep {
  const { cache = true, takeSample } = options;
  if (!isFinitePoint(from) || !isFinitePoint(to)) return refuse(floor, "grounded-segment-invalid");
  const revision = refresh(floor);
  if (revision === null) return refuse(floor, OWNER_UNAVAILABLE);
  const key = `${from.x},${from.z},${to.x},${to.z}`;
  const known = cache ? floor.proofs.get(key) : undefined;
  if (known) floor.diagnostics.sweepCacheHits += 1;
  const roots = sweep(floor, from, to, { takeSample, isReplay: Boolean(known), revision });
  if (refresh(floor) !== revision) return refuse(floor, OWNER_CHANGED);
  if (!Array.isArray(roots)) return roots;
  const proof: GroundedSweepProof = known ?? {
    status: "supported",
    owner: floor.owner,
    revision,
    evidence: floor.policy.version,
    from: roots[0],
    to: roots[roots.length - 1],
    samples: roots.length,
    spacing: floor.policy.sweepSpacing,
  };
  if (!known) floor.diagnostics.sweepProofs += 1;
  if (!known && cache) floor.proofs.set(key, proof);
  return { ...proof, from: proof.from.clone(), to: proof.to.clone() };
}

export function createLegacyGroundedFloor(options: GroundedFloorOptions) {
  const floor = openFloor(options);
  const { support, policy, owner, diagnostics } = floor;
  const batch = support.batchQueries;
  return {
    contactAt: (x: number, z: number) => batch(() => contactAt(floor, x, z)),
    /** The contact under a root point, which must lie at its height. */
    inspect: (point: Vector3) => batch(() => inspect(floor, point)),
    proveSegment: (from: Vector3, to: Vector3, sweepOptions?: SweepOptions) =>
      batch(() => proveSegment(floor, from, to, sweepOptions)),
    /** Measures a step once more, and puts it on the floor. No two steps are alike, so none is kept. */
    admitMovementStep({ from, to }: MovementStep): MovementStepReceipt {
      const proof = batch(() => proveSegment(floor, from, to, { cache: false }));
      if (proof.status !== "supported") return { status: "blocked", reason: proof.reason };
      return { status: "supported", position: proof.to, evidence: proof.evidence };
    },
    revision: () => refresh(floor),
    geometryRevision: () => geometryRevision(floor),
    isCurrent: () => refresh(floor) !== null,
    diagnostics,
    policy,
    owner,
  };
}
