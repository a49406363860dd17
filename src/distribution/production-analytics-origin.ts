import { origins } from "./backend-service.ts";

/** The region's public origin, which is not the server that production requests go to. */
export function productionAnalyticsOrigin(region: unknown): string | null {
  if (region === "cn") return origins.CN.production;
  return region === "global" ? origins.GLOBAL.production : null;
}
