/** Where the iOS shell's own transport sends analytics events. */

import {
  agreesWith,
  approvalForm,
  DAY_MS,
  hasForm,
  integer,
  isBuildNumber,
  isConfigurationReference,
  isDottedVersion,
  type Occasion,
  oneOf,
  plainHttpsUrl,
  without,
} from "../lib/record-forms.ts";
import { isRecord } from "../lib/strict-records.ts";
import { APPLE_TEAM_CN, cnPackages, SOLAR_APP_IOS_CN } from "./analytics-registrations.ts";
import { origins } from "./backend-service.ts";
import {
  normalizeProductionAnalyticsQualification,
  type ProductionAnalyticsQualification,
  repeatedForm,
} from "./production-analytics-qualification.ts";

export const NATIVE_IOS_API_PREFIX = "/data-console/analytics/native-ios/v1";

export type NativeIosApiDeployment = Readonly<{
  version: 1 | 2;
  mode: "native-ios-api";
  product: "tolvane";
  region: "cn" | "global";
  environment: "test" | "prod";
  distribution: string;
  platform: "ios";
  /** Counts in version 1 only; version 2 has `provider_project_id`. */
  app_id?: number;
  provider_project_id?: number;
  bundle_id: string;
  team_id: string;
  app_version: string;
  build_number: number;
  endpoint: string;
  policy_version: string;
  approval_reference: string;
  configuration_reference: string;
  expires_at_ms: number;
  app_attest_environment: "production" | "development";
  export_method: string;
  production_qualification?: ProductionAnalyticsQualification;
}>;

type Raw = Record<string, unknown>;

const TEST_APP = {
  version: 1,
  region: "cn",
  environment: "test",
  distribution: "ios-cn",
  app_id: SOLAR_APP_IOS_CN,
  bundle_id: cnPackages.ios,
  team_id: APPLE_TEAM_CN,
};

function isPublicEndpoint(value: unknown): boolean {
  const url = plainHttpsUrl(value);
  if (!url || value !== url.origin + NATIVE_IOS_API_PREFIX) return false;
  return url.hostname.includes(".") && !/\.local(host)?$|:|^\d+(\.\d+){3}$/.test(url.hostname);
}

const isTestRecord = (record: Raw, now: number) =>
  hasForm(record, {
    ...TEST_APP,
    mode: "native-ios-api",
    product: "tolvane",
    platform: "ios",
    app_version: isDottedVersion,
    build_number: isBuildNumber,
    endpoint: isPublicEndpoint,
    ...approvalForm,
    configuration_reference: isConfigurationReference,
    expires_at_ms: integer(now + 1, now + DAY_MS),
    app_attest_environment: oneOf("production", "development"),
    export_method:
      record.app_attest_environment === "production"
        ? oneOf("app-store", "app-store-connect")
        : oneOf("development", "debugging"),
  });

/** A production record must pass as its test twin, and then agree with its qualification. */
function qualified(record: Raw, now: number, purpose: Occasion["purpose"]): Raw | null {
  const given = record.production_qualification;
  const qualification = normalizeProductionAnalyticsQualification(given, { now, purpose });
  if (qualification?.mode !== "native-ios-api") return null;
  const twin = {
    ...without(record, "production_qualification", "provider_project_id"),
    ...TEST_APP,
    endpoint: origins.CN.test + NATIVE_IOS_API_PREFIX,
  };
  const agrees = agreesWith(record, {
    ...repeatedForm(qualification, "provider_project_id", "team_id", "configuration_reference"),
    bundle_id: qualification.package,
    build_number: qualification.app_build,
    endpoint: qualification.origin + NATIVE_IOS_API_PREFIX,
    expires_at_ms: qualification.expires_at_ms,
    app_attest_environment: "production",
  });
  return agrees && isTestRecord(twin, Math.min(now, qualification.expires_at_ms - 1))
    ? { ...record, production_qualification: qualification }
    : null;
}

export function normalizeNativeIosApiDeployment(
  record: unknown,
  now = Date.now(),
  { purpose = "runtime" }: Pick<Occasion, "purpose"> = {},
): NativeIosApiDeployment | null {
  if (!isRecord(record)) return null;
  const copy =
    record.version === 2
      ? qualified(record, now, purpose)
      : isTestRecord(record, now) && { ...record };
  return copy ? (Object.freeze(copy) as NativeIosApiDeployment) : null;
}
