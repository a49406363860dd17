/** The languages that services speak, for the account product; nothing in the page reads them. */
export interface ServiceLanguageCapability {
  policyVersion: string;
  wire: "agent" | "http-binary";
  supportedLocales: readonly string[];
  fallbackLocale: string;
  applyRegions: readonly string[];
  preserveOtherRegions: boolean;
  boundary: string;
  requests: readonly string[];
  /** Where the rule comes from. */
  basis: string;
}

function row(capability: ServiceLanguageCapability): Readonly<ServiceLanguageCapability> {
  for (const value of Object.values(capability)) Object.freeze(value);
  return Object.freeze(capability);
}

export const serviceLanguageCapabilities = Object.freeze({
  "agent-room-design-session": row({
    policyVersion: "agent-room-design-english-fallback-v1",
    wire: "agent",
    supportedLocales: ["zh-CN", "en-US"],
    fallbackLocale: "en-US",
    applyRegions: ["GLOBAL"],
    preserveOtherRegions: true,
    boundary: "new-session-only",
    requests: [],
    basis: "The design agent converses in Chinese and English only.",
  }),
  "auto-room-client-admission": row({
    policyVersion: "auto-room-existing-binary-v1",
    wire: "http-binary",
    supportedLocales: ["zh-CN", "en-US"],
    fallbackLocale: "en-US",
    applyRegions: ["CN", "GLOBAL"],
    preserveOtherRegions: false,
    boundary: "first-durable-claim-only",
    requests: ["auto-generate-room", "whole-home-control"],
    basis: "The request tells Chinese from English and knows no third language.",
  }),
});

export const serviceCapabilitySource = Object.freeze({
  schemaVersion: 1,
  policyVersion: "2026-10-27.1",
  registryVersion: "2026-10-14.1",
  /** Of the published `localization/registry.json`. */
  registrySha256: "1bdb1031d96ef3bbd95c1ee1cdea15a87551404a86616500ce8c40362e8e20c8",
  /** Of the table above as JSON. */
  authoringSha256: "1d1b6866deb40e4a343d0d13723828617183953e7ad516245549f2fef7fa44ce",
});
