import type { BackendEnvironment } from "./backend-service.ts";
import { resolveDistribution } from "./distributions.ts";

/** What a build may define. Without any of them it is the website. */
declare const __MARQUIL_DISTRIBUTION__: unknown;
declare const __MARQUIL_TEST_CHANNEL_BUILD__: unknown;
declare const __TOLVANE_BACKEND_ENVIRONMENT__: unknown;
declare const __TOLVANE_IS_DISTRIBUTE__: unknown;

const backendSelection: string | undefined =
  typeof __TOLVANE_BACKEND_ENVIRONMENT__ === "string"
    ? __TOLVANE_BACKEND_ENVIRONMENT__
    : import.meta.env?.VITE_TOLVANE_BACKEND_ENVIRONMENT;

/** The profile of the distribution that this build is. */
export const buildDistribution = resolveDistribution(
  typeof __MARQUIL_DISTRIBUTION__ === "string" ? __MARQUIL_DISTRIBUTION__ : undefined,
  {
    testChannel:
      typeof __MARQUIL_TEST_CHANNEL_BUILD__ === "boolean" && __MARQUIL_TEST_CHANNEL_BUILD__,
    environment: (backendSelection || undefined) as BackendEnvironment | undefined,
  },
);

const marker = typeof __TOLVANE_IS_DISTRIBUTE__ === "undefined" ? false : __TOLVANE_IS_DISTRIBUTE__;
if (typeof marker !== "boolean") throw new Error("Invalid frozen Tolvane distribution marker");
if (marker && buildDistribution.backendEnvironment !== "production") {
  throw new Error("Tolvane DEV/TEST cannot be marked as a distribution build");
}

/** Whether this build is one for the stores. */
export const REQUEST_IS_DISTRIBUTE = marker;
