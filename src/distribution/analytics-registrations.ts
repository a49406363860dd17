/** What the analytics providers have given out. All made up: a deployment puts its own here. */
import { distributions } from "./distributions.ts";

export const SOLAR_APP_ANDROID_CN = 900_001;
export const SOLAR_APP_IOS_CN = 900_002;
export const SOLAR_APP_TEST_SET = 900_003;
export const SOLAR_APP_MINI_PROGRAM = 900_004;
export const testSolar: ReadonlySet<unknown> = new Set([
  SOLAR_APP_ANDROID_CN,
  SOLAR_APP_IOS_CN,
  SOLAR_APP_TEST_SET,
  SOLAR_APP_MINI_PROGRAM,
]);
export const SOLAR_PRODUCT_ID = "0123456789abcdef";
export const SHARED_BINDING_APPROVAL_REFERENCE =
  "TOLVANE_SAMPLE_SHARED_PACKAGE_BINDING_GRANT_20260101";
export const AMPLITUDE_PROJECT_GLOBAL = 900_100;
export const APPLE_TEAM_CN = distributions["ios-cn"].appleTeamId;

/** The application ids of the two CN apps. */
export const cnPackages = Object.freeze({
  android: "com.halvorn.tolvane",
  ios: "com.halvorn.tolvane.cn",
});
