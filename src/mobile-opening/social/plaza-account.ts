/**
 * The page is public and holds no credentials. What needs an account is asked of the account shell
 * in the same window: one of a few fixed operations on one publication, never an address.
 */
import { abortError } from "../../lib/abort.ts";
import {
  type PlazaAccountFailure,
  type PlazaAccountRequest,
  sendPageEvent,
} from "../../lib/page-events.ts";
import { isRecord } from "../../lib/strict-records.ts";
import { displayError } from "../../localization/display-errors.ts";

export interface PlazaAccountOptions
  extends Partial<Pick<PlazaAccountRequest, "body" | "signal" | "theme" | "passive">> {
  events?: EventTarget;
  /** The shell has taken the request on. */
  onAccepted?(): void;
}

type Operation = PlazaAccountRequest["operation"];

const WRITES: readonly Operation[] = ["favorite", "comment", "delete-comment"];
const ANSWER_WAIT_MS = 30_000;

/** An error for display that says what became of the request. */
export function accountError(code: PlazaAccountFailure["code"], message: string) {
  return Object.assign(displayError(message), { code });
}

function errorOf({ code, message }: PlazaAccountFailure, isWrite: boolean): Error {
  if (message) return Object.assign(new Error(message), { code });
  if (code === "login") return accountError(code, "请先登录");
  const isOpen = isWrite && code === "unknown";
  return accountError(code, isOpen ? "操作结果尚未确认，请刷新核对" : "服务暂不可用，请稍后重试");
}

export function accountErrorCode(error: unknown): unknown {
  return isRecord(error) ? error.code : undefined;
}

/** Gives the shell's data, unchecked. Fails with an `accountError`, or when the signal aborts. */
export function requestPlazaAccount(
  operation: Operation,
  publicationId: string,
  { body = {}, signal, events, theme, passive = false, onAccepted }: PlazaAccountOptions = {},
): Promise<unknown> {
  const isWrite = WRITES.includes(operation);
  let release = () => {};
  return new Promise((resolve, reject) => {
    const abort = () => reject(abortError());
    if (signal?.aborted) return abort();
    const fail = (failure: PlazaAccountFailure) => reject(errorOf(failure, isWrite));
    const timer = setTimeout(fail, ANSWER_WAIT_MS, { code: isWrite ? "unknown" : "rejected" });
    signal?.addEventListener("abort", abort);
    release = () => {
      clearTimeout(timer);
      signal?.removeEventListener("abort", abort);
    };
    const isUntaken = sendPageEvent(
      "marquil:plaza-account-request",
      { operation, publicationId, body, signal, theme, passive, resolve, reject: fail },
      { cancelable: true, target: events },
    );
    if (isUntaken) fail({ code: "rejected" });
    else onAccepted?.();
  }).finally(() => release());
}
