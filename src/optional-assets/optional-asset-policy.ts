import { publicAssetUrl } from "../every-page/mobile-deployment-paths.ts";
import { linkAbort } from "../lib/abort.ts";
import type { OptionalAssetRegistry } from "./optional-asset-registry.ts";
import { assetRequestCredentials, OptionalAssetError } from "./optional-asset-transfer.ts";

const POLICY_TIMEOUT_MS = 5000;

/** `optional-asset-policy.json`, the deployment's word on the registry of this release. */
export interface OptionalAssetPolicy {
  schema?: number;
  /** False lets every request through as it was asked, unverified. */
  enabled: boolean;
  registryVersion?: string;
  region?: string;
  /** The first-run model lies at its local path. */
  firstRunLocal?: boolean;
  /** The phone shell carries the optional files. */
  optionalBundledLocal?: boolean;
}

/** A policy that a caller has in place of the deployment's file. */
export type GivenPolicy =
  OptionalAssetPolicy | (() => OptionalAssetPolicy | Promise<OptionalAssetPolicy>);

/** All callers share one read of the policy file; a failed one is forgotten. */
export function policyReader(
  given: GivenPolicy | undefined,
  registry: OptionalAssetRegistry,
  request: typeof fetch,
  baseURL: string,
): () => Promise<OptionalAssetPolicy> {
  const fixed = given ?? (typeof document === "undefined" ? { enabled: false } : undefined);
  if (fixed) return async () => (typeof fixed === "function" ? fixed() : fixed);
  let shared: Promise<OptionalAssetPolicy> | undefined;
  return () => {
    shared ??= fetchPolicy(registry, request, baseURL).catch((error) => {
      shared = undefined;
      throw error;
    });
    return shared;
  };
}

async function fetchPolicy(
  registry: OptionalAssetRegistry,
  request: typeof fetch,
  baseURL: string,
): Promise<OptionalAssetPolicy> {
  const url = publicAssetUrl("optional-asset-policy.json", baseURL);
  const link = linkAbort(null, POLICY_TIMEOUT_MS);
  try {
    const response = await request(url, {
      credentials: assetRequestCredentials(url, baseURL),
      signal: link.signal,
    });
    if (!response.ok) throw new OptionalAssetError("ASSET_POLICY_UNAVAILABLE");
    const policy = (await response.json()) as OptionalAssetPolicy | null;
    const valid =
      policy?.schema === 1 &&
      typeof policy.enabled === "boolean" &&
      policy.registryVersion === registry.version;
    if (!valid) throw new OptionalAssetError("ASSET_POLICY_INVALID");
    return policy;
  } catch (error) {
    // Passed on as it is, the deadline would tell the visitor that somebody had cancelled.
    throw link.timedOut ? new OptionalAssetError("ASSET_POLICY_UNAVAILABLE") : error;
  } finally {
    link.release();
  }
}
