import { isSha256 } from "../lib/digest.ts";
import { hasForm, oneOf } from "../lib/record-forms.ts";
import {
  cnPackages,
  SHARED_BINDING_APPROVAL_REFERENCE,
  SOLAR_APP_ANDROID_CN,
  SOLAR_APP_IOS_CN,
  SOLAR_APP_MINI_PROGRAM,
  SOLAR_PRODUCT_ID,
} from "./analytics-registrations.ts";
import { distributions } from "./distributions.ts";

/** The provider's app for a package, where test and production builds share one. */
export interface SharedProviderRegistration {
  readonly registration_mode: "shared-package-app-v1";
  readonly provider_product_id: string;
  readonly provider_app_id: number;
  readonly platform: string;
  readonly package_or_wechat_appid: string;
  readonly registered_market: string;
  readonly binding_approval_reference: string;
  readonly provider_mapping_receipt_sha256: string;
}

const miniProgram = distributions["wechat-cn"].appId;
const registrations = new Map<unknown, { app: number; id: string | null; markets: string[] }>([
  ["android", { app: SOLAR_APP_ANDROID_CN, id: cnPackages.android, markets: ["android-cn"] }],
  ["ios", { app: SOLAR_APP_IOS_CN, id: cnPackages.ios, markets: ["ios"] }],
  ["wechat", { app: SOLAR_APP_MINI_PROGRAM, id: miniProgram, markets: ["wechat"] }],
]);

export function normalizeSharedProviderRegistration(
  record: unknown,
  owner: { platform: string; packageId: unknown; providerAppId: unknown },
): SharedProviderRegistration | null {
  const row = registrations.get(owner.platform);
  if (!row || owner.providerAppId !== row.app || owner.packageId !== row.id) return null;
  const form = {
    registration_mode: "shared-package-app-v1",
    provider_product_id: SOLAR_PRODUCT_ID,
    provider_app_id: row.app,
    platform: owner.platform,
    package_or_wechat_appid: row.id,
    registered_market: oneOf(...row.markets),
    binding_approval_reference: SHARED_BINDING_APPROVAL_REFERENCE,
    provider_mapping_receipt_sha256: (value: unknown) => isSha256(value) && /[^0]/.test(value),
  };
  if (!hasForm(record, form)) return null;
  // Laid over the form, the members come in its order.
  return Object.freeze({ ...form, ...(record as SharedProviderRegistration) });
}
