import { MIB } from "../../lib/bytes.ts";
import { isSha256 } from "../../lib/digest.ts";
import { isRecord } from "../../lib/strict-records.ts";

export const FURNITURE_ACTION_PLAN_SCHEMA = "tolvane-furniture-action-plan";
export const FURNITURE_ACTION_PLAN_VERSION = 1;
export const MAX_PLAN_BYTES = 4 * MIB;

export interface FurnitureActionPlanDescriptor {
  url: string;
  sha256: string;
  bytes: number;
  model_sha256: string;
}

/** Below the model's folder. */
export const actionPlanPath = (sha256: string) =>
  `.derived/actions/v1/${sha256}/furniture_action_plan.json`;

export const hasPlanFormat = ({ schema, version }: Record<string, unknown>) =>
  schema === FURNITURE_ACTION_PLAN_SCHEMA && version === FURNITURE_ACTION_PLAN_VERSION;

function liesBesideModel(address: string, sha256: string, modelUrl: string): boolean {
  try {
    const url = new URL(address);
    const expected = new URL(actionPlanPath(sha256), modelUrl);
    const query = [...url.searchParams];
    return (
      /^https?:$/.test(url.protocol) &&
      url.origin === expected.origin &&
      url.pathname === expected.pathname &&
      !(url.username || url.password || url.hash) &&
      (!url.search || (query.length === 1 && query[0][0] === "versionId" && query[0][1] !== ""))
    );
  } catch {
    return false;
  }
}

/** Null unless it describes a ready plan of our format, at its place beside this model. */
export function readActionPlanDescriptor(
  value: unknown,
  modelUrl: string,
): FurnitureActionPlanDescriptor | null {
  if (!isRecord(value) || value.status !== "ready" || !hasPlanFormat(value)) return null;
  const { url, sha256, bytes, model_sha256 } = value;
  if (!isSha256(sha256) || !isSha256(model_sha256)) return null;
  if (typeof bytes !== "number" || !Number.isInteger(bytes)) return null;
  if (bytes < 1 || bytes > MAX_PLAN_BYTES) return null;
  const isPlaced = typeof url === "string" && liesBesideModel(url, sha256, modelUrl);
  return isPlaced ? { url, sha256, bytes, model_sha256 } : null;
}
