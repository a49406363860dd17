/** Where the app's pages may send their own observations. */

import {
  agreesWith,
  approvalForm,
  type Form,
  hasForm,
  oneOf,
  plainHttpsUrl,
  token,
  without,
} from "../lib/record-forms.ts";
import { isRecord } from "../lib/strict-records.ts";
import { SOLAR_APP_ANDROID_CN, SOLAR_APP_IOS_CN } from "./analytics-registrations.ts";
import {
  normalizeProductionAnalyticsQualification,
  type ProductionAnalyticsQualification,
  repeatedForm,
} from "./production-analytics-qualification.ts";

export type NativeAnalyticsDeployment = Readonly<{
  version: 1 | 2 | 3;
  enabled: true;
  product: "tolvane";
  region: "cn" | "global";
  environment: "test" | "prod";
  physical_platform: "android" | "ios";
  logical_platform: "web";
  distribution: string;
  app_version: string;
  endpoint: string;
  policy_version: string;
  approval_reference: string;
  host_context: boolean;
  cn_app_id: number | null;
  observation_features?: readonly string[];
  production_qualification?: ProductionAnalyticsQualification;
}>;

type Raw = Record<string, unknown>;

const TEST_FEATURES = ["accountEntry", "saveIntent", "creationEntry"];
const cnApps = {
  ios: { region: "cn", distribution: "ios-cn", cn_app_id: SOLAR_APP_IOS_CN },
  android: { region: "cn", distribution: "android-cn", cn_app_id: SOLAR_APP_ANDROID_CN },
};

const featuresOf = (allowed: string[]) => (value: unknown) =>
  Array.isArray(value) &&
  new Set(value).size === value.length &&
  [...value].every(oneOf(...allowed));

function appForm({ physical_platform, region }: Raw): Form {
  if (physical_platform === "ios") return { ...cnApps.ios, version: 2, host_context: true };
  if (region === "cn") return cnApps.android;
  return { region: "global", distribution: "android-global-test", cn_app_id: null, version: 1 };
}

const isTestRecord = (record: Raw) =>
  hasForm(record, {
    version: oneOf(1, 2),
    enabled: true,
    product: "tolvane",
    environment: "test",
    physical_platform: oneOf("android", "ios"),
    logical_platform: "web",
    app_version: token(64),
    endpoint: (value) => plainHttpsUrl(value)?.pathname === "/",
    ...approvalForm,
    host_context: oneOf(true, false),
    ...(record.version === 2 && { observation_features: featuresOf(TEST_FEATURES) }),
    ...appForm(record),
  });

/** A production record must pass as its test twin, and then agree with its qualification. */
function qualified(record: Raw): Raw | null {
  const qualification = normalizeProductionAnalyticsQualification(record.production_qualification);
  if (!qualification || qualification.platform === "web") return null;
  const { platform, region, mode } = qualification;
  const twin = {
    ...without(record, "production_qualification"),
    ...cnApps[platform],
    version: 2,
    environment: "test",
    observation_features: [],
  };
  const agrees = agreesWith(record, {
    ...repeatedForm(qualification),
    physical_platform: platform,
    endpoint: qualification.origin,
    cn_app_id: region === "cn" ? qualification.provider_project_id : null,
    observation_features: featuresOf(mode === "first-party-api" ? ["businessActions"] : []),
    ...(region === "global" && platform === "android" && { host_context: false }),
  });
  return isTestRecord(twin) && agrees
    ? { ...record, production_qualification: qualification }
    : null;
}

function tested(record: Raw): Raw | null {
  if (!isTestRecord(record)) return null;
  return { ...record, endpoint: plainHttpsUrl(record.endpoint)?.origin };
}

export function normalizeNativeAnalyticsDeployment(
  record: unknown,
): NativeAnalyticsDeployment | null {
  if (!isRecord(record)) return null;
  const copy = record.version === 3 ? qualified(record) : tested(record);
  if (!copy) return null;
  const features = copy.observation_features;
  if (Array.isArray(features)) copy.observation_features = Object.freeze([...features]);
  return Object.freeze(copy) as NativeAnalyticsDeployment;
}
