/** The gate before a provider: events of exactly the known shapes pass, and nothing else. */
import { DAY_MS, type Form, hasForm, integer, matching, oneOf } from "../../../lib/record-forms.ts";
import { isRecord } from "../../../lib/strict-records.ts";
import { contractRegistry, type PropertyRule, SOCIAL_FAMILY } from "./contract-registry.ts";

type Properties = Readonly<Record<string, unknown>>;

export interface NativeBusinessEvent {
  readonly event_id: string;
  readonly event_name: string;
  readonly occurred_at: string;
  readonly properties: Properties;
}

export interface BusinessReportResult<Status extends string> {
  status: Status;
  event_id?: string;
  /** No host can know that a provider has received an event. */
  vendorServerAcknowledged: false;
}

export const reportResult = <Status extends string>(
  status: Status,
  event_id?: unknown,
): BusinessReportResult<Status> => ({
  status,
  ...(typeof event_id === "string" && { event_id }),
  vendorServerAcknowledged: false,
});

export const EVENT_LIFETIME_MS = 120_000;
const CLOCK_LEAD_MS = 5000;
const LOGIN = "login_request_result";
const HOME_VIEW_KEYS = ["view_id", "surface", "viewer_kind"];

const isUuid = matching(/^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/);
const duration_ms = integer(0, DAY_MS);
const roamOutcomes = new Map<unknown, string[]>([
  ["start", ["none"]],
  ["ready", ["presented"]],
  ["exit", ["returned", "canceled", "failed"]],
]);

/** Besides these, each has an `operation_id`. */
const businessForms: Record<string, (properties: Properties, eventId: string) => Form> = {
  start_design_click: () => ({ entry_source: "create" }),
  create_method_select: () => ({ entry_source: "create", method: "quick_build" }),
  cloud_save_result: () => ({
    status: oneOf("saved", "partial", "unknown", "stale", "blocked", "failed"),
    duration_ms,
  }),
  local_save_result: ({ action }) => ({
    revision: integer(0),
    duration_ms,
    outcome: oneOf("committed", "failed"),
    action: oneOf("write", "clear"),
    room_count: action === "clear" ? 0 : integer(0, 10_000),
    draft_base: oneOf("cloud", "checkpoint"),
  }),
  roam_journey_observed: ({ stage }) => ({
    entry: oneOf("catalog", "opening", "project"),
    stage: oneOf(...roamOutcomes.keys()),
    outcome: oneOf(...(roamOutcomes.get(stage) ?? [])),
  }),
  [LOGIN]: (_, eventId) => ({
    operation_id: eventId,
    attempt_no: 1,
    login_method: oneOf("phone_code", "phone_password", "one_click", "wechat"),
    status: "success",
    duration_ms,
  }),
};

export const isBusinessName = (name: unknown): name is string =>
  typeof name === "string" && Object.hasOwn(businessForms, name);

export function isNativeSocialName(name: unknown): name is string {
  const contract = contractRegistry.get(name);
  if (contract?.producer !== "client") return false;
  return contract.family === SOCIAL_FAMILY || name === "home_view" || name === "app_usage_span";
}

function obeys(value: unknown, rule: PropertyRule): boolean {
  if (rule.type === "integer")
    return integer(rule.minimum ?? Number.NaN, rule.maximum ?? Number.NaN)(value);
  if (typeof value !== "string" || rule.enum?.includes(value) === false) return false;
  if (!rule.pattern) return true;
  const fits = integer(rule.minLength ?? 0, rule.maxLength ?? Number.NaN)(value.length);
  return fits && new RegExp(`^(?:${rule.pattern})$`).test(value);
}

export function validNativeSocialEvent(name: string, properties: Properties): boolean {
  const contract = contractRegistry.get(name);
  if (!contract || properties.viewer_kind !== "account" || !isNativeSocialName(name)) return false;
  const keys = Object.keys(properties);
  if (name === "home_view" && !keys.every(oneOf(...HOME_VIEW_KEYS))) return false;
  const rules = contract.properties;
  return (
    contract.required.every(oneOf(...keys)) &&
    keys.every((key) => Object.hasOwn(rules, key) && obeys(properties[key], rules[key]))
  );
}

function isRecent(value: unknown, now: number): boolean {
  const at = typeof value === "string" ? Date.parse(value) : Number.NaN;
  const isInTime = at <= now + CLOCK_LEAD_MS && at >= now - EVENT_LIFETIME_MS;
  return isInTime && new Date(at).toISOString() === value;
}

/** `cnJourney` admits sign-ins and the events of browsing too. */
export function normalizeNativeBusinessEvent(
  record: unknown,
  now = Date.now(),
  cnJourney = false,
): NativeBusinessEvent | undefined {
  const envelope: Form = {
    event_id: isUuid,
    event_name: (name) => typeof name === "string",
    occurred_at: (value) => isRecent(value, now),
    properties: isRecord,
  };
  if (!hasForm(record, envelope)) return undefined;
  const { event_id, event_name, occurred_at, properties: given } = record as NativeBusinessEvent;
  const properties = Object.freeze({ ...given });
  const form = isBusinessName(event_name) && businessForms[event_name](properties, event_id);
  const isAccepted = form
    ? (cnJourney || event_name !== LOGIN) && hasForm(properties, { operation_id: isUuid, ...form })
    : cnJourney && validNativeSocialEvent(event_name, properties);
  return isAccepted ? Object.freeze({ event_id, event_name, occurred_at, properties }) : undefined;
}
