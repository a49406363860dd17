/** Machine translation of single comments, which the home screen keeps switched off. */
import { readDisplayLocale } from "../../../every-page/mobile-display-format.ts";
import { isRecord } from "../../../lib/strict-records.ts";
import { literalText } from "../../../localization/display-bindings.ts";
import { setUiText } from "../../../localization/ui-text.ts";
import type { RoomEntry } from "../../feed/plaza-rooms.ts";
import { isVisibleText } from "../outside-text.ts";
import { requestPlazaAccount } from "../plaza-account.ts";
import type { CommentRow } from "./comment-rows.ts";

export interface CommentTranslationOptions {
  enabled?: boolean;
  getRoom(): RoomEntry | undefined;
  getRows(): CommentRow[];
  getLocale?(): string;
  onChange(): void;
  request?: typeof requestPlazaAccount;
}

export interface TranslationEntry {
  loading?: true;
  error?: unknown;
  translated?: string;
  sourceHash?: string;
  visible?: boolean;
}

const MAX_TRANSLATION = 3000;

function readTranslation(answer: unknown, row: CommentRow, locale: string): TranslationEntry {
  const fields = isRecord(answer) ? answer : {};
  const { source_hash: sourceHash, translated_text: translated } = fields;
  const isAsked =
    fields.comment_id === row.id &&
    fields.target_locale === locale &&
    fields.original_text === row.text;
  const isHash = typeof sourceHash === "string" && /^[0-9a-f]{64}$/.test(sourceHash);
  if (!isAsked || !isHash || !isVisibleText(translated, MAX_TRANSLATION))
    throw new Error("invalid-comment-translation");
  return { translated, sourceHash, visible: true };
}

export function createCommentTranslations({
  enabled = false,
  getRoom,
  getRows,
  getLocale = readDisplayLocale,
  onChange,
  request = requestPlazaAccount,
}: CommentTranslationOptions) {
  const entries = new Map<string, TranslationEntry>();
  let requests = new AbortController();

  const keyOf = ({ id, text }: CommentRow) =>
    JSON.stringify([getRoom()?.publicationId, id, text, getLocale()]);
  const view = (row: CommentRow): TranslationEntry => entries.get(keyOf(row)) ?? {};

  async function toggle(row: CommentRow): Promise<void> {
    const publicationId = getRoom()?.publicationId;
    const entry = view(row);
    if (!enabled || !publicationId || row.source !== "user" || entry.loading) return;
    const next = entry.translated
      ? { ...entry, visible: !entry.visible }
      : { loading: true as const };
    entries.set(keyOf(row), next);
    onChange();
    if (next.loading) await translate(row, publicationId);
  }

  async function translate(row: CommentRow, publicationId: string): Promise<void> {
    const { signal } = requests;
    const key = keyOf(row);
    const body = { commentId: row.id, targetLocale: getLocale() };
    const entry = await request("translate-comment", publicationId, { body, signal })
      .then((answer) => readTranslation(answer, row, body.targetLocale))
      .catch((error) => ({ error }));
    if (signal.aborted) return;
    if (getRows().some((listed) => keyOf(listed) === key)) entries.set(key, entry);
    else entries.delete(key);
    onChange();
  }

  function reset(): void {
    requests.abort();
    requests = new AbortController();
    entries.clear();
  }

  return { enabled, view, toggle, reset };
}

export type CommentTranslations = ReturnType<typeof createCommentTranslations>;

function buttonLabel({ loading, error, visible }: TranslationEntry): string {
  if (loading) return "正在翻译…";
  if (error) return "翻译失败，点击重试";
  return visible ? "显示原文" : "翻译";
}

/** Adds the translate button and the translated text; nothing while switched off. */
export function renderCommentTranslation(
  container: HTMLElement,
  text: HTMLElement,
  row: CommentRow,
  translations: CommentTranslations,
): void {
  if (!translations.enabled) return;
  const entry = translations.view(row);
  const button = document.createElement("button");
  button.type = "button";
  button.className = "rn-control rn-control--secondary";
  button.disabled = entry.loading === true;
  setUiText(button, buttonLabel(entry));
  button.addEventListener("click", () => translations.toggle(row));
  container.append(button);
  if (!entry.visible || !entry.translated) return;
  literalText(text, entry.translated);
  const label = document.createElement("small");
  setUiText(label, "机器翻译");
  container.append(label);
}
