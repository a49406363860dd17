/** What a planner found, frozen; and the working copy of it that one execution may write on. */
import {
  Box3,
  Matrix3,
  Matrix4,
  type QuaternionTuple,
  type Vector3,
  type Vector3Tuple,
} from "three";
import {
  BORROWED_KEYS,
  isMathsValue,
  isNumberBuffer,
  isRecord,
  isSceneObject,
  isVertexData,
} from "./borrowed.ts";

/** Cursors that an execution writes into its anchor. No copy carries them on. */
const RUNTIME_FIELDS: ReadonlySet<string> = new Set([
  "visibleProgress",
  "standingQuaternion",
  "standingHip",
  "entryFeet",
  "exitFromProgress",
  "transitionClock",
  "cursor",
]);

export type ContactRole = "seat" | "bed" | "standing";

/** The little of an anchor that a plan's coverage is told from. */
export interface CoveredAnchor {
  key?: string;
  contactTrajectory?: object | null;
  seatConstraint?: object | null;
  seatEntryStanding?: { coverage?: string } | null;
  bedEntryStanding?: { status?: string; coverage?: string } | null;
}

export interface PlanningResult<Anchor> {
  id?: string;
  recipe?: { role: ContactRole };
  anchor: Anchor;
  path?: readonly Vector3[] | null;
  plantProof?: { transition?: ArrayLike<unknown> | null } | null;
}

export interface PlanBinding<Producer> {
  /** The ids of the visible root and model. */
  actor?: string | null;
  model?: string | null;
  planningVersion?: number;
  geometryRevision?: number | null;
  sourceKey?: string | null;
  producer?: Producer | null;
}

export interface PlanStart {
  position: Vector3Tuple;
  quaternion: QuaternionTuple;
}

/** What planning proved. Between its samples nothing is proved: each frame is judged again. */
export type ContactCoverage = ReturnType<typeof coverageOf>;

/** Frozen throughout, vectors included: copy them before computing. */
export interface ContactPlan<Anchor extends CoveredAnchor = CoveredAnchor, Producer = object> {
  readonly schema: "marquil-contact-plan/v1";
  readonly version: 1;
  readonly id: string;
  readonly role: ContactRole;
  readonly binding: Readonly<PlanBinding<Producer>>;
  readonly start: Readonly<PlanStart> | null;
  readonly coverage: ContactCoverage;
  readonly trajectory: NonNullable<Anchor["contactTrajectory"]> | null;
  readonly anchor: Anchor;
  readonly path: readonly Vector3[];
}

export interface ExecutionTag {
  readonly schema: "marquil-contact-execution/v1";
  readonly sessionId: string | number | null;
  readonly contactPlanId: string | null;
}

interface Receipt {
  anchor?: CoveredAnchor | null;
  path?: readonly Vector3[] | null;
  request?: object | null;
  contactPlan?: ContactPlan;
}

/** An admission with an anchor and a path of its own. */
export type Materialized<Admission> = Admission & { readonly executionPlan: ExecutionTag };

function copyFacts<Value>(value: Value, immutable: boolean, strip: boolean): Value {
  const copies = new Map<object, object>();
  const seal = <Kept extends object>(kept: Kept) => (immutable ? Object.freeze(kept) : kept);
  const copy = (item: unknown): unknown => {
    if (!isRecord(item)) return item;
    // Before the test for operations: a node's quaternion carries a callback of its own.
    if (isMathsValue(item)) {
      const clone = item.clone();
      if (clone instanceof Matrix3 || clone instanceof Matrix4) seal(clone.elements);
      if (clone instanceof Box3) [clone.min, clone.max].forEach(seal);
      return seal(clone);
    }
    if (isNumberBuffer(item)) return immutable ? seal([...item]) : item.slice();
    if (isSceneObject(item) || isVertexData(item)) return item;
    const known = copies.get(item);
    if (known) return known;
    const fields = Object.entries(item);
    if (fields.some(([, field]) => typeof field === "function")) return item;
    const made = Array.isArray(item) ? [] : {};
    copies.set(item, made);
    for (const [key, field] of fields) {
      if (strip && RUNTIME_FIELDS.has(key)) continue;
      Reflect.set(made, key, BORROWED_KEYS.has(key) ? field : copy(field));
    }
    return seal(made);
  };
  return copy(value) as Value;
}

/**
 * A deep copy without execution cursors. Scene objects, records with operations and whatever stands
 * under a borrowed key are shared, and never frozen.
 */
export const clonePlanningFacts = <Value>(value: Value, { immutable = false } = {}): Value =>
  copyFacts(value, immutable, true);

function roleOf({ recipe, id }: PlanningResult<unknown>): ContactRole {
  if (recipe) return recipe.role;
  if (id === "sleep") return "bed";
  return id === "plant" ? "standing" : "seat";
}

function coverageOf(
  { anchor, path, plantProof }: PlanningResult<CoveredAnchor>,
  role: ContactRole,
) {
  const support = anchor.seatConstraint
    ? "original-final-seat-body-fit"
    : "original-support-preflight";
  const sweep = role === "seat" ? "eleven-torso-capsule-samples" : "runtime-required";
  return Object.freeze({
    schema: "marquil-contact-coverage/v1",
    route: path?.length ? "original-floor-route" : "in-place",
    contact: plantProof ? "original-plant-skin-sole-wrist" : support,
    transition: plantProof?.transition?.length === 19 ? "nineteen-original-pose-samples" : sweep,
    standingEntry:
      anchor.seatEntryStanding?.coverage ?? anchor.bedEntryStanding?.coverage ?? "runtime-required",
    continuousSkinCertified: false,
    executionGuardRequired: true,
  });
}

let plansMade = 0;

export function createPlanningContactPlan<Anchor extends CoveredAnchor, Producer = object>(
  result: PlanningResult<Anchor>,
  {
    binding = {},
    start = null,
  }: { binding?: PlanBinding<Producer>; start?: PlanStart | null } = {},
): ContactPlan<Anchor, Producer> {
  const role = roleOf(result);
  return Object.freeze({
    schema: "marquil-contact-plan/v1",
    version: 1,
    id: `contact-plan:${++plansMade}`,
    role,
    binding: copyFacts(binding, true, false),
    start: copyFacts(start, true, false),
    coverage: coverageOf(result, role),
    trajectory: copyFacts(result.anchor.contactTrajectory ?? null, true, true),
    anchor: copyFacts(result.anchor, true, true),
    path: copyFacts(result.path ?? [], true, true),
  });
}

/** The copy grants nothing by itself: only the action context can tie it to its admission. */
export function materializePlanningPlan<Admission extends Receipt>(
  receipt: Admission,
  { sessionId = null }: { sessionId?: ExecutionTag["sessionId"] } = {},
): Materialized<Admission> {
  const { contactPlan, request } = receipt;
  const anchor = clonePlanningFacts(contactPlan?.anchor ?? receipt.anchor);
  return {
    ...receipt,
    anchor,
    path: clonePlanningFacts(contactPlan?.path ?? receipt.path ?? []),
    request: request && { ...request, anchor },
    executionPlan: Object.freeze({
      schema: "marquil-contact-execution/v1",
      sessionId,
      contactPlanId: contactPlan?.id ?? null,
    }),
  };
}
