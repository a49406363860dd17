import type { Camera } from "three";
import { setUiText } from "../../../localization/ui-text.ts";
import { roomElementIds } from "../../feed/room-elements.ts";
import type { ActivityDetails } from "../../room-model/action-request.ts";
import { createPresenceLanguage, presenceLanguagePeriod } from "../presence-language.ts";
import { createPresenceCueProjector } from "../taps/presence-cue.ts";
import { type Host, sceneMinutes } from "./host.ts";

/** A line stays this long, and isn't said anew meanwhile; seconds. */
const LINE_S = 4;

const SIGNS = new Map([
  [
    "tired",
    `<svg viewBox="0 0 24 24" aria-hidden="true" fill="none" stroke="currentColor" stroke-width="1.8" stroke-linecap="round"><path d="M3.5 8.5q3 3.5 6 0M14.5 8.5q3 3.5 6 0"/><ellipse cx="12" cy="16.5" rx="2.2" ry="3"/></svg>`,
  ],
  ["sleep", `<b class="presence-zzz">Zz</b>`],
]);

/** The bubble over the resident's head, and what it says. */
export function createSpeech(viewport: HTMLElement, getHost: () => Host) {
  const language = createPresenceLanguage();
  const element = document.createElement("div");
  element.className = "presence-cue";
  element.hidden = true;
  element.setAttribute("role", "status");
  viewport.append(element);
  const projector = createPresenceCueProjector(element, viewport);
  /** A verbatim line has no id, so that it never holds back the next one. */
  let last: { id: string | undefined; period: string | null; at: number } | undefined;

  function show(id: string, text: string) {
    const words = document.createElement("span");
    setUiText(words, text);
    element.innerHTML = SIGNS.get(id) ?? "";
    element.append(words);
  }

  function announce(id: string, label: string, details: Partial<ActivityDetails> = {}) {
    const { options, status, resident, time } = getHost();
    const { verbatim = false, ...activity } = details;
    resident?.feedback.activity(id, activity, time);
    status.set("presenceActivity", id);
    status.set("presenceRoutine", resident?.director?.activity ?? id);
    const minutes = sceneMinutes(options);
    const period = presenceLanguagePeriod(minutes);
    if (!verbatim && last?.id === id && last.period === period && time - last.at < LINE_S) return;
    const { room, roomId } = options.getContext();
    const elementIds = roomElementIds(room ?? roomId);
    const line = verbatim
      ? null
      : language.select({ activity: id, minutes, elementIds, sleeping: id === "sleep" });
    show(id, line?.text ?? label);
    last = { id: verbatim ? undefined : id, period, at: time };
    status.set("presencePhrase", line?.id ?? "feedback");
    status.set("presencePhraseKind", line?.kind ?? "feedback");
    status.set("presencePhraseTags", line?.matchedTags.join(",") ?? "");
  }

  return {
    announce,
    /** The host's own word, such as a refusal. */
    say: (text: string) => announce("idle", text, { verbatim: true }),
    /** Brings the bubble to the head, just before a draw. */
    positionCue(camera: Camera, visible: boolean) {
      const { resident, time } = getHost();
      const active = last !== undefined && time < last.at + LINE_S;
      projector.update({ camera, head: resident?.character.bones.Head, visible, active });
    },
    /** The visitor asks for something else than what was answered last. */
    retract() {
      if (last && !last.id) last = undefined;
    },
    hide: () => projector.hide(),
    forget() {
      last = undefined;
      projector.update({ camera: null, head: null });
      // The ambient mode repeats what the bubble holds.
      element.replaceChildren();
    },
    dispose: () => element.remove(),
  };
}

export type Speech = ReturnType<typeof createSpeech>;
