/** The seal that binds a sidecar to one model, its furniture, and the rules it was computed under. */
import type { Vector3 } from "three";
import { isSha256 } from "../../../lib/digest.ts";
import { isTriple, type Triple } from "../../../lib/numbers.ts";
import { isRecord } from "../../../lib/strict-records.ts";
import { LEGACY_SUPPORT_POLICY } from "../graph/legacy-navigation-support.ts";
import { IDENTITY_INVALID, isSameData, navigationDigest } from "./canonical-json.ts";

export { isSha256 as navigationHash };

export const LEGACY_NAVIGATION_SCHEMA = "marquil-legacy-navigation";
export const LEGACY_NAVIGATION_VERSION = 2;
export const LEGACY_NAVIGATION_KERNEL = "legacy-simple-navigation/20261019-r2";
/** SHA-256 of the kernel's name. */
export const LEGACY_NAVIGATION_KERNEL_SHA256 =
  "5292c887e0b8d6b5fe5740b715729a656251abc5f8d91dd38d6e266cefa2fb61";
/** SHA-256 of the name with "+body-witness": such proofs hold only at the heights that they list. */
export const BODY_WITNESS_KERNEL =
  "80882b6b6cc03873fa485a4fbece0037ef376374c9c23b85fa62ed00884a0047";
export const LEGACY_NAVIGATION_READABLE_KERNEL_SHA256S: readonly string[] = [
  LEGACY_NAVIGATION_KERNEL_SHA256,
  BODY_WITNESS_KERNEL,
];

/** Metres. Published digests depend on every figure. */
export const LEGACY_PROFILE = Object.freeze({
  ...LEGACY_SUPPORT_POLICY,
  step: 0.3,
  maxNodes: 900,
  maxSideContactDepth: 0.04,
  actorHeight: 1.66,
  walkRadius: 0.23,
  standingRadius: 0.18,
  maxStep: 0.28,
  edgeSpacing: 0.075,
  bodyCapsuleRadius: 0.23,
  bodyCapsuleStart: 0.27,
  bodyCapsuleEnd: 1.49,
  bodyBoundsHeight: 1.73,
});

export type LegacyNavigationProfile = typeof LEGACY_PROFILE & { seed: Triple };

export interface NavigationIdentity {
  /** Of the bytes that were loaded, never of what a document declares. */
  readonly modelSha256: string;
  readonly semanticsSha256: string;
  readonly kernel: string;
  readonly kernelSha256: string;
  readonly profileSha256: string;
  readonly sourceDigest?: string;
}

export interface IdentitySources {
  modelSha256: unknown;
  semantics: unknown;
  profile: unknown;
  sourceDigest?: unknown;
  kernelSha256?: unknown;
}

/** What tells the identities of one format from those of another. */
export interface NavigationKernel {
  name: string;
  isReadable(kernelSha256: unknown): kernelSha256 is string;
  profileDigest(profile: unknown): Promise<string>;
}

const MAX_SEMANTICS_ROWS = 10_000;

function demand(condition: unknown): asserts condition {
  if (!condition) throw new Error(IDENTITY_INVALID);
}

export const isSeed = (seed: unknown): seed is Triple =>
  isTriple(seed) && seed.every((coordinate) => Math.abs(coordinate) < 100_000);

export function createLegacyNavigationProfile(seed: Triple | Vector3): LegacyNavigationProfile {
  const [x, y, z] = seed;
  return { ...LEGACY_PROFILE, seed: [x, y, z] };
}

export const validLegacyNavigationProfile = (
  profile: unknown,
): profile is LegacyNavigationProfile =>
  isRecord(profile) &&
  isSeed(profile.seed) &&
  isSameData(profile, createLegacyNavigationProfile(profile.seed));

export async function legacyNavigationProfileDigest(profile: unknown): Promise<string> {
  demand(validLegacyNavigationProfile(profile));
  return navigationDigest(profile);
}

/** Leaves out how this one load was verified, which differs between loads of the same room. */
export async function legacyNavigationSemanticsDigest(semantics: unknown): Promise<string> {
  demand(Array.isArray(semantics) && semantics.length <= MAX_SEMANTICS_ROWS);
  const rows = Array.from(semantics, (row: unknown) => {
    demand(isRecord(row));
    const sourceInstance = String(row.sourceInstance);
    demand(/^(0|[1-9]\d*)$/.test(sourceInstance) && Number.isSafeInteger(Number(sourceInstance)));
    return { ...row, sourceInstance, contactIdentity: undefined };
  });
  demand(new Set(rows.map((row) => row.sourceInstance)).size === rows.length);
  return navigationDigest(rows.sort((a, b) => Number(a.sourceInstance) - Number(b.sourceInstance)));
}

export const readableLegacyNavigationKernel = (value: unknown): value is string =>
  isSha256(value) && LEGACY_NAVIGATION_READABLE_KERNEL_SHA256S.includes(value);

export async function sealIdentity(
  kernel: NavigationKernel,
  { modelSha256, semantics, profile, sourceDigest, kernelSha256 }: IdentitySources,
): Promise<NavigationIdentity> {
  demand(isSha256(modelSha256) && (sourceDigest == null || isSha256(sourceDigest)));
  const [semanticsSha256, profileSha256] = await Promise.all([
    legacyNavigationSemanticsDigest(semantics),
    kernel.profileDigest(profile),
  ]);
  demand(kernel.isReadable(kernelSha256));
  return Object.freeze({
    modelSha256,
    semanticsSha256,
    kernel: kernel.name,
    kernelSha256,
    profileSha256,
    ...(isSha256(sourceDigest) && { sourceDigest }),
  });
}

const LEGACY_KERNEL: NavigationKernel = {
  name: LEGACY_NAVIGATION_KERNEL,
  isReadable: readableLegacyNavigationKernel,
  profileDigest: legacyNavigationProfileDigest,
};

/** The reader's form, which keeps the kernel digest that was published. */
export const createLegacyNavigationReadIdentity = (sources: IdentitySources) =>
  sealIdentity(LEGACY_KERNEL, sources);

/** The producer's form. */
export const createLegacyNavigationIdentity = (sources: Omit<IdentitySources, "kernelSha256">) =>
  sealIdentity(LEGACY_KERNEL, { ...sources, kernelSha256: LEGACY_NAVIGATION_KERNEL_SHA256 });
