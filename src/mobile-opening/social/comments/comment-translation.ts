// Not built yet: machine translation of single comments, which the home screen keeps switched off.
import type { RoomEntry } from "../../feed/plaza-rooms.ts";
import type { CommentRow } from "./plaza-comments.ts";

export interface CommentTranslationOptions {
  enabled?: boolean;
  getRoom(): RoomEntry | undefined;
  getRows(): CommentRow[];
  onChange(): void;
}

export function createCommentTranslations({ enabled = false }: CommentTranslationOptions) {
  return { enabled, reset() {} };
}

export type CommentTranslations = ReturnType<typeof createCommentTranslations>;

/** Adds the translate button and the translated text; nothing while switched off. */
export function renderCommentTranslation(
  _container: HTMLElement,
  _text: HTMLElement,
  _row: CommentRow,
  _translations: CommentTranslations,
): void {}
