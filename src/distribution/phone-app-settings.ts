/** What stores and sign-in providers have given out. All made up: a deployment puts its own here. */
import { productionOrigins } from "./backend-service.ts";

export const storePages = Object.freeze({
  play: "https://play.store.example/apps/details?id=com.halvorn.tolvane",
  appStoreCn: "https://apps.store.example/cn/app/id0000000001",
  appStoreGlobal: "https://apps.store.example/app/id0000000002",
  testFlightCn: "https://beta.store.example/join/sample-cn",
  testFlightGlobal: "https://beta.store.example/join/sample-global",
});

/** SHA-256 of the certificates that the directly offered packages are signed with. */
export const signingCertificates = Object.freeze({
  cn: "c1".repeat(32),
  global: "9b".repeat(32),
});

export const GOOGLE_AUTHORIZATION_ENDPOINT = "https://accounts.sign-in.example/o/oauth2/v2/auth";
export const GOOGLE_REDIRECT_URI = `${productionOrigins.GLOBAL}/tolvane/api/v1/login/google/callback/`;
