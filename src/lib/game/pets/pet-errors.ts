import { isAbortError } from "../../abort.ts";

const petLocalErrors = new WeakSet<Error>();

/** An error whose text is the pets' own, written for a visitor. */
export function petLocalError(message: string): Error {
  const error = new Error(message);
  petLocalErrors.add(error);
  return error;
}

export interface PetFailure {
  error: string;
  /** Absent when the text is another module's message. */
  errorSource?: "local-pet";
}

/** What is said of a pet whose download the visitor has cancelled. */
export const PET_CANCELLED = "操作已取消";

/** What a pet's state says of something thrown; `fallback` stands for what is no error object. */
export function petFailure(thrown: unknown, fallback: string): PetFailure {
  if (isAbortError(thrown)) return { error: PET_CANCELLED, errorSource: "local-pet" };
  if (!(thrown instanceof Error)) return { error: fallback, errorSource: "local-pet" };
  const errorSource = petLocalErrors.has(thrown) ? "local-pet" : undefined;
  return { error: thrown.message, errorSource };
}
