/** What the host of the analytics SDK knows, and the questions that are asked of it. */
import {
  type NativeSdkDeployment,
  PACKAGE_CONSENT,
} from "../../../distribution/native-sdk-deployment.ts";
import type { Listeners } from "../listeners.ts";
import type { AnalyticsSdkPlugin, Answer, AppIdentity } from "../shell-plugins.ts";

export type StopReason = "stopping" | "host_hidden" | "disposed" | "configuration_expired";

export type SdkStatus =
  | StopReason
  | "awaiting_host"
  | "host_configuration_unverified"
  | "host_unavailable"
  | "sdk_runtime_capability_unavailable"
  | "ready_for_explicit_consent"
  | "sdk_initialized_unverified"
  | "legacy_consent_unknown"
  | "initializing"
  | "sdk_start_not_confirmed"
  | "sdk_start_unknown"
  | "restoring_analysis"
  | "sdk_resume_not_confirmed"
  | "sdk_resume_unknown"
  | "analysis_paused"
  | "pause_unconfirmed"
  | "stopped_cache_unverified"
  | "withdrawal_unconfirmed";

export interface SdkSettings {
  /** A start, resume or stop is in flight. */
  pending: boolean;
  /** The second step of the consent is open. */
  confirmation: boolean;
  consent: "not_granted" | "granted" | "withdrawn" | "unknown";
  status: SdkStatus;
  initialized: boolean;
  vendorStopped: boolean;
  queueCleared: boolean;
  restartAllowed: boolean;
  /** Withdrawn for the life of this host. */
  retired: boolean;
  nativeState?: string;
  businessAttemptCount?: number;
  businessSdkSubmittedCount?: number;
  lastBusinessEvent?: Readonly<{ event_id: string; event_name: string; status: string }>;
}

export type SdkSnapshot = ReturnType<typeof snapshotOf>;

export interface SdkState {
  readonly record: NativeSdkDeployment;
  readonly settings: SdkSettings;
  readonly listeners: Listeners<[SdkSnapshot]>;
  plugin(): AnalyticsSdkPlugin;
  identity(): Promise<AppIdentity>;
  /** Raised by whatever changes the state; an answer to an earlier one is dropped. */
  generation: number;
  disposed: boolean;
  active: boolean;
  verified: boolean;
  /** The plugin that the last read verified, and what it said of itself. */
  port?: AnalyticsSdkPlugin;
  runtime: Answer;
  reading?: Promise<void>;
  pauses: Promise<unknown>;
  expiry?: ReturnType<typeof setTimeout>;
  startAttempted: boolean;
  /** Names one run of the SDK, from a start or resume until the next pause or stop. */
  window?: string;
  foregroundGeneration?: number;
  /** When each submitted event's id may be forgotten. */
  readonly submitted: Map<string, number>;
}

/** Only Android records carry one. */
export const isPackageApproval = (record: NativeSdkDeployment) =>
  record.runtime_authorization === PACKAGE_CONSENT;

/** The shell keeps the consent, and the SDK pauses in the background instead of being withdrawn. */
export const hasPersistentGrant = ({ record, runtime, port }: SdkState) =>
  isPackageApproval(record) &&
  runtime.lifecycleMode === "native_persistent_grant_v1" &&
  Boolean(port?.resumeGranted && port.suspend);

export function isSupported({ record, runtime }: SdkState): boolean {
  const isInTime = isPackageApproval(record) || Date.now() < (record.expires_at_ms ?? Infinity);
  const isIsolated =
    record.runtime_mode !== undefined &&
    runtime.runtimeMode === record.runtime_mode &&
    runtime.isolation === "sdk_primary_host_secondary";
  return (
    isInTime &&
    runtime.withdrawalRuntimeSupported === true &&
    runtime.attributionActivationSupported === true &&
    (record.platform !== "android" || isIsolated)
  );
}

export const isLive = (sdk: SdkState) =>
  !sdk.disposed && sdk.active && sdk.verified && !sdk.settings.retired;

export const isCurrent = (sdk: SdkState, generation: number) =>
  isLive(sdk) && sdk.generation === generation;

export const canEnable = (sdk: SdkState): boolean =>
  isLive(sdk) && !sdk.settings.pending && !sdk.settings.initialized && isSupported(sdk);

interface DerivedSettings {
  connected: boolean;
  canEnable: boolean;
  canWithdraw: boolean;
  attributionVerified: false;
}

export function snapshotOf(sdk: SdkState): Readonly<SdkSettings & DerivedSettings> {
  const { pending, initialized, consent } = sdk.settings;
  const mayRun = pending || initialized || consent === "granted" || consent === "unknown";
  return Object.freeze({
    ...sdk.settings,
    connected: sdk.verified,
    canEnable: canEnable(sdk),
    canWithdraw: !sdk.disposed && mayRun,
    attributionVerified: false,
  });
}

export function publish(sdk: SdkState, change: Partial<SdkSettings> = {}): void {
  Object.assign(sdk.settings, change);
  sdk.listeners.tellAll(snapshotOf(sdk));
}

export const foregroundOf = ({ foregroundGeneration }: Answer) =>
  Number.isSafeInteger(foregroundGeneration) ? (foregroundGeneration as number) : undefined;
