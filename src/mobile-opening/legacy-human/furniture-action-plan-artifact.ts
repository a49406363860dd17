/**
 * The rows of a furniture action plan: targets that were prepared ahead of time for one exact model.
 * A row proposes; the room that uses it holds it against its own floor.
 */
import type { Box3 } from "three";
import { isTriple, type Triple } from "../../lib/numbers.ts";
import { isRecord } from "../../lib/strict-records.ts";
import { type FurnitureAction, useOfCategory } from "../body/furniture-categories.ts";
import type { LoadedRoomIdentity } from "../room-files/loaded-room-identity.ts";
import { EXIT_KINDS, type ExitKind } from "./placement/exit-kinds.ts";

export {
  FURNITURE_ACTION_PLAN_SCHEMA,
  FURNITURE_ACTION_PLAN_VERSION,
} from "../room-files/action-plan-descriptor.ts";

export interface FurnitureActionPlan {
  schema: string;
  version: number;
  identity: { roomId: string; modelSha256: string; key: string };
  /** Each should be a `FurnitureActionPlanRow`, and is checked when it is asked for. */
  rows: readonly unknown[];
  structuralNavigation?: unknown;
}

export interface FurnitureActionPlanNomination {
  /** "ready", "point-fallback", or the planner's word for why it is neither. */
  plannedStatus: string;
  /** What the planner saw work with the body of `rigSha256`. */
  verification: { contact: boolean; exit: boolean; cancel: boolean };
  rigSha256: string;
  approach: Triple;
  position: Triple;
  quaternion?: [x: number, y: number, z: number, w: number];
  yaw: number;
  surface?: number;
  floorY: number;
  exitKind: ExitKind;
  orientationSource?: string;
  bedFrame?: { centre: Triple; forward: Triple; yaw: number };
  bedSupportProfile?: string;
  plannedExit?: { endpoint: Triple };
  plannedFallback?: { exit: Triple; cancelExit: Triple };
}

export interface FurnitureActionPlanRow {
  key: string;
  id: FurnitureAction;
  category: string;
  /** Where the furniture stood; the row is void once it stands elsewhere. */
  bounds: { min: Triple; max: Triple };
  nomination: FurnitureActionPlanNomination;
}

export interface NominationQuery {
  identity: LoadedRoomIdentity | null;
  key: string;
  id: FurnitureAction;
  category: string | null;
  bounds: Box3;
}

/** Metres. */
const BOUNDS_TOLERANCE = 0.002;
/** Where an identity key lists the digests of the model and of its source. */
const KEY_DIGESTS = [4, 5];

export const furnitureActionIds = (category: string | null): readonly FurnitureAction[] =>
  useOfCategory(category)?.actions ?? [];

/** The digests in an identity key. Its addresses are left out: a room is the same on any host. */
export function furnitureActionPlanGeometryKey(key: string): string {
  try {
    const members: unknown[] = JSON.parse(key);
    const digests = KEY_DIGESTS.map((at) => members[at]);
    return Array.isArray(members) && digests.some(Boolean) ? JSON.stringify(digests) : key;
  } catch {
    return key;
  }
}

export const isPlanFor = (planned: unknown, loaded: LoadedRoomIdentity | null) =>
  isRecord(planned) &&
  planned.roomId === loaded?.roomId &&
  typeof planned.key === "string" &&
  loaded?.modelSha256 != null &&
  planned.modelSha256 === loaded.modelSha256 &&
  furnitureActionPlanGeometryKey(planned.key) === furnitureActionPlanGeometryKey(loaded.key);

type Test = (value: unknown) => boolean;

const isText: Test = (value) => typeof value === "string";
const isFlag: Test = (value) => typeof value === "boolean";
const optional = (test: Test) => (value: unknown) => value === undefined || test(value);
const shaped = (members: Record<string, Test>) => (value: unknown) =>
  isRecord(value) && Object.entries(members).every(([name, test]) => test(value[name]));
const isRotation: Test = (value) =>
  Array.isArray(value) &&
  value.length === 4 &&
  value.every(Number.isFinite) &&
  Math.abs(Math.hypot(...value) - 1) < 1e-4;

const STANDING = {
  plannedStatus: isText,
  verification: shaped({ contact: isFlag, exit: isFlag, cancel: isFlag }),
  rigSha256: isText,
  approach: isTriple,
  position: isTriple,
  quaternion: optional(isRotation),
  yaw: Number.isFinite,
  surface: optional(Number.isFinite),
  floorY: Number.isFinite,
  exitKind: (value) => EXIT_KINDS.some((kind) => kind === value),
  orientationSource: optional(isText),
  bedFrame: optional(shaped({ centre: isTriple, forward: isTriple, yaw: Number.isFinite })),
  bedSupportProfile: optional(isText),
  plannedExit: optional(shaped({ endpoint: isTriple })),
  plannedFallback: optional(shaped({ exit: isTriple, cancelExit: isTriple })),
} satisfies Record<keyof FurnitureActionPlanNomination, Test>;
const RESTING = { ...STANDING, quaternion: isRotation, surface: Number.isFinite };

function isRowFor(row: unknown, query: NominationQuery): row is FurnitureActionPlanRow {
  const { key, id, category, bounds } = query;
  if (!isRecord(row) || row.key !== key || row.id !== id || row.category !== category) return false;
  const near = (corner: Box3["min"]) => (value: unknown) =>
    isTriple(value) &&
    value.every((part, axis) => Math.abs(part - corner.getComponent(axis)) <= BOUNDS_TOLERANCE);
  return (
    shaped({ min: near(bounds.min), max: near(bounds.max) })(row.bounds) &&
    shaped(id === "plant" ? STANDING : RESTING)(row.nomination)
  );
}

/** Null for a plan of another room, for furniture that has moved, and for a malformed row. */
export function getFurnitureActionPlanNomination(
  plan: FurnitureActionPlan | null | undefined,
  query: NominationQuery,
): FurnitureActionPlanNomination | null {
  if (!plan || !isPlanFor(plan.identity, query.identity)) return null;
  return plan.rows.find((row) => isRowFor(row, query))?.nomination ?? null;
}

export function getFurnitureStructuralNavigation(
  plan: FurnitureActionPlan | null | undefined,
  identity: LoadedRoomIdentity | null,
): object | undefined {
  const record = plan && isPlanFor(plan.identity, identity) && plan.structuralNavigation;
  return isRecord(record) ? record : undefined;
}
