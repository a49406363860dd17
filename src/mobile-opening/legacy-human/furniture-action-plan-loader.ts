import { abortError, linkAbort } from "../../lib/abort.ts";
import { modelDigest } from "../../lib/model-digest.ts";
import { isRecord } from "../../lib/strict-records.ts";
import { readResource } from "../reads/share-client.ts";
import {
  type FurnitureActionPlanDescriptor,
  hasPlanFormat,
  MAX_PLAN_BYTES,
  readActionPlanDescriptor,
} from "../room-files/action-plan-descriptor.ts";
import {
  type LoadedRoomIdentity,
  readLoadedRoomIdentity,
} from "../room-files/loaded-room-identity.ts";
import type { RoomBuildOptions, RoomContext } from "../room-model/room-context.ts";
import { type FurnitureActionPlan, isPlanFor } from "./furniture-action-plan-artifact.ts";

export interface ActionPlanOptions extends Pick<RoomBuildOptions, "signal" | "current" | "reader"> {
  timeoutMs?: number;
}

const plans = new WeakMap<
  object,
  { identity: LoadedRoomIdentity; digest: string; plan: FurnitureActionPlan }
>();

/** The file's content, if it is the described one and arrives in time. */
async function download(
  { url, bytes: length, sha256 }: FurnitureActionPlanDescriptor,
  { signal, reader = readResource, timeoutMs = 1500 }: ActionPlanOptions,
): Promise<unknown> {
  const link = linkAbort(signal);
  const late = () => link.abort(new DOMException("Action plan timeout", "TimeoutError"));
  const timer = setTimeout(late, timeoutMs);
  try {
    const request = {
      signal: link.signal,
      type: "arrayBuffer",
      timeoutMs,
      maxBytes: MAX_PLAN_BYTES,
      exactUrl: true,
    } as const;
    const bytes = await reader(url, request);
    if (!(bytes instanceof ArrayBuffer) || bytes.byteLength !== length) return null;
    if ((await modelDigest(bytes)) !== sha256) return null;
    return JSON.parse(new TextDecoder("utf-8", { fatal: true }).decode(bytes));
  } finally {
    clearTimeout(timer);
    link.release();
    link.abort();
  }
}

const isPlan = (file: unknown, identity: LoadedRoomIdentity): file is FurnitureActionPlan =>
  isRecord(file) &&
  hasPlanFormat(file) &&
  Array.isArray(file.rows) &&
  isPlanFor(file.identity, identity);

/**
 * The loaded room's plan, read once for each load. A missing, late or wrong one is null, and costs its
 * user only time. Rejects only when the owner is gone.
 */
export async function readFurnitureActionPlan(
  context: RoomContext,
  options: ActionPlanOptions = {},
): Promise<FurnitureActionPlan | null> {
  const { root, result, metadata } = context;
  const record = result?.furniture_action_plan ?? metadata?.furniture_action_plan;
  if (!isRecord(record) || record.status === "not_recorded") return null;
  const identity = readLoadedRoomIdentity(context);

  function check(): void {
    const holds =
      !options.signal?.aborted &&
      options.current?.() !== false &&
      context.root === root &&
      readLoadedRoomIdentity(context) === identity;
    if (!holds) throw abortError("Action plan owner changed");
  }

  check();
  if (!root || !identity) return null;
  const descriptor = readActionPlanDescriptor(record, identity.modelUrl);
  if (descriptor?.model_sha256 !== identity.modelSha256) return null;
  const known = plans.get(root);
  if (known?.identity === identity && known.digest === descriptor.sha256) return known.plan;
  const plan = await download(descriptor, options).catch(() => null);
  check();
  if (!isPlan(plan, identity)) return null;
  plans.set(root, { identity, digest: descriptor.sha256, plan });
  return plan;
}
