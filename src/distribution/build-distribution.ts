import { type DistributionId, resolveDistribution } from "./distributions.ts";

/** Set by the build; the website's profile otherwise. */
declare const __DISTRIBUTION__: DistributionId | undefined;

/** The profile of the distribution that this build is. */
export const buildDistribution = resolveDistribution(
  typeof __DISTRIBUTION__ === "undefined" ? undefined : __DISTRIBUTION__,
);
