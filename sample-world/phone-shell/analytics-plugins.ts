/**
 * The native side of analytics and attribution. It does as it is told and guards nothing, so that
 * `device.sent` shows whatever the page has let through.
 */
import type { Answer } from "../../src/integrations/native-app/shell-plugins.ts";
import type { Device, Operations } from "./device.ts";
import { sampleIosApiRecord, sampleSdkRecord } from "./sample-records.ts";

/**
 * Serves the app's calls out of one `state` object that the closures below share. The record is
 * made once, from the device's `builtAt`, so its issue and expiry times stay fixed however long
 * the run lasts.
 */
function sdk({ builtAt, profile, sent }: Device): Operations {
  const record = sampleSdkRecord(builtAt);
  const state = { consentGranted: false, vendorStarted: false, foregroundGeneration: 0 };
  // `Object.assign` changes the shared state and returns it, so the caller gets every flag and not
  // just the changed one. Consent is left as it was: after `begin` and `suspend` the answer has
  // `consentGranted` true and `vendorStarted` false.
  const stop = () => Object.assign(state, { vendorStarted: false });
  // Doesn't check whether it is already running. `begin` followed by `resumeGranted` leaves two
  // start entries in `sent` and a generation of 2, which makes a needless second start visible.
  const start = () => {
    sent.push({ start: "sdk" });
    state.foregroundGeneration += 1;
    return Object.assign(state, { consentGranted: true, vendorStarted: true });
  };
  return {
    // Spreads the state anew on each call, so the answer holds the flags of that moment beside the
    // fixed values of the record.
    runtime: () => ({
      ...state,
      product: "tolvane",
      platform: "android",
      region: "cn",
      environment: "prod",
      distribution: record.distribution,
      package: profile.appId,
      provider: "solarengine",
      sdkVersion: record.sdk_version,
      configurationReference: record.configuration_reference,
      appId: record.provider_app_id,
      configured: true,
      installed: true,
      runtimeAuthorization: record.runtime_authorization,
      sourceCommit: record.source_commit,
      appBuild: record.app_build,
      issuedAtMs: record.issued_at_ms,
      expiresAtMs: record.expires_at_ms,
      lifecycleMode: "native_persistent_grant_v1",
      runtimeMode: record.runtime_mode,
      isolation: "sdk_primary_host_secondary",
      withdrawalRuntimeSupported: true,
      attributionActivationSupported: true,
    }),
    begin: start,
    resumeGranted: start,
    suspend: stop,
    // The spread makes a new object, which keeps `vendorStopped` out of the shared state and so
    // out of later `runtime` answers.
    invalidate: () => ({ ...stop(), vendorStopped: true }),
    // Takes back consent alone; `vendorStarted` and the generation keep their values until
    // `suspend` or `invalidate` stops the vendor. The two answers are constant, as no queue is
    // kept here.
    clear() {
      state.consentGranted = false;
      return { queueCleared: true, withdrawalPersisted: true };
    },
    // The event comes wrapped in the options here, whereas `recordNativeBusinessEvent` below takes
    // the options themselves as the event. The id in the answer is the event's own.
    business({ event }: { event: Answer }) {
      sent.push(event);
      return { status: "sdk_submitted", event_id: event.event_id };
    },
  };
}

function transport({ builtAt, profile, sent }: Device): Operations {
  const isCn = profile.region === "CN";
  const record = sampleIosApiRecord(isCn ? "ios-cn" : "ios-global", builtAt);
  // The three flags change together: collection counts as stopped exactly when consent is not
  // granted. Spreading this in last gives the initial state its refused values.
  const consent = (granted: boolean) => ({
    consentGranted: granted,
    serverGrantAcknowledged: granted,
    localCollectionStopped: !granted,
  });
  const state = {
    product: "tolvane",
    platform: "ios",
    mode: record.mode,
    region: record.region,
    environment: record.environment,
    distribution: record.distribution,
    bundleId: record.bundle_id,
    appId: isCn ? record.provider_project_id : null,
    providerProjectId: record.provider_project_id,
    providerMode: isCn ? "solarengine-sapi" : "amplitude-http-v2",
    configurationReference: record.configuration_reference,
    appAttestEnvironment: record.app_attest_environment,
    configured: true,
    appAttestSupported: true,
    foreground: true,
    sessionBound: false,
    collectionGeneration: 0,
    ...consent(false),
  };
  return {
    // Hands out the live state object. The shell turns it into JSON before it waits, so a page
    // gets a snapshot that later calls don't change.
    nativeTransportRuntime: () => state,
    nativeTransportStatus: () => state,
    // Adds a start entry and a new generation on every call, even when consent was granted before.
    // It doesn't look at `sessionBound`, so it works without a bound session too.
    activateNativeTransport() {
      sent.push({ start: "transport" });
      state.collectionGeneration += 1;
      return Object.assign(state, consent(true));
    },
    // Leaves the session bound and the generation as it is, so a later activation carries on
    // counting from there.
    withdrawNativeTransport: () => Object.assign(state, consent(false)),
    bindNativeSession: () => Object.assign(state, { sessionBound: true }),
    // Ends the session and the consent in one step; binding a session again doesn't bring the
    // consent back.
    clearNativeSession: () => Object.assign(state, consent(false), { sessionBound: false }),
    // Answers with a fresh random id, unlike `business` above, so the answer can't be matched to
    // the event by its id.
    recordNativeBusinessEvent(event: Answer) {
      sent.push(event);
      return { status: "queued", event_id: crypto.randomUUID() };
    },
  };
}

function attribution({ profile, sent }: Device): Operations {
  // Has no `consent` key until `enable` or `withdraw` is first called; until then only the status
  // `idle` tells that nothing was decided.
  const state = {
    provider: "appsflyer",
    region: "global",
    platform: profile.platform,
    applicationId: profile.appId,
    configured: true,
    status: "idle",
  };
  return {
    runtime: () => state,
    enable() {
      sent.push({ start: "attribution" });
      return Object.assign(state, { consent: "granted", status: "started" });
    },
    withdraw: () => Object.assign(state, { consent: "withdrawn", status: "stopped" }),
  };
}

/**
 * Spreading `false` adds nothing, so a plugin whose condition fails is absent altogether, and its
 * name is missing from what the shell injects. The first two entries share a name; if both
 * conditions held, the later would replace the earlier.
 */
export function analyticsPlugins(device: Device): Record<string, Operations> {
  return {
    ...(device.distribution === "android-cn" && { TolvaneAttribution: sdk(device) }),
    ...(device.profile.platform === "ios" && { TolvaneAttribution: transport(device) }),
    ...(device.profile.region === "GLOBAL" && { TolvaneAppsFlyer: attribution(device) }),
  };
}
