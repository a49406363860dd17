import type { DisplayLocale } from "../../localization/locales.ts";

/**
 * Keys of the few texts that a page holds itself, to speak before, or in place of, the message
 * catalogues. The build takes them from there.
 */
export const BOOT_MESSAGES = [
  "opening.boot.loading",
  "opening.boot.failed",
  "opening.companion.reload",
  "opening.companion.retry",
  "plaza_roam.loading_space_781b2744",
  "plaza_roam.could_not_load_please_try_again_dc91444c",
  "opening_current.loading",
  // The captions at the foot of the home screen.
  "diy_conversation.discover",
  "opening_current.dock_create",
  "plaza_roam.feedback_02ca0d11",
  "opening_current.dock_profile",
] as const;

export type BootMessage = (typeof BOOT_MESSAGES)[number];
export type BootCopyTable = Partial<Record<DisplayLocale, Partial<Record<BootMessage, string>>>>;
