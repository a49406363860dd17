import { markStaticDisplayError } from "../../localization/display-errors.ts";

/** Which message of the `plaza_roam` namespace an error stands for. */
export interface LocalDisplay {
  id: string;
  values?: Record<string, string | number>;
}

const displays = new WeakMap<object, LocalDisplay>();

/** Records the error's message id and hands the error back. Primitives can't carry one. */
export function markLocalError<E>(error: E, display: LocalDisplay): E {
  if (typeof error === "object" && error !== null) displays.set(error, display);
  return error;
}

export function localErrorDisplay(error: unknown): LocalDisplay | undefined {
  return displays.get(error as object);
}

/**
 * An error that a visitor may be shown. `message` is the zh-CN source, by which the page finds its
 * translation, and may hold `{name}` placeholders for `values`. The error's own message is that text
 * filled in, and stays Chinese: callers look for words in it.
 */
export function localGameError(
  id: string,
  message: string,
  values?: LocalDisplay["values"],
): Error {
  const text = message.replace(/\{(\w+)\}/g, (mark, name) => String(values?.[name] ?? mark));
  return markLocalError(markStaticDisplayError(new Error(text), message, values), { id, values });
}
