/** Analytics records that are valid at a given time; a real one runs out within a day. */
import {
  AMPLITUDE_PROJECT_GLOBAL,
  SHARED_BINDING_APPROVAL_REFERENCE,
  SOLAR_APP_ANDROID_CN,
  SOLAR_APP_IOS_CN,
  SOLAR_PRODUCT_ID,
} from "../../src/distribution/analytics-registrations.ts";
import { type DistributionId, distributions } from "../../src/distribution/distributions.ts";
import { NATIVE_IOS_API_PREFIX } from "../../src/distribution/native-ios-api-deployment.ts";
import { productionAnalyticsOrigin } from "../../src/distribution/production-analytics-origin.ts";

export const APP_VERSION = "2.0.0";
/**
 * Also used by the device plugins, so that the identity the app reports agrees with its analytics
 * records.
 */
export const APP_BUILD = 20;
const HOUR_MS = 3_600_000;

/**
 * Decides in order: web first, whatever its region, then the global region, and what remains is CN
 * on a phone. Moving the web check down would give a web distribution an app's provider.
 */
function providerOf(id: DistributionId) {
  const { platform, region, appId } = distributions[id];
  // Holds for every case but Android in CN, which replaces it with the SDK mode below.
  const mode = platform === "ios" ? "native-ios-api" : "first-party-api";
  if (platform === "web") return { provider: "firstparty", provider_project_id: null, mode };
  if (region === "GLOBAL")
    return { provider: "amplitude", provider_project_id: AMPLITUDE_PROJECT_GLOBAL, mode };
  const app = platform === "ios" ? SOLAR_APP_IOS_CN : SOLAR_APP_ANDROID_CN;
  // Only this case brings a `schema`. As `sampleQualification` spreads this result last, it
  // replaces the `v1` schema there, and the registration comes along with `v2`.
  return {
    schema: "tolvane.analytics.production.v2",
    provider: "solarengine",
    provider_project_id: app,
    mode: platform === "ios" ? mode : "isolated-sdk-primary-v1",
    provider_registration: {
      registration_mode: "shared-package-app-v1",
      provider_product_id: SOLAR_PRODUCT_ID,
      provider_app_id: app,
      platform,
      package_or_wechat_appid: appId,
      registered_market: platform === "ios" ? "ios" : id,
      binding_approval_reference: SHARED_BINDING_APPROVAL_REFERENCE,
      provider_mapping_receipt_sha256: "4e".repeat(32),
    },
  };
}

/**
 * The parts that all records have in common. The region is turned into lower case here, so code
 * that reads a record compares with `cn`, while code that reads `distributions` compares with
 * `CN`.
 */
const commonOf = (id: DistributionId) => ({
  product: "tolvane",
  environment: "prod",
  region: distributions[id].region.toLowerCase(),
  distribution: id,
  app_version: APP_VERSION,
  policy_version: "sample-1",
  approval_reference: "SAMPLE-APPROVAL",
});

/** Issued an hour before `now`, for a day. */
export function sampleQualification(id: DistributionId, now: number) {
  const { platform, region, appId, appleTeamId } = distributions[id];
  // With `now` at 100,000,000 ms, the record is issued at 96,400,000 and expires at 182,800,000,
  // which is 86,400,000 ms or 24 hours apart. The hour before `now` keeps the issue time in the
  // past. `providerOf` has to come last, since its fields must win over those above it. A missing
  // team id becomes `null`, so that the key survives JSON.
  return {
    schema: "tolvane.analytics.production.v1",
    ...commonOf(id),
    platform,
    package: appId,
    team_id: appleTeamId ?? null,
    origin: productionAnalyticsOrigin(region.toLowerCase()),
    app_build: APP_BUILD,
    source_commit: "5c".repeat(20),
    configuration_reference: "TOLVANE-SAMPLE",
    principal_authority_binding: "a1".repeat(32),
    identity_source_binding: "b2".repeat(32),
    assembly_binding: "c3".repeat(32),
    issued_at_ms: now - HOUR_MS,
    expires_at_ms: now + 23 * HOUR_MS,
    runtime_authorization: platform === "web" ? "service-lease-v1" : "signed-package-consent-v1",
    ...providerOf(id),
  };
}

/**
 * Describes `android-cn` whichever distribution the device has, as the web view defines this
 * record for every build. Its mode is therefore `isolated-sdk-primary-v1` and its authorization
 * `signed-package-consent-v1`.
 */
export function sampleSdkRecord(now: number) {
  // The fields that the record repeats are read from this one qualification, which is also nested
  // whole at the end, so the outer and inner values can't drift apart.
  const qualification = sampleQualification("android-cn", now);
  return {
    version: 4,
    enabled: true,
    ...commonOf("android-cn"),
    platform: "android",
    provider_app_id: qualification.provider_project_id,
    sdk_version: "1.3.4",
    configuration_reference: qualification.configuration_reference,
    runtime_mode: qualification.mode,
    app_build: APP_BUILD,
    issued_at_ms: qualification.issued_at_ms,
    expires_at_ms: qualification.expires_at_ms,
    runtime_authorization: qualification.runtime_authorization,
    source_commit: qualification.source_commit,
    production_qualification: qualification,
  };
}

/**
 * The project id is the Solar app for `ios-cn` and the Amplitude project for `ios-global`, by way
 * of `providerOf`. The issue time stands only in the nested qualification; the expiry is repeated
 * outside.
 */
export function sampleIosApiRecord(id: "ios-cn" | "ios-global", now: number) {
  const qualification = sampleQualification(id, now);
  return {
    version: 2,
    mode: "native-ios-api",
    ...commonOf(id),
    platform: "ios",
    provider_project_id: qualification.provider_project_id,
    bundle_id: qualification.package,
    team_id: qualification.team_id,
    build_number: APP_BUILD,
    endpoint: qualification.origin + NATIVE_IOS_API_PREFIX,
    configuration_reference: qualification.configuration_reference,
    expires_at_ms: qualification.expires_at_ms,
    app_attest_environment: "production",
    export_method: "app-store",
    production_qualification: qualification,
  };
}

export function sampleFirstPartyRecord(id: DistributionId, now: number) {
  const qualification = sampleQualification(id, now);
  // The qualification's region is already in lower case. For a web distribution in CN the app id
  // below is still `null`, because `providerOf` gives the web no project id.
  const isCn = qualification.region === "cn";
  // Only web and global Android have the mode `first-party-api` and so the `businessActions`
  // feature. For iOS and for Android in CN the list is empty.
  return {
    version: 3,
    enabled: true,
    ...commonOf(id),
    physical_platform: qualification.platform,
    logical_platform: "web",
    endpoint: qualification.origin,
    host_context: qualification.platform === "ios",
    cn_app_id: isCn ? qualification.provider_project_id : null,
    observation_features: qualification.mode === "first-party-api" ? ["businessActions"] : [],
    production_qualification: qualification,
  };
}
