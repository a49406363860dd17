import type { AppIdentity } from "../shell-plugins.ts";

/** The app that an analytics host finds itself in. */
export interface AnalyticsScope {
  platform: string;
  distribution: string;
  region: string;
}

export interface AnalyticsHostOptions extends AnalyticsScope {
  /** The build's deployment record, not yet checked. */
  record: unknown;
  identity(): Promise<AppIdentity>;
}

/** Whether a record was issued for this app. Records write the region in lower case. */
export const isIssuedFor = (record: AnalyticsScope, app: AnalyticsScope) =>
  record.platform === app.platform &&
  record.distribution === app.distribution &&
  record.region === String(app.region).toLowerCase();

export const isInstalled = (app: AppIdentity, id: unknown, version: string, build: number) =>
  app.applicationId === id && app.version === version && String(app.buildNumber) === String(build);
