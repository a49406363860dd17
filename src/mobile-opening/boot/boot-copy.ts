import { resolvedShellLocale } from "../../localization/shell-display-locale.ts";
import type { BootCopyTable, BootMessage } from "./boot-copy-table.ts";

/** The boot texts in the one locale that was chosen while the page parsed. */
export interface BootCopy {
  text(key: BootMessage): string | undefined;
  /** The same for a zh-CN source text, for as long as there are no other messages. */
  say(source: string): string | undefined;
  /** Writes the texts of the web app page's boot panel. */
  paint(): void;
  /** Writes the texts of the opening page's skeleton. */
  paintOpening(): void;
}

declare global {
  var __TOLVANE_BOOT_COPY__: BootCopy | undefined;
}

export function createBootCopy(window: Window, document: Document, table: BootCopyTable): BootCopy {
  const locale = resolvedShellLocale(window);
  const text = (key: BootMessage) => table[locale]?.[key] ?? table["en-US"]?.[key];
  const write = (element: Element | null | undefined, key: BootMessage) => {
    if (element) element.textContent = text(key) ?? "";
  };
  const sources = Object.entries(table["zh-CN"] ?? {}) as [BootMessage, string][];
  const say = (source: string | null) => {
    const message = sources.find(([, each]) => each === source);
    return message && text(message[0]);
  };
  const byId = (id: string) => document.getElementById(id);
  const setLanguage = () => {
    document.documentElement.lang = locale;
  };

  return {
    text,
    say,
    paint() {
      setLanguage();
      write(byId("marquil-boot-message"), "opening.boot.loading");
      write(byId("marquil-boot-retry"), "opening.companion.reload");
    },
    paintOpening() {
      setLanguage();
      for (const element of document.querySelectorAll("[data-ui-text]"))
        element.textContent = say(element.getAttribute("data-ui-text")) ?? element.textContent;
      write(byId("loading"), "opening.boot.loading");
      write(byId("roomTitle"), "plaza_roam.loading_space_781b2744");
      const retry = byId("retryRoom");
      write(retry?.querySelector("[data-ui-text]") ?? retry, "opening.companion.retry");
    },
  };
}
