// Not built yet: the live comments of published rooms. The list stays empty and nothing can be sent.
import { setUiText } from "../../../localization/ui-text.ts";
import type { RoomEntry } from "../../feed/plaza-rooms.ts";

export interface CommentRow {
  id: string;
  userId?: string;
  nickname?: string;
  avatarUrl?: string;
  text: string;
  source: "user" | "generated_seed" | "local";
  canDelete?: boolean;
  createdAt?: string;
  /** The server's own label for the age of a sample or local comment. */
  age_label?: string;
}

export interface LiveComments {
  items: CommentRow[];
  total: number;
  phase: "idle" | "loading" | "ready" | "error";
  error: string;
  /** What the last submission came to. */
  notice: string;
  canSend: boolean;
  /** Further comments exist. */
  more: boolean;
  /** The comment that is being deleted. */
  deleting: string | undefined;
  /** A submission may or may not have arrived. */
  pendingOutcome: boolean;
  confirmedId: string | undefined;
}

export const noLiveComments: LiveComments = {
  items: [],
  total: 0,
  phase: "idle",
  error: "",
  notice: "",
  canSend: true,
  more: false,
  deleting: undefined,
  pendingOutcome: false,
  confirmedId: undefined,
};

export interface PlazaCommentsOptions {
  getRoom(): RoomEntry | undefined;
  onChange(state: LiveComments): void;
  onConfirmed(comment: { publicationId: string; content: string }): void;
}

export function createPlazaComments({ onChange }: PlazaCommentsOptions) {
  const state: LiveComments = { ...noLiveComments, canSend: false };
  const publish = () => onChange(state);
  return {
    /** The first page, or the next one with `more`. */
    load: async (_more = false) => publish(),
    send: async (_text: string) => false,
    remove: async (_commentId: string) => false,
    close() {},
    reset: publish,
    localeChanged: async () => publish(),
    accountChanged: publish,
    state,
  };
}

export type PlazaComments = ReturnType<typeof createPlazaComments>;

/** A shared room that was never published lists no comments and takes none. */
export function sharedCommentsUnavailable(room: RoomEntry | undefined): boolean {
  return room?.source.kind === "ruskel_tool" && !room.publicationId;
}

/** Shows an error, or else what the last submission came to. */
export function bindPlazaCommentFeedback(element: HTMLElement, state: LiveComments): void {
  setUiText(element, state.error || state.notice);
}
