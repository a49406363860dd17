import { BORROWED_KEYS, isNumberBuffer, isRecord, isSceneObject } from "./borrowed.ts";

type Fields = Map<PropertyKey, PropertyDescriptor>;

function restoreFields(record: object, fields: Fields): void {
  for (const key of Reflect.ownKeys(record)) {
    if (!fields.has(key)) Reflect.deleteProperty(record, key);
  }
  for (const [key, field] of fields) Reflect.defineProperty(record, key, field);
}

/**
 * Records what a step may write into these records, and returns what puts it back, any number of
 * times. Every record keeps its identity. Scene objects, maps, sets and whatever stands under a
 * borrowed key are left alone.
 */
export function capturePlanningValueState(...records: unknown[]): () => void {
  const restores = new Map<object, () => void>();
  const enter = (value: unknown) => {
    if (!isRecord(value) || restores.has(value) || isSceneObject(value)) return;
    if (value instanceof Map || value instanceof Set) return;
    if (isNumberBuffer(value)) {
      const contents = value.slice();
      restores.set(value, () => value.set(contents));
      return;
    }
    const fields: Fields = new Map(
      Reflect.ownKeys(value).map((key) => [key, Reflect.getOwnPropertyDescriptor(value, key)!]),
    );
    restores.set(value, () => restoreFields(value, fields));
    for (const [key, field] of fields) if (!BORROWED_KEYS.has(key)) enter(field.value);
  };
  records.forEach(enter);
  return () => {
    for (const restore of restores.values()) restore();
  };
}
