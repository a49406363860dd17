/** What a thing's trusted names allow a pet to do on it, and what measurements have proved. */
import {
  CONSTRAINT_WORDS,
  ROLE_WORDS,
  type SceneSurfaceRole,
  SILL_SURFACES,
  WINDOW_LABELS,
  type Words,
} from "./activity-words.ts";
import { SUPPORT_NORMAL_Y } from "./pet-geometry.ts";

export const sceneActivities = ["stand", "sit", "rest", "sleep", "look", "walk", "jump"] as const;
export type SceneActivity = (typeof sceneActivities)[number];
type Constraint = keyof typeof CONSTRAINT_WORDS;

export interface Provenance {
  source: string;
  verified: boolean;
  reference?: string;
  revision?: string;
}

export interface SceneObjectDescription {
  id: string;
  category?: string | null;
  name?: string;
  provenance?: Provenance;
  metadata?: { opening_kind?: unknown; runtime_surface?: unknown; provenance?: Provenance };
}

export interface SceneActivityPolicy {
  objectId: string;
  role: SceneSurfaceRole;
  classification: "candidate" | "excluded";
  candidateActivities: readonly SceneActivity[];
  preferredActivities: readonly SceneActivity[];
  constraints: Constraint[];
  reasons: string[];
  provenance: Provenance;
  metadataProvenance?: Provenance;
}

const PREFERRED: Record<SceneSurfaceRole, readonly SceneActivity[]> = {
  floor: ["walk", "look"],
  bed: ["rest", "sleep"],
  seat: ["sit", "rest"],
  tabletop: ["look", "stand"],
  sill: ["look", "sit"],
  shelf: ["look", "stand"],
  platform: ["walk", "stand"],
  step: ["walk", "stand"],
  generic: ["stand", "look"],
};

const UNVERIFIED: Provenance = { source: "unverified", verified: false };

const isTrusted = ({ verified, source }: Provenance) =>
  verified === true && source !== "unverified";

const plain = (value: unknown) => (typeof value === "string" ? value.trim().toLowerCase() : "");

const names = ({ chinese, english, exact }: Words, label: string) =>
  chinese?.test(label) || english?.test(label) || exact?.includes(label);

/** The reasons whose condition holds, in their order. */
const reasonsOf = (conditions: Record<string, unknown>) =>
  Object.keys(conditions).filter((reason) => conditions[reason]);

function constraintsOf(labels: string[], opening: string, surface: string): Constraint[] {
  const isWindow = opening === "window" || labels.some((label) => WINDOW_LABELS.includes(label));
  const byOpening: Partial<Record<Constraint, boolean>> = {
    "moving-door": opening === "door",
    "vertical-object": isWindow && !SILL_SURFACES.includes(surface),
  };
  return (Object.entries(CONSTRAINT_WORDS) as [Constraint, Words][])
    .filter(
      ([constraint, words]) =>
        byOpening[constraint] ||
        words.surfaces.includes(surface) ||
        labels.some((label) => names(words, label)),
    )
    .map(([constraint]) => constraint);
}

function roleOf(labels: string[], surface: string): SceneSurfaceRole {
  const rules = [
    ROLE_WORDS.find(({ surfaces }) => surfaces.includes(surface)),
    ...labels.map((label) => ROLE_WORDS.find((words) => names(words, label))),
  ];
  return rules.find(Boolean)?.role ?? "generic";
}

export function classifySceneActivityObject(object: SceneObjectDescription): SceneActivityPolicy {
  const { id, category, name, metadata, provenance = UNVERIFIED } = object;
  const metadataProvenance = metadata?.provenance ?? provenance;
  const labels = isTrusted(provenance) ? [category, name].map(plain).filter(Boolean) : [];
  const known = isTrusted(metadataProvenance) ? metadata : undefined;
  const surface = plain(known?.runtime_surface);
  const constraints = constraintsOf(labels, plain(known?.opening_kind), surface);
  const role = roleOf(labels, surface);
  const isExcluded = constraints.length > 0;
  const candidacy = role === "generic" ? "unclassified-surface-candidate" : `verified-${role}`;
  return {
    objectId: id,
    role,
    classification: isExcluded ? "excluded" : "candidate",
    candidateActivities: isExcluded ? [] : sceneActivities,
    preferredActivities: isExcluded ? [] : PREFERRED[role],
    constraints,
    reasons: [
      ...(isExcluded ? constraints.map((constraint) => `verified-${constraint}`) : [candidacy]),
      ...reasonsOf({
        "unverified-semantics-ignored": !isTrusted(provenance) && (category || name),
        "unverified-metadata-ignored": metadata && !known,
      }),
    ],
    provenance: { ...provenance },
    metadataProvenance: metadata && { ...metadataProvenance },
  };
}

/** A wall or a window: no pet stands on it, but it may have a sill. */
export const isOnlyVertical = ({ constraints }: SceneActivityPolicy) =>
  constraints.length === 1 && constraints[0] === "vertical-object";

export type Verdict = "pass" | "fail" | "pending";
export type PetPose = "sit" | "rest" | "sleep";
type Check =
  "support" | "footprint" | "bodyClear" | "turnClear" | "walkPath" | "jumpUp" | "jumpDown";

export interface RuntimeEvidence extends Partial<Record<Check, Verdict>> {
  actorId: string;
  surfaceId: string;
  geometryRevision: number;
  poses?: Partial<Record<PetPose, Verdict>>;
}

export interface SurfaceEvidence {
  objectId: string;
  surfaceId: string;
  source: string;
  geometryRevision: number;
  normalY: number;
  runtime?: RuntimeEvidence;
}

interface Present {
  actorId: string;
  geometryRevision: number;
}

export interface SceneSurfaceActivity
  extends Pick<SceneActivityPolicy, "objectId" | "role" | "provenance" | "metadataProvenance">,
    Present {
  surfaceId: string;
  status: "available" | "pending" | "excluded";
  availableActivities: SceneActivity[];
  /** Why each of the other activities is denied. */
  reasons: Partial<Record<SceneActivity, string[]>>;
}

function sharedDenials(policy: SceneActivityPolicy, evidence: SurfaceEvidence, current: Present) {
  const { runtime, geometryRevision: revision, normalY } = evidence;
  const isFresh =
    Number.isSafeInteger(revision) && revision >= 0 && revision === current.geometryRevision;
  return [
    ...reasonsOf({ "actor-missing": !current.actorId }),
    ...(policy.classification === "excluded" ? policy.reasons : []),
    ...reasonsOf({
      "object-mismatch": evidence.objectId !== policy.objectId,
      "surface-missing": !evidence.surfaceId,
      "original-triangles-required": evidence.source !== "original-triangles",
      "stale-geometry": !isFresh,
      "non-supporting-surface": !(normalY >= SUPPORT_NORMAL_Y && normalY <= 1),
      "runtime-validation-pending": !runtime,
      "actor-mismatch": runtime && runtime.actorId !== current.actorId,
      "surface-mismatch": runtime && runtime.surfaceId !== evidence.surfaceId,
      "stale-runtime-validation": runtime && runtime.geometryRevision !== current.geometryRevision,
    }),
  ];
}

function checkDenials(activity: SceneActivity, runtime: RuntimeEvidence): string[] {
  const { poses = {} } = runtime;
  const turn = { "turn-clearance": runtime.turnClear };
  const ownChecks: Record<SceneActivity, Record<string, Verdict | undefined>> = {
    stand: {},
    sit: { "sit-pose": poses.sit },
    rest: { "rest-pose": poses.rest },
    sleep: { "sleep-pose": poses.sleep },
    look: turn,
    walk: { ...turn, "walk-path": runtime.walkPath },
    jump: { ...turn, "entry-arc": runtime.jumpUp, "return-arc": runtime.jumpDown },
  };
  const { support, footprint, bodyClear } = runtime;
  return Object.entries({ support, footprint, "body-clearance": bodyClear, ...ownChecks[activity] })
    .filter(([, verdict]) => verdict !== "pass")
    .map(([label, verdict]) => `${label}-${verdict === "fail" ? "failed" : "pending"}`);
}

export function evaluateSceneSurfaceActivity(
  policy: SceneActivityPolicy,
  evidence: SurfaceEvidence,
  current: Present,
): SceneSurfaceActivity {
  const shared = sharedDenials(policy, evidence, current);
  const reasons: SceneSurfaceActivity["reasons"] = {};
  for (const activity of sceneActivities) {
    const denials = [
      ...shared,
      ...reasonsOf({ "activity-excluded": !policy.candidateActivities.includes(activity) }),
      ...(evidence.runtime ? checkDenials(activity, evidence.runtime) : []),
    ];
    if (denials.length) reasons[activity] = denials;
  }
  const availableActivities = sceneActivities.filter((activity) => !reasons[activity]);
  const mayStillPass = Object.values(reasons).some((denials) =>
    denials.every((denial) => denial.endsWith("-pending")),
  );
  const unavailable = mayStillPass ? "pending" : "excluded";
  return {
    objectId: policy.objectId,
    surfaceId: evidence.surfaceId,
    actorId: current.actorId,
    role: policy.role,
    geometryRevision: evidence.geometryRevision,
    status: availableActivities.length ? "available" : unavailable,
    availableActivities,
    reasons,
    provenance: { ...policy.provenance },
    metadataProvenance: policy.metadataProvenance && { ...policy.metadataProvenance },
  };
}
