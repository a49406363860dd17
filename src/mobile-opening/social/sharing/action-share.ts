// Not built yet: share links and the share sheet. No room has a link so far.

import { displayError } from "../../../localization/shell-display-locale.ts";
import type { RoomEntry } from "../../feed/plaza-rooms.ts";
import type { ShareEntry } from "../../reads/share-locator.ts";

/** The public link of a room; throws an error for display when it has none. */
export function openingShareUrl(
  _pageUrl: string,
  _room: RoomEntry,
  _entry?: ShareEntry | null,
): string {
  throw displayError("此空间暂时没有可用的分享链接");
}

/** What names the room in the roaming view; throws an error for display when nothing does. */
export function openingRoamIdentity(
  _pageUrl: string,
  _room: RoomEntry,
  _entry?: ShareEntry | null,
): { publicShareUrl?: string } {
  throw displayError("当前空间漫游身份无效");
}

export interface ShareOutcome {
  copied: boolean;
  shared: boolean;
  cancelled: boolean;
  supported: boolean;
  pending?: true;
}

export interface ShareOptions {
  url: string;
  title: string;
  notify(text: string): void;
  /** Offers the link for copying by hand. */
  manualCopy(url: string): void;
  /** The share still belongs to the room on screen. */
  isActive(): boolean;
}

export async function shareOpening(options: ShareOptions): Promise<ShareOutcome> {
  if (options.isActive()) options.manualCopy(options.url);
  return { copied: false, shared: false, cancelled: false, supported: false };
}
