/** Small tests of downloaded data, out of which both formats build their shape checks. */
import { isTriple } from "../../../lib/numbers.ts";
import { isRecord } from "../../../lib/strict-records.ts";
import { MAX_POLYLINE_POINTS } from "../graph/polylines.ts";

export type Rule = (value: unknown) => boolean;

export const isNumber: Rule = Number.isFinite;
export const isText: Rule = (value) => typeof value === "string";

export const orNone =
  (rule: Rule): Rule =>
  (value) =>
    value == null || rule(value);

export const oneOf =
  (...words: unknown[]): Rule =>
  (value) =>
    words.includes(value);

export const listOf =
  (rule: Rule, least = 0, most = Infinity): Rule =>
  (value) =>
    Array.isArray(value) && value.length >= least && value.length <= most && value.every(rule);

export function recordOf(rules: Record<string, Rule>): Rule {
  const members = Object.entries(rules);
  return (value) => isRecord(value) && members.every(([name, rule]) => rule(value[name]));
}

export const isIndex: Rule = (value) => Number.isInteger(value) && (value as number) >= 0;
export const isPolyline = listOf(isTriple, 2, MAX_POLYLINE_POINTS);
export const isBounds = recordOf({ min: isTriple, max: isTriple });
