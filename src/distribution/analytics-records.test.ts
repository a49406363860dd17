import { describe, expect, test } from "vitest";
import {
  sampleFirstPartyRecord,
  sampleIosApiRecord,
  sampleQualification,
  sampleSdkRecord,
} from "../../sample-world/phone-shell/sample-records.ts";
import { DAY_MS, without } from "../lib/record-forms.ts";
import { SOLAR_APP_IOS_CN, SOLAR_APP_TEST_SET } from "./analytics-registrations.ts";
import { normalizeNativeAnalyticsDeployment as firstParty } from "./native-analytics-deployment.ts";
import {
  normalizeNativeIosApiDeployment as iosApi,
  NATIVE_IOS_API_PREFIX,
} from "./native-ios-api-deployment.ts";
import { normalizeNativeSdkDeployment as sdk } from "./native-sdk-deployment.ts";
import { normalizeProductionAnalyticsQualification as qualification } from "./production-analytics-qualification.ts";

const now = Date.now();
const later = now + DAY_MS;
const asTest = (record: object, version: number, ...dropped: string[]) => ({
  ...without(record, "production_qualification", ...dropped),
  version,
  environment: "test",
});

const shared = sampleQualification("android-cn", now);
const ownProject = {
  ...without(shared, "provider_registration"),
  schema: "tolvane.analytics.production.v1",
  provider_project_id: 77,
};
const lease = sampleQualification("web-cn", now);
const serviceMarks = {
  schema: "tolvane.analytics.production.v3",
  runtime_authorization: "registered-service-consent-v1",
  authorization_epoch: 1,
  authorization_reference: "epoch-1",
};
const service = { ...lease, ...serviceMarks };
const approval = asTest(sampleSdkRecord(now), 3);
const primary = asTest(approval, 2, "runtime_authorization", "source_commit");
const basic = asTest(primary, 1, "runtime_mode", "app_build", "issued_at_ms", "expires_at_ms");
const ios = { platform: "ios", distribution: "ios-cn", provider_app_id: SOLAR_APP_IOS_CN };
const iosSdk = { ...basic, ...ios, sdk_version: "1.3.3" };
const noSdk = {
  ...iosSdk,
  mode: "native-ios-api",
  sdk_provider: "solarengine-sapi",
  sdk_version: null,
  vendor_sdk_enabled: false,
};
const iosGlobal = sampleQualification("ios-global", now);
const noSdkGlobal = {
  ...without(noSdk, "provider_app_id"),
  version: 2,
  environment: "prod",
  region: "global",
  distribution: "ios-global",
  sdk_provider: "amplitude-http-v2",
  provider_project_id: iosGlobal.provider_project_id,
  production_qualification: iosGlobal,
};
const iosApiTest = {
  ...asTest(sampleIosApiRecord("ios-cn", now), 1, "provider_project_id"),
  app_id: SOLAR_APP_IOS_CN,
};
const observed = sampleFirstPartyRecord("android-global", now);
const observedTest = asTest(sampleFirstPartyRecord("ios-cn", now), 2);

type Normalize = (record: unknown) => object | null;

describe.each<[string, Normalize, object]>([
  ["qualification with a shared registration", qualification, shared],
  ["qualification with its own project", qualification, ownProject],
  ["global qualification", qualification, iosGlobal],
  ["web lease", qualification, lease],
  ["registered web service", qualification, service],
  ["production SDK record", sdk, sampleSdkRecord(now)],
  ["package approval", sdk, approval],
  ["primary SDK record", sdk, primary],
  ["basic SDK record", sdk, basic],
  ["iOS SDK record", sdk, iosSdk],
  ["test record without SDK", sdk, noSdk],
  ["production record without SDK", sdk, noSdkGlobal],
  ["production iOS API record", iosApi, sampleIosApiRecord("ios-global", now)],
  ["test iOS API record", iosApi, iosApiTest],
  ["production observation record", firstParty, observed],
  ["test observation record", firstParty, observedTest],
])("a %s", (_, normalize, record) => {
  test("is accepted as a frozen copy", () => {
    const copy = normalize(record);
    expect(copy).toEqual(record);
    const parts = [copy, ...Object.values(copy!)];
    expect(parts.every(Object.isFrozen)).toBe(true);
    expect(Object.isFrozen(record)).toBe(false);
  });

  test("is refused with a member more, and with any one missing or spoilt", () => {
    expect(normalize({ ...record, extra: 1 })).toBeNull();
    for (const key of Object.keys(record)) {
      expect(normalize(without(record, key)), `without ${key}`).toBeNull();
      expect(normalize({ ...record, [key]: "no such" }), `spoilt ${key}`).toBeNull();
    }
  });
});

test("well-formed values that don't belong together are refused", () => {
  const at = (host: string) => ({ endpoint: `https://${host}${NATIVE_IOS_API_PREFIX}` });
  const cases: [Normalize, object, object][] = [
    [qualification, ownProject, { provider_project_id: SOLAR_APP_TEST_SET }],
    [qualification, shared, { provider_project_id: SOLAR_APP_IOS_CN }],
    [qualification, shared, { approval_reference: shared.configuration_reference }],
    [qualification, shared, { expires_at_ms: shared.expires_at_ms + 1 }],
    [qualification, shared, { issued_at_ms: later, expires_at_ms: later + 1 }],
    [qualification, iosGlobal, serviceMarks],
    [qualification, sampleQualification("android-global-test", now), {}],
    [sdk, sampleSdkRecord(now), { app_build: 21 }],
    [sdk, iosSdk, { provider_app_id: SOLAR_APP_TEST_SET }],
    [iosApi, iosApiTest, { app_attest_environment: "development" }],
    [iosApi, iosApiTest, at("10.0.0.1")],
    [iosApi, iosApiTest, at("box.local")],
    [iosApi, iosApiTest, at("a.example:443")],
    [firstParty, observed, { host_context: true }],
    [firstParty, observedTest, { endpoint: "https://a.example/path" }],
    [firstParty, observedTest, { observation_features: ["saveIntent", "saveIntent"] }],
  ];
  for (const [normalize, record, change] of cases)
    expect(normalize({ ...record, ...change }), JSON.stringify(change)).toBeNull();
});

test("an installed app outlives its record; a lease, a test record and a build do not", () => {
  const outlives = (purpose: "runtime" | "build") =>
    [
      qualification(shared, { now: later, purpose }),
      qualification(service, { now: later, purpose }),
      sdk(approval, { now: later, purpose }),
      iosApi(sampleIosApiRecord("ios-cn", now), later, { purpose }),
      qualification(lease, { now: later, purpose }),
      sdk(primary, { now: later, purpose }),
      iosApi(iosApiTest, later, { purpose }),
    ].map(Boolean);
  expect(outlives("runtime")).toEqual([true, true, true, true, false, false, false]);
  expect(outlives("build")).not.toContain(true);
});
