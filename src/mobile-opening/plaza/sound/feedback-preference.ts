import { safeStorage } from "../../../lib/storage.ts";

/** Whether this device wants the kind of feedback: only a stored `false` switches it off. */
export function feedbackWanted(root: Window, kind: "sound" | "haptics"): boolean {
  const stored = safeStorage(() => root.localStorage).get("marquil.build-feedback.v1");
  try {
    return JSON.parse(stored ?? "null")?.[kind] !== false;
  } catch {
    return true;
  }
}
