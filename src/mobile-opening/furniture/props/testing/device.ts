import type { RecordLocks } from "../guarded-record.ts";

/** A device's store and its locks, shared by as many tabs as a test opens. */
export function testDevice() {
  const texts = new Map<string, string>();
  const storage = {
    getItem: (key: string) => texts.get(key) ?? null,
    setItem: (key: string, text: string) => void texts.set(key, text),
  };
  const locks: RecordLocks = { request: (_name, _options, run) => Promise.resolve().then(run) };
  return { texts, storage, locks };
}
