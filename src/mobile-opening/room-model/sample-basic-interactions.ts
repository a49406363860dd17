import { isRecord } from "../../lib/strict-records.ts";
import {
  type BasicAction,
  CATEGORY,
  OUTDOOR_ROLES,
  useOfCategory,
} from "../body/furniture-categories.ts";
import type { FurnitureSemantic } from "../geometry/presence-geometry-runtime.ts";

/** A piece of furniture that must offer an action, named so closely that no other can be meant. */
export interface BasicRequirement {
  sourceInstance: number;
  instanceId: string;
  assetId: string;
  /** The category that the piece has now, if any. */
  sourceCategory?: string;
  category: string;
  action: BasicAction;
  taxonomy?: { namespace: string; value: string };
}

export interface SampleBasicCatalog {
  schema: string;
  version: number;
  rooms: Record<string, { modelSha256: string; required: BasicRequirement[] }>;
}

interface LoadedModel {
  roomId?: string;
  modelSha256?: string | null;
}

type Row = Pick<FurnitureSemantic, "sourceInstance" | "instanceId" | "assetId" | "category">;

/** The catalogue's entry for just these model bytes. */
export function pinnedSampleRoom(
  catalog: SampleBasicCatalog,
  { roomId, modelSha256 }: LoadedModel,
) {
  const isKnown = catalog?.schema === "tolvane-sample-basic-interactions" && catalog.version === 1;
  if (!isKnown || !isRecord(catalog.rooms) || !roomId || !modelSha256) return undefined;
  const room = Object.hasOwn(catalog.rooms, roomId) ? catalog.rooms[roomId] : undefined;
  return room?.modelSha256 === modelSha256 ? room : undefined;
}

function isValid(entry: BasicRequirement | null): boolean {
  if (!entry || !Number.isSafeInteger(entry.sourceInstance)) return false;
  const use = useOfCategory(entry.category);
  return entry.sourceInstance >= 0 && use !== undefined && use.actions[0] === entry.action;
}

function applies(entry: BasicRequirement, { instanceId, assetId, category }: Row): boolean {
  const isSamePiece = instanceId === entry.instanceId && assetId === entry.assetId;
  const isAsListed = (category || "") === (entry.sourceCategory ?? "");
  if (!instanceId || !assetId || !isSamePiece || !isAsListed) return false;
  if (!category || category === entry.category) return true;
  return (
    category === CATEGORY.outdoor &&
    entry.taxonomy?.namespace === "stock-legacy-third" &&
    OUTDOOR_ROLES.get(entry.taxonomy.value) === entry.category
  );
}

/**
 * Gives furniture of an official room the category that its bake lacks. The room's own category wins,
 * except for outdoor seats and beds. Answers the same list when the catalogue has nothing to say.
 */
export function applySampleBasicInteractions<Semantic extends Row>(
  semantics: Semantic[],
  catalog: SampleBasicCatalog,
  model: LoadedModel,
): (Semantic & { basicRequirement?: BasicAction })[] {
  const required = pinnedSampleRoom(catalog, model)?.required;
  if (!Array.isArray(semantics) || !Array.isArray(required)) return semantics;
  /** Null where two entries name one instance. */
  const entries = new Map<string, BasicRequirement | null>();
  for (const entry of required.filter(isValid)) {
    const key = String(entry.sourceInstance);
    entries.set(key, entries.has(key) ? null : entry);
  }
  const repaired = semantics.map((row) => {
    const entry = entries.get(String(row?.sourceInstance));
    if (!entry || !applies(entry, row)) return row;
    return { ...row, category: entry.category, basicRequirement: entry.action };
  });
  return repaired.some((row, at) => row !== semantics[at]) ? repaired : semantics;
}
