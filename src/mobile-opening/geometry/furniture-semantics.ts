import { isTriple, type Triple } from "../../lib/numbers.ts";
import { isLabel, isRecord } from "../../lib/strict-records.ts";
import { displayError } from "../../localization/display-errors.ts";

type IdentityStatus = "stable" | "legacy" | "ambiguous";

/** Where a piece of furniture comes from, as far as the room's document says. */
export interface FurnitureIdentity {
  instanceId?: string;
  assetId?: string;
  sourceInstanceId?: string | null;
  parentSourceInstanceId?: string | null;
  sourceIdentityVersion?: string | null;
  sourceIdentityScope?: "snapshot" | null;
  identityStatus?: IdentityStatus;
  sceneUuid?: string | null;
  parentSceneUuid?: string | null;
  parentIdentityStatus?: string | null;
}

/** A piece of furniture that the room's objects document vouches for; world metres. */
export interface FurnitureSemantic extends FurnitureIdentity {
  /** The key of the nodes that belong to it; see `sourceInstanceKey`. */
  sourceInstance: string;
  /** A Chinese word such as "椅子"; empty only for a piece that is identified otherwise. */
  category: string;
  name?: string;
  bounds: { min: Triple; max: Triple };
  /** The middle of the box's bottom. */
  pivot: Triple;
}

const MAX_OBJECTS = 10_000;

interface IdentityRule {
  maxLength: number;
  nullable: boolean;
  values?: readonly string[];
}

/** In the order in which the fields appear in a record. */
const IDENTITY_RULES: Readonly<Record<keyof FurnitureIdentity, IdentityRule>> = {
  instanceId: { maxLength: 160, nullable: false },
  assetId: { maxLength: 160, nullable: false },
  sourceInstanceId: { maxLength: 160, nullable: true },
  parentSourceInstanceId: { maxLength: 160, nullable: true },
  sourceIdentityVersion: { maxLength: 80, nullable: true },
  sourceIdentityScope: { maxLength: 160, nullable: true, values: ["snapshot"] },
  identityStatus: {
    maxLength: 80,
    nullable: false,
    values: ["stable", "legacy", "ambiguous"],
  },
  sceneUuid: { maxLength: 160, nullable: true },
  parentSceneUuid: { maxLength: 160, nullable: true },
  parentIdentityStatus: { maxLength: 80, nullable: true },
};

/** The key of a furniture instance, or null; the building's negative numbers have none. */
export function sourceInstanceKey(value: unknown): string | null {
  const isDecimal = typeof value === "string" && /^(0|[1-9]\d*)$/.test(value);
  const number = isDecimal || typeof value === "number" ? Number(value) : -1;
  return Number.isSafeInteger(number) && number >= 0 ? String(number) : null;
}

function furnitureIdentity(entry: Record<string, unknown>): FurnitureIdentity | null {
  const identity: FurnitureIdentity = {};
  for (const [key, { maxLength, nullable, values }] of Object.entries(IDENTITY_RULES)) {
    const value = entry[key];
    if (value === undefined) continue;
    const isNull = value === null && nullable;
    const isAllowed = isLabel(value, maxLength) && (!values || values.includes(value));
    if (!isNull && !isAllowed) return null;
    Object.assign(identity, { [key]: value });
  }
  const { sourceInstanceId, sceneUuid } = identity;
  const isUnproven =
    identity.identityStatus === "stable" && !(sourceInstanceId && identity.sourceIdentityVersion);
  const isOwnParent =
    (sourceInstanceId && sourceInstanceId === identity.parentSourceInstanceId) ||
    (sceneUuid && sceneUuid === identity.parentSceneUuid);
  return isUnproven || isOwnParent ? null : identity;
}

function readSemantic(
  sourceInstance: string,
  entry: Record<string, unknown>,
  identity: FurnitureIdentity,
): FurnitureSemantic | null {
  const { category, name, bounds, pivot, pivotMode } = entry;
  const isNameless = category === "" && identity.instanceId && identity.assetId;
  if (!isNameless && !isLabel(category, 80)) return null;
  if (pivotMode !== "world-bounds-bottom-center" || !isRecord(bounds) || !isTriple(pivot))
    return null;
  const { min, max } = bounds;
  if (!isTriple(min) || !isTriple(max) || min.some((low, axis) => low > max[axis])) return null;
  const bottom = [(min[0] + max[0]) / 2, min[1], (min[2] + max[2]) / 2];
  if (pivot.some((value, axis) => Math.abs(value - bottom[axis]) > 0.001)) return null;
  return {
    sourceInstance,
    category: category as string,
    ...identity,
    ...(isLabel(name, 160) && { name }),
    bounds: { min: [...min], max: [...max] },
    pivot: [...pivot],
  };
}

/**
 * The furniture of a room's objects document. Malformed entries are passed over, and whatever two
 * entries claim is given to neither, so that no category lands on the wrong piece.
 */
export function catalogFurnitureSemantics(document: unknown): FurnitureSemantic[] {
  const { version, coordinates, objects } = isRecord(document) ? document : {};
  const isReadable =
    version === 1 &&
    coordinates === "gltf-y-up" &&
    Array.isArray(objects) &&
    objects.length <= MAX_OBJECTS;
  if (!isReadable) throw displayError("家具元数据格式无效");
  const semantics: FurnitureSemantic[] = [];
  const disputed = new Set<string>();
  /** Who first claimed a key or an identity. */
  const owners = new Map<string, string>();
  const claim = (token: string, key: string, isOwn: (owner: string) => boolean) => {
    const owner = owners.get(token);
    if (owner !== undefined && !isOwn(owner)) disputed.add(owner).add(key);
    owners.set(token, key);
  };
  for (const entry of objects) {
    const key = isRecord(entry) ? sourceInstanceKey(entry.sourceInstance) : null;
    if (key === null) continue;
    claim(key, key, () => false);
    const identity = furnitureIdentity(entry);
    if (!identity) continue;
    for (const field of ["instanceId", "sourceInstanceId"] as const) {
      if (identity[field]) claim(`${field}:${identity[field]}`, key, (owner) => owner === key);
    }
    const semantic = readSemantic(key, entry, identity);
    if (semantic) semantics.push(semantic);
  }
  return semantics.filter(({ sourceInstance }) => !disputed.has(sourceInstance));
}

/**
 * Whether a catalogued box still fits the one measured on screen, give or take 3 cm or a hundredth.
 * `floorY` is taken off the catalogued heights.
 */
export function semanticBoundsMatch(
  { bounds }: { bounds?: FurnitureSemantic["bounds"] },
  min: ArrayLike<number>,
  max: ArrayLike<number>,
  floorY: number,
): boolean {
  if (!bounds) return true;
  return [0, 1, 2].every((axis) => {
    const tolerance = Math.max(0.03, (max[axis] - min[axis]) * 0.01);
    const shift = axis === 1 ? floorY : 0;
    return (
      Math.abs(bounds.min[axis] - shift - min[axis]) <= tolerance &&
      Math.abs(bounds.max[axis] - shift - max[axis]) <= tolerance
    );
  });
}
