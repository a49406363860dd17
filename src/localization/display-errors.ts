export interface AuthoredDisplayError {
  /** zh-CN source text of the message. */
  source: string;
  values?: Record<string, string | number>;
}

const REGISTRY_KEY = Symbol.for("marquil.authored-display-errors.v1");

/** One registry for the page, however many copies of this module its scripts carry. */
function displayErrors(): WeakMap<object, AuthoredDisplayError> {
  const page = globalThis as { [REGISTRY_KEY]?: WeakMap<object, AuthoredDisplayError> };
  return (page[REGISTRY_KEY] ??= new WeakMap());
}

/** Marks an error as carrying an authored message that display code may translate and show. */
export function markStaticDisplayError<E>(
  error: E,
  source: string,
  values?: Record<string, string | number>,
): E {
  // A caught error may be a mere text, for which nothing can be kept.
  if (Object(error) === error) displayErrors().set(error as object, { source, values });
  return error;
}

/** An error that says nothing but its authored message. */
export const displayError = (text: string): Error => markStaticDisplayError(new Error(text), text);

export function readStaticDisplayError(error: unknown): AuthoredDisplayError | undefined {
  return displayErrors().get(error as object);
}
