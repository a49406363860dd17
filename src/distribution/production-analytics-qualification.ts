/** The licence under which one build of one distribution may run analytics in production. */
import { isSha256 } from "../lib/digest.ts";
import {
  approvalForm,
  type Form,
  hasForm,
  integer,
  isBuildNumber,
  isCommit,
  isOccasion,
  type Occasion,
  oneOf,
  present,
  token,
  validityForm,
} from "../lib/record-forms.ts";
import { isRecord } from "../lib/strict-records.ts";
import { AMPLITUDE_PROJECT_GLOBAL, testSolar } from "./analytics-registrations.ts";
import { type ResolvedDistribution, resolveDistribution } from "./distributions.ts";
import { productionAnalyticsOrigin } from "./production-analytics-origin.ts";
import {
  normalizeSharedProviderRegistration,
  type SharedProviderRegistration,
} from "./shared-provider-registration.ts";

const OWN_PROJECT = "tolvane.analytics.production.v1";
const SHARED_REGISTRATION = "tolvane.analytics.production.v2";
const REGISTERED_SERVICE = "tolvane.analytics.production.v3";

export type ProductionAnalyticsQualification = Readonly<{
  schema: typeof OWN_PROJECT | typeof SHARED_REGISTRATION | typeof REGISTERED_SERVICE;
  product: "tolvane";
  environment: "prod";
  region: "cn" | "global";
  platform: "web" | "android" | "ios";
  distribution: string;
  package: string | null;
  team_id: string | null;
  origin: string;
  app_version: string;
  app_build: number;
  source_commit: string;
  policy_version: string;
  approval_reference: string;
  configuration_reference: string;
  principal_authority_binding: string;
  identity_source_binding: string;
  assembly_binding: string;
  issued_at_ms: number;
  expires_at_ms: number;
  runtime_authorization: string;
  provider: "solarengine" | "amplitude" | "firstparty";
  provider_project_id: number | null;
  mode: "isolated-sdk-primary-v1" | "native-ios-api" | "first-party-api";
  provider_registration?: SharedProviderRegistration;
  authorization_epoch?: number;
  authorization_reference?: string;
}>;

type Raw = Record<string, unknown>;

function productionProfile(id: unknown): ResolvedDistribution | null {
  try {
    if (typeof id !== "string") return null;
    const profile = resolveDistribution(id, { environment: "production" });
    return ["web", "android", "ios"].includes(profile.platform) ? profile : null;
  } catch {
    return null;
  }
}

function buildForm(record: Raw, profile: ResolvedDistribution): Form {
  const region = profile.region.toLowerCase();
  return {
    schema: oneOf(OWN_PROJECT, SHARED_REGISTRATION, REGISTERED_SERVICE),
    product: "tolvane",
    environment: "prod",
    region,
    platform: profile.platform,
    distribution: profile.id,
    package: profile.appId,
    team_id: profile.appleTeamId ?? null,
    origin: productionAnalyticsOrigin(region),
    app_version: token(64),
    app_build: isBuildNumber,
    source_commit: isCommit,
    ...approvalForm,
    configuration_reference: (value) =>
      token(128)(value) && value.startsWith("TOLVANE-") && value !== record.approval_reference,
    principal_authority_binding: isSha256,
    identity_source_binding: isSha256,
    assembly_binding: isSha256,
  };
}

function providerForm({ schema, provider }: Raw, { region, platform }: ResolvedDistribution): Form {
  if (platform === "web" && (region === "CN" || provider === "firstparty"))
    return { provider: "firstparty", provider_project_id: null, mode: "first-party-api" };
  const mode = (other: string) => (platform === "ios" ? "native-ios-api" : other);
  if (region === "GLOBAL") {
    const provider_project_id = AMPLITUDE_PROJECT_GLOBAL;
    return { provider: "amplitude", provider_project_id, mode: mode("first-party-api") };
  }
  return {
    provider: "solarengine",
    provider_project_id: (id) =>
      integer(1, 2 ** 31 - 1)(id) && (schema !== OWN_PROJECT || !testSolar.has(id)),
    mode: mode("isolated-sdk-primary-v1"),
  };
}

function authorizationForm({ schema }: Raw, { platform }: ResolvedDistribution): Form {
  if (schema === REGISTERED_SERVICE) {
    return {
      runtime_authorization: "registered-service-consent-v1",
      authorization_epoch: integer(1),
      authorization_reference: token(128),
    };
  }
  return {
    runtime_authorization: platform === "web" ? "service-lease-v1" : "signed-package-consent-v1",
    ...(schema === SHARED_REGISTRATION && { provider_registration: present }),
  };
}

export function normalizeProductionAnalyticsQualification(
  record: unknown,
  { purpose = "runtime", now = Date.now() }: Occasion = {},
): ProductionAnalyticsQualification | null {
  if (!isRecord(record) || !isOccasion(purpose, now)) return null;
  const profile = productionProfile(record.distribution);
  const form = profile && {
    ...buildForm(record, profile),
    ...validityForm(record, now),
    ...providerForm(record, profile),
    ...authorizationForm(record, profile),
  };
  if (!form || !hasForm(record, form)) return null;

  const checked = { ...record } as ProductionAnalyticsQualification;
  const runsOut = purpose === "build" || checked.runtime_authorization === "service-lease-v1";
  if (runsOut && now >= checked.expires_at_ms) return null;
  if (checked.schema === REGISTERED_SERVICE && checked.provider !== "firstparty") return null;
  return checked.schema === SHARED_REGISTRATION
    ? withRegistration(checked)
    : Object.freeze(checked);
}

function withRegistration(record: ProductionAnalyticsQualification) {
  if (record.provider !== "solarengine") return null;
  const registration = normalizeSharedProviderRegistration(record.provider_registration, {
    platform: record.platform,
    packageId: record.package,
    providerAppId: record.provider_project_id,
  });
  return registration && Object.freeze({ ...record, provider_registration: registration });
}

/** What every production record must repeat of its qualification, and the named members too. */
export function repeatedForm(
  qualification: ProductionAnalyticsQualification,
  ...also: Exclude<keyof ProductionAnalyticsQualification, "provider_registration">[]
): Form {
  const always = ["product", "region", "environment", "distribution", "app_version"] as const;
  const keys = [...always, "policy_version" as const, "approval_reference" as const, ...also];
  return Object.fromEntries(keys.map((key) => [key, qualification[key]]));
}
