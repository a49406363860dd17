import { deploymentOrigins } from "./deployment-origins.ts";

export type BackendRegion = "CN" | "GLOBAL";
export type BackendEnvironment = "development" | "test" | "production";
export type BackendPlatform = "web" | "android" | "ios" | "wechat" | "desktop";
export type BackendDeployment = "opc-preview";

export interface BackendService {
  readonly origin: string;
  readonly businessRoot: string;
  readonly apiRoot: string;
  readonly deployment?: BackendDeployment;
  readonly product: "tolvane";
  readonly audience: "tolvane";
  readonly appId: string;
  readonly region: BackendRegion;
  readonly environment: BackendEnvironment;
  readonly platform: BackendPlatform;
  /** Keeps the sessions of different services apart in storage. */
  readonly sessionScope: string;
}

export interface BackendScope {
  region: BackendRegion;
  environment: BackendEnvironment;
  platform: BackendPlatform;
  deployment?: BackendDeployment;
}

const environments: readonly string[] = ["development", "test", "production"];
const platforms: readonly string[] = ["web", "android", "ios", "wechat", "desktop"];

/** The production column holds the regional origins; production requests go to `productionOrigins`. */
export const origins: Readonly<
  Record<BackendRegion, Readonly<Record<BackendEnvironment, string>>>
> = Object.freeze({
  CN: Object.freeze({
    development: deploymentOrigins.cnDevelopmentApi,
    test: deploymentOrigins.cnTestApi,
    production: deploymentOrigins.cnRegionalApi,
  }),
  GLOBAL: Object.freeze({
    development: deploymentOrigins.globalTestApi,
    test: deploymentOrigins.globalTestApi,
    production: deploymentOrigins.globalRegionalApi,
  }),
});

export const productionOrigins: Readonly<Record<BackendRegion, string>> = Object.freeze({
  CN: deploymentOrigins.cnProductionApi,
  GLOBAL: deploymentOrigins.globalProductionApi,
});

function checkScope({ region, environment, platform, deployment }: BackendScope): void {
  if (
    !Object.hasOwn(origins, region) ||
    !environments.includes(environment) ||
    !platforms.includes(platform)
  ) {
    throw new Error("TOLVANE_BACKEND_SCOPE_INVALID");
  }
  if (platform === "wechat" && region !== "CN") {
    throw new Error("TOLVANE_BACKEND_PLATFORM_UNREGISTERED");
  }
  const previews = region === "CN" && environment === "test" && platform === "web";
  if (deployment && !(deployment === "opc-preview" && previews)) {
    throw new Error("TOLVANE_BACKEND_DEPLOYMENT_INVALID");
  }
}

function serviceOrigin({ region, environment, deployment }: BackendScope): string {
  if (deployment) return deploymentOrigins.cnPreviewApi;
  return environment === "production" ? productionOrigins[region] : origins[region][environment];
}

/** Store and browser builds of the desktop share one account application, called "pc". */
function accountAppId({ region, platform }: BackendScope): string {
  if (platform === "wechat") return "tolvane-cn-wechat-mini";
  const device = platform === "web" || platform === "desktop" ? "pc" : platform;
  return `tolvane-${region.toLowerCase()}-${device}`;
}

/** The backend that serves a build. Throws for combinations that no service is registered for. */
export function resolveBackendService(scope: BackendScope): BackendService {
  checkScope(scope);
  const { region, environment, platform, deployment } = scope;
  const origin = serviceOrigin(scope);
  if (!origin) throw new Error(`TOLVANE_BACKEND_UNREGISTERED: ${region}/${environment}`);
  const businessRoot =
    region === "GLOBAL" && environment === "development" ? "/tolvane-dev" : "/tolvane";
  const appId = accountAppId(scope);
  return Object.freeze({
    origin,
    businessRoot,
    apiRoot: deployment ? "/api/v1" : `${businessRoot}/api/v1`,
    ...(deployment && { deployment }),
    product: "tolvane",
    audience: "tolvane",
    appId,
    region,
    environment,
    platform,
    sessionScope: ["tolvane", region.toLowerCase(), environment, appId, deployment]
      .filter(Boolean)
      .join(":"),
  });
}
