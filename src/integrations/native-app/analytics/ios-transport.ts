/** The page's view of the iOS shell's analytics transport, and the connection to it. */
import type { NativeIosApiDeployment } from "../../../distribution/native-ios-api-deployment.ts";
import { agreesWith } from "../../../lib/record-forms.ts";
import type { Listeners } from "../listeners.ts";
import { answered, type Registration, untilAnswered } from "../native-shell.ts";
import type { Answer, AppIdentity, NativeTransportPlugin } from "../shell-plugins.ts";
import { isInstalled } from "./host-options.ts";

export type TransportSnapshot = Readonly<Answer & { canEnable: boolean; canWithdraw: boolean }>;

export interface Transport {
  readonly record: NativeIosApiDeployment;
  readonly listeners: Listeners<[TransportSnapshot]>;
  plugin(): NativeTransportPlugin;
  identity(): Promise<AppIdentity>;
  /**
   * Bindings and clearings run one after another. Nobody waits for good, but a binding keeps its turn until it is
   * answered, or it could take the place of the next account's.
   */
  inTurn(task: () => Promise<void>, failure?: string): Promise<void>;
  /** What the shell last reported, with the page's own corrections. */
  state: Answer;
  port?: NativeTransportPlugin;
  connecting?: Promise<NativeTransportPlugin>;
  registration?: Registration;
  /** Verified, and not contradicted since. */
  bound: boolean;
  retired: boolean;
  /**
   * Nothing is reported until then, whatever the shell tells: the visitor has signed out or said no. What the shell
   * hasn't confirmed holds until the next yes. After a sign-in, the shell may still carry out the last account's
   * yes, and tell of it as if it were this one's, until that is "undone".
   */
  silentUntil?: "sign-in" | "undone" | "yes";
  consentGeneration: number;
  /** How many the shell hasn't answered yet, or is taking back. */
  activations: number;
  businessGeneration: number;
  fingerprint: string;
  bindings: number;
  clearings: number;
}

export const STOPPED = { consentGranted: false, sessionBound: false, localCollectionStopped: true };

/** When one of these changes, a report that was prepared before no longer counts. */
const DECISIVE = [
  "configured",
  "sessionBound",
  "consentGranted",
  "serverGrantAcknowledged",
  "foreground",
  "collectionGeneration",
  "configurationReference",
  "localCollectionStopped",
  "retirementPending",
];

export function providerMarks(record: NativeIosApiDeployment) {
  const id = record.version === 2 ? record.provider_project_id : record.app_id;
  return record.region === "global"
    ? { appId: null, providerProjectId: id, providerMode: "amplitude-http-v2" }
    : { appId: id };
}

export const isValidState = (state: unknown, record: NativeIosApiDeployment) =>
  (record.version === 2 || Date.now() < record.expires_at_ms) &&
  agreesWith(Object(state), {
    ...providerMarks(record),
    product: "tolvane",
    platform: "ios",
    region: record.region,
    environment: record.environment,
    distribution: record.distribution,
    bundleId: record.bundle_id,
    mode: "native-ios-api",
    configurationReference: record.configuration_reference,
    appAttestEnvironment: record.app_attest_environment,
    configured: true,
  });

export const isUsable = ({ bound, retired, clearings }: Transport) =>
  bound && !retired && clearings === 0;

export function snapshotOf(transport: Transport): TransportSnapshot {
  const { state } = transport;
  const isReady = { configured: true, sessionBound: true, appAttestSupported: true };
  const canWithdraw = [state.consentGranted, state.pending, state.retirementPending].includes(true);
  return Object.freeze({
    ...state,
    ...(transport.clearings > 0 && { ...STOPPED, sessionClearPending: true }),
    canEnable: isUsable(transport) && agreesWith(state, isReady) && !canWithdraw,
    canWithdraw,
  });
}

export function publish(transport: Transport, change: Answer = {}): void {
  transport.state = { ...transport.state, ...change };
  const { state, bound, retired, bindings, clearings } = transport;
  const decisive = DECISIVE.map((key) => state[key]);
  const fingerprint = JSON.stringify([bound, retired, ...decisive, bindings, clearings]);
  if (fingerprint !== transport.fingerprint) transport.businessGeneration += 1;
  transport.fingerprint = fingerprint;
  transport.listeners.tellAll(snapshotOf(transport));
}

function hearState(transport: Transport, state: Answer): void {
  const isValid = isValidState(state, transport.record);
  transport.bound &&= isValid;
  transport.state = isValid ? state : { configured: false, state: "configuration_unverified" };
  publish(transport);
}

async function verify(transport: Transport): Promise<NativeTransportPlugin> {
  const { record } = transport;
  const plugin = transport.plugin();
  const questions = Promise.all([plugin.nativeTransportRuntime(), transport.identity()]);
  const [state, app] = await answered(questions);
  const isOurs = isInstalled(app, record.bundle_id, record.app_version, record.build_number);
  if (!isOurs || !isValidState(state, record))
    throw new Error("native_ios_configuration_unverified");
  transport.port = plugin;
  transport.state = { ...state };
  transport.bound = true;
  const listening = plugin.addListener?.("nativeTransportStateChanged", (next) =>
    hearState(transport, next),
  );
  await untilAnswered(listening?.then((made) => (transport.registration = made)));
  publish(transport);
  return plugin;
}

/** Those who come during the first connection share it. */
export async function connect(transport: Transport): Promise<NativeTransportPlugin> {
  if (transport.port) return transport.port;
  transport.connecting ??= verify(transport).finally(() => (transport.connecting = undefined));
  return transport.connecting;
}
