import { Box3, Euler, Matrix3, Matrix4, Quaternion, Vector2, Vector3, Vector4 } from "three";
import type { ContactAnchor } from "../../contact-pose/anchors.ts";
import { sourceOf } from "../../planning/action-vocabulary.ts";

const MATHS = [Vector2, Vector3, Vector4, Quaternion, Euler, Matrix3, Matrix4, Box3];

function isPlainData(value: object): boolean {
  const prototype = Object.getPrototypeOf(value);
  if (prototype !== Object.prototype && prototype !== null) return false;
  return !Object.values(value).some((member) => typeof member === "function");
}

/** Copies data, bit for bit, and shares what has an identity: meshes, surfaces, owners. */
export function cloneSessionValue<T>(value: T, copies = new Map<object, unknown>()): T {
  if (typeof value !== "object" || value === null) return value;
  if (copies.has(value)) return copies.get(value) as T;
  if (MATHS.some((kind) => value instanceof kind)) {
    const copy = (value as unknown as { clone(): T }).clone();
    copies.set(value, copy);
    return copy;
  }
  if (!Array.isArray(value) && !isPlainData(value)) return value;
  const copy = (Array.isArray(value) ? [] : {}) as Record<string, unknown>;
  copies.set(value, copy);
  for (const [key, member] of Object.entries(value)) copy[key] = cloneSessionValue(member, copies);
  return copy as T;
}

/** Copies of those of the named members that the record has. */
export function copiesOf<T extends object, Key extends keyof T>(record: T, ...keys: Key[]) {
  const present = keys.filter((key) => record[key] != null);
  return Object.fromEntries(present.map((key) => [key, cloneSessionValue(record[key])])) as Partial<
    Pick<T, Key>
  >;
}

/** A copy that a session may change, and that still names the room's own anchor. */
export function createSessionAnchor(anchor?: ContactAnchor | null): ContactAnchor | null {
  if (!anchor) return null;
  return {
    ...anchor,
    ...copiesOf(anchor, "position", "approach", "quaternion", "seatConstraint"),
    environmentSource: sourceOf(anchor),
  };
}
