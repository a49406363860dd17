/** The forms in which records are written, and the test of a record against a table. */
import { hasExactKeys, isRecord } from "./strict-records.ts";

type Test = (value: unknown) => boolean;

/** For each member a test, or the one value that it must have. */
export type Form = Record<string, Test | string | number | boolean | null | undefined>;

/** A build insists on a record that is still valid; an installed app outlives its record. */
export type RecordPurpose = "runtime" | "build";

export interface Occasion {
  purpose?: RecordPurpose;
  /** Milliseconds since the epoch. */
  now?: number;
}

export const DAY_MS = 86_400_000;

/** Whether the named members are as the form says; there may be others. */
export function agreesWith(record: object, form: Form): boolean {
  return Object.entries(form).every(([key, rule]) => {
    const value: unknown = Reflect.get(record, key);
    return typeof rule === "function" ? rule(value) : value === rule;
  });
}

/** Whether the record has exactly the members of the form, each as the form says. */
export function hasForm(record: unknown, form: Form): boolean {
  return isRecord(record) && hasExactKeys(record, Object.keys(form)) && agreesWith(record, form);
}

export const matching =
  (pattern: RegExp) =>
  (value: unknown): value is string =>
    typeof value === "string" && pattern.test(value);

export const oneOf =
  (...allowed: readonly unknown[]): Test =>
  (value) =>
    allowed.includes(value);

/** A safe integer within both bounds. */
export const integer =
  (min: number, max = Number.MAX_SAFE_INTEGER) =>
  (value: unknown): value is number =>
    Number.isSafeInteger(value) && (value as number) >= min && (value as number) <= max;

/** A member that must be there, and is judged elsewhere. */
export const present: Test = () => true;

export const token = (limit: number) => matching(new RegExp(`^[\\w.:-]{1,${limit}}$`));
export const isCommit = matching(/^[0-9a-f]{40}$/);
export const isConfigurationReference = matching(/^TOLVANE-[A-Z0-9_-]{1,120}$/);
export const isDottedVersion = matching(/^\d+\.\d+\.\d+$/);
export const isBuildNumber = integer(1, 2_100_000_000);

/** Who approved a record, and under which policy. */
export const approvalForm: Form = { policy_version: token(64), approval_reference: token(96) };

/** Issued by `now`, for a day at most. Whether it has run out is not asked here. */
export function validityForm(record: Record<string, unknown>, now: number): Form {
  const issued = typeof record.issued_at_ms === "number" ? record.issued_at_ms : Number.NaN;
  return { issued_at_ms: integer(1, now), expires_at_ms: integer(issued + 1, issued + DAY_MS) };
}

export const isOccasion = (purpose: unknown, now: unknown) =>
  (purpose === "runtime" || purpose === "build") && Number.isSafeInteger(now);

export function without(record: object, ...keys: string[]): Record<string, unknown> {
  return Object.fromEntries(Object.entries(record).filter(([key]) => !keys.includes(key)));
}

/** An https address without credentials, query or fragment; else null. */
export function plainHttpsUrl(value: unknown): URL | null {
  try {
    const url = new URL(typeof value === "string" ? value : "");
    const isPlain = !(url.username || url.password || url.search || url.hash);
    return url.protocol === "https:" && isPlain ? url : null;
  } catch {
    return null;
  }
}
