/** Which analytics SDK the shell of this build carries, and under which approval. */

import {
  agreesWith,
  approvalForm,
  type Form,
  hasForm,
  integer,
  isCommit,
  isConfigurationReference,
  isDottedVersion,
  isOccasion,
  type Occasion,
  token,
  validityForm,
  without,
} from "../lib/record-forms.ts";
import { isRecord } from "../lib/strict-records.ts";
import { SOLAR_APP_ANDROID_CN, SOLAR_APP_IOS_CN, testSolar } from "./analytics-registrations.ts";
import {
  normalizeProductionAnalyticsQualification,
  type ProductionAnalyticsQualification,
  repeatedForm,
} from "./production-analytics-qualification.ts";

const PRIMARY_MODE = "isolated-sdk-primary-v1";
export const PACKAGE_CONSENT = "signed-package-consent-v1";

export type NativeSdkDeployment = Readonly<{
  version: 1 | 2 | 3 | 4;
  enabled: true;
  product: "tolvane";
  region: "cn" | "global";
  environment: "test" | "prod";
  platform: "android" | "ios";
  distribution: string;
  app_version: string;
  provider_app_id?: number;
  sdk_version: string | null;
  policy_version: string;
  approval_reference: string;
  configuration_reference: string;
  // An SDK that runs in a process of its own.
  runtime_mode?: typeof PRIMARY_MODE;
  app_build?: number;
  issued_at_ms?: number;
  expires_at_ms?: number;
  // An approval that holds as long as the package is installed.
  runtime_authorization?: typeof PACKAGE_CONSENT;
  source_commit?: string;
  // An iOS build that carries no SDK.
  mode?: "native-ios-api";
  sdk_provider?: string;
  vendor_sdk_enabled?: false;
  provider_project_id?: number;
  production_qualification?: ProductionAnalyticsQualification;
}>;

type Raw = Record<string, unknown>;

const testForm: Form = {
  enabled: true,
  product: "tolvane",
  region: "cn",
  environment: "test",
  app_version: token(64),
  ...approvalForm,
  configuration_reference: isConfigurationReference,
};

const androidSdk: Form = {
  platform: "android",
  distribution: "android-cn",
  provider_app_id: SOLAR_APP_ANDROID_CN,
  sdk_version: "1.3.4",
};

const iosSdk: Form = {
  platform: "ios",
  distribution: "ios-cn",
  provider_app_id: (id) => integer(1)(id) && (id === SOLAR_APP_IOS_CN || !testSolar.has(id)),
  sdk_version: "1.3.3",
};

const IOS_API_TEST_APP = {
  version: 1,
  region: "cn",
  environment: "test",
  distribution: "ios-cn",
  provider_app_id: SOLAR_APP_IOS_CN,
  sdk_provider: "solarengine-sapi",
};

const iosApiForm: Form = {
  ...testForm,
  ...IOS_API_TEST_APP,
  mode: "native-ios-api",
  platform: "ios",
  app_version: isDottedVersion,
  sdk_version: null,
  vendor_sdk_enabled: false,
};

function isTestRecord(record: Raw, { purpose, now }: Required<Occasion>): boolean {
  if (record.mode === "native-ios-api") return hasForm(record, iosApiForm);
  if (record.runtime_mode !== PRIMARY_MODE) {
    const sdk = record.platform === "ios" ? iosSdk : androidSdk;
    return hasForm(record, { ...testForm, ...sdk, version: 1 });
  }
  const isApproval = record.version === 3;
  const isInTime = (isApproval && purpose === "runtime") || integer(now + 1)(record.expires_at_ms);
  const form = {
    ...testForm,
    ...androidSdk,
    ...validityForm(record, now),
    version: isApproval ? 3 : 2,
    runtime_mode: PRIMARY_MODE,
    app_build: integer(1),
    ...(isApproval && { runtime_authorization: PACKAGE_CONSENT, source_commit: isCommit }),
  };
  return isInTime && hasForm(record, form);
}

/** The test record that a production record must pass as, and what it must repeat. */
function sdkTwin(record: Raw, qualification: ProductionAnalyticsQualification) {
  if (qualification.mode !== PRIMARY_MODE) return null;
  const twin = {
    ...without(record, "production_qualification"),
    version: 3,
    environment: "test",
    provider_app_id: SOLAR_APP_ANDROID_CN,
  };
  const repeated = {
    ...repeatedForm(qualification, "app_build", "source_commit", "issued_at_ms", "expires_at_ms"),
    provider_app_id: qualification.provider_project_id,
  };
  return { twin, repeated };
}

function iosApiTwin(record: Raw, qualification: ProductionAnalyticsQualification) {
  if (qualification.mode !== "native-ios-api") return null;
  const twin = {
    ...without(record, "production_qualification", "provider_project_id"),
    ...IOS_API_TEST_APP,
  };
  const repeated = {
    ...repeatedForm(qualification, "provider_project_id"),
    sdk_provider: qualification.region === "cn" ? "solarengine-sapi" : "amplitude-http-v2",
  };
  return { twin, repeated };
}

function qualified(record: Raw, occasion: Required<Occasion>): Raw | null {
  const given = record.production_qualification;
  const qualification = normalizeProductionAnalyticsQualification(given, occasion);
  if (!qualification) return null;
  const kind = (record.version === 4 ? sdkTwin : iosApiTwin)(record, qualification);
  if (!kind || !isTestRecord(kind.twin, occasion)) return null;
  const { configuration_reference } = qualification;
  return agreesWith(record, { ...kind.repeated, configuration_reference })
    ? { ...record, production_qualification: qualification }
    : null;
}

export function normalizeNativeSdkDeployment(
  record: unknown,
  { purpose = "runtime", now = Date.now() }: Occasion = {},
): NativeSdkDeployment | null {
  if (!isRecord(record) || !isOccasion(purpose, now)) return null;
  const isProduction =
    record.version === 4 || (record.mode === "native-ios-api" && record.version === 2);
  const copy = isProduction
    ? qualified(record, { purpose, now })
    : isTestRecord(record, { purpose, now }) && { ...record };
  return copy ? (Object.freeze(copy) as NativeSdkDeployment) : null;
}
