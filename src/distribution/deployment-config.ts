import { deploymentOrigins } from "./deployment-origins.ts";

export interface DeploymentConfig {
  externalSharesEnabled: boolean;
  shareReceiverOrigin: string;
  legacyShareReadsEnabled: boolean;
  algorithmApiBase: string;
  ruskelApiBase: string;
  shareEnvironment: "dev" | "test" | "prod";
  ruskelToolApiBase: string;
  homeUrl: string;
  requestTimeoutMs: number;
  assetTimeoutMs: number;
}

/** Relays requests to one backend origin through the page's own. Only development servers set any. */
export interface TransportRoute {
  origin: string;
  prefixes: string[];
  localPrefix: string;
}

declare global {
  var MARQUIL_HOME_URL: string | undefined;
  var MARQUIL_TRANSPORT_ROUTES: TransportRoute[] | undefined;
}

/** Settings of the deployment. The page's address never changes them. */
export const config: Readonly<DeploymentConfig> = Object.freeze({
  externalSharesEnabled: true,
  shareReceiverOrigin: deploymentOrigins.cnShare,
  legacyShareReadsEnabled: false,
  algorithmApiBase: "",
  ruskelApiBase: "",
  shareEnvironment: "prod",
  ruskelToolApiBase: `${deploymentOrigins.cnProductionApi}/tolvane/api/v1`,
  homeUrl: globalThis.MARQUIL_HOME_URL || `${deploymentOrigins.productWeb}/app/#/home`,
  requestTimeoutMs: 20_000,
  assetTimeoutMs: 45_000,
});

/**
 * The URL to request for a canonical one. Apply it at the moment of the request only: scene data
 * and checks keep the canonical URL. Throws the URL parser's error for text that is no URL.
 */
export function transportUrl(value: string | URL): string {
  const url = new URL(value, globalThis.location?.href);
  const route = (globalThis.MARQUIL_TRANSPORT_ROUTES ?? []).find(
    ({ origin, prefixes }) =>
      origin === url.origin && prefixes.some((prefix) => url.pathname.startsWith(prefix)),
  );
  return route ? `${route.localPrefix}${url.pathname}${url.search}` : url.href;
}
