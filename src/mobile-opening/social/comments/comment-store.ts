// Not built yet: notes that stay on this device. None is kept.

import type { SafeStorage } from "../../../lib/storage.ts";
import { bindStaticDisplayError } from "../../../localization/display-bindings.ts";
import type { CommentRow } from "./plaza-comments.ts";

export function createCommentStore(_storage: SafeStorage | undefined) {
  return {
    /** Oldest first. */
    list: (_roomId: string): CommentRow[] => [],
    /** Throws an error for display when the note is refused. */
    add: (_roomId: string, _text: string): CommentRow => {
      throw new Error("保存失败，请重试");
    },
  };
}

export type CommentStore = ReturnType<typeof createCommentStore>;

export function bindLocalCommentError(element: HTMLElement, error: unknown): void {
  bindStaticDisplayError(element, error, (error as Error).message || "保存失败，请重试");
}
