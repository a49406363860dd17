import { MessageCircle } from "lucide";
import { build, icon } from "../../../../localization/markup.ts";
import { setUiText } from "../../../../localization/ui-text.ts";
import { presenceActionIcon } from "../../../presence/menu/action-icons.ts";
import type { PresenceMenuAction } from "../../../presence/menu/menu-records.ts";
import type { AmbientOverlay } from "../ambient-overlay.ts";
import type { CompanionHandle } from "./focus-records.ts";

function button(drawing: string, label: string, onClick: () => void) {
  const element = build(`<button type="button">${drawing}<span></span></button>`);
  setUiText(element.lastElementChild!, label);
  element.addEventListener("click", onClick);
  return element;
}

/** The companion's name and what it can be asked to do, for company without a dialogue. */
export function fillCompanionRow(
  { companionRow, companionName }: AmbientOverlay,
  { name = "", actions }: CompanionHandle,
  options: { play(action: PresenceMenuAction): void; onNote?(): void },
): void {
  const buttons = actions.flatMap((action) =>
    action.label
      ? button(presenceActionIcon(action.id), action.label, () => options.play(action))
      : [],
  );
  companionRow.replaceChildren(
    button(icon(MessageCircle), "评论", () => options.onNote?.()),
    ...buttons,
  );
  setUiText(companionName, name);
  companionRow.hidden = companionName.hidden = false;
}

export function clearCompanionRow({ companionRow, companionName }: AmbientOverlay): void {
  companionRow.replaceChildren();
  companionRow.hidden = companionName.hidden = true;
}
