import { ChevronLeft, Play, X } from "lucide";
import { holdInert } from "../../../lib/inert-holds.ts";
import { onPageEvent } from "../../../lib/page-events.ts";
import { nameWithCaption } from "../../../lib/spoken-name.ts";
import { bindText, displayLocale } from "../../../localization/display-bindings.ts";
import { build, icon } from "../../../localization/markup.ts";
import { setUiAttribute, setUiText } from "../../../localization/ui-text.ts";
import { createAmbientTrigger } from "./ambient-trigger.ts";
import type { Caption } from "./shots/ambient-story.ts";

const MUTED = ".home-top, .bottom-nav, #timePanel, #roomNavigation";

const OVERLAY = `<section class="ambient-view" role="dialog" aria-modal="true" hidden>
  <button type="button" class="ambient-exit"></button>
  <div class="ambient-caption"><p class="ambient-place" dir="auto"></p><p class="ambient-activity"></p></div>
  <button type="button" class="ambient-sound-toggle">
    <svg class="icon" viewBox="0 0 24 24" aria-hidden="true">
      <path d="M3.5 9.5v5h3.3l4.7 4v-13l-4.7 4Z" />
      <path class="sound-waves" d="M15 9.2a4 4 0 0 1 0 5.6M17.8 6.4a8 8 0 0 1 0 11.2" />
    </svg>
  </button>
  <button type="button" class="ambient-resume" hidden><span></span></button>
  <button type="button" class="ambient-joystick">
    <i class="ambient-joystick-ring"></i><i class="ambient-joystick-thumb"></i><span></span>
  </button>
  <div class="ambient-companion-controls" hidden></div>
  <p class="ambient-companion-name" dir="auto" hidden></p>
  <p class="ambient-companion-status" role="status"></p>
  <div class="ambient-story"></div>
</section>`;

/** Today in the rooms' time zone. */
function dateText(): string {
  const format = (options: Intl.DateTimeFormatOptions) =>
    new Intl.DateTimeFormat(displayLocale(), { ...options, timeZone: "Asia/Shanghai" }).format(
      Date.now(),
    );
  // In Japanese a month's number would run into the weekday.
  const month = displayLocale() === "ja-JP" ? "long" : "numeric";
  if (displayLocale() !== "zh-CN") return format({ month, day: "numeric", weekday: "long" });
  return `${format({ month: "long", day: "numeric" })} ${format({ weekday: "long" })}`;
}

/** Repeats what the resident's head cue says. A visitor's cue comes after it. */
function followActivity(line: Element, viewport: Element | null) {
  const words = () => viewport?.querySelector(".presence-cue span")?.textContent ?? "";
  const refresh = () => bindText(line, words);
  refresh();
  // The cue may be translated after this line.
  onPageEvent("marquil:display-locale-changed", refresh);
  if (viewport)
    new MutationObserver(refresh).observe(viewport, {
      attributeFilter: ["data-presence-activity"],
    });
}

/** The ambient mode's elements and what they show. The time board moves into them for good. */
export function createAmbientOverlay(
  host: HTMLElement,
  board: HTMLElement,
  { element: trigger, updateTime } = createAmbientTrigger(host),
) {
  const element = build(OVERLAY);
  const date = build('<span class="ambient-date"></span>');
  const viewport = host.querySelector<HTMLElement>("#viewport");
  const part = (name: string) => element.querySelector<HTMLElement>(`.ambient-${name}`)!;
  const [exit, sound, resume, joystick, story] = [
    "exit",
    "sound-toggle",
    "resume",
    "joystick",
    "story",
  ].map(part);
  let unmute = () => {};
  /** Only when it is seen: a phone takes 0.2 s for its first date, and had to at every start. */
  const showDate = () => bindText(date, dateText);

  function label(conversation: boolean) {
    setUiAttribute(element, "aria-label", conversation ? "人物互动" : "纯享模式");
    setUiAttribute(exit, "aria-label", conversation ? "关闭互动" : "退出纯享");
    exit.innerHTML = icon(conversation ? X : ChevronLeft);
  }

  function updateSound(enabled: boolean) {
    sound.ariaPressed = String(enabled);
    setUiAttribute(sound, "aria-label", enabled ? "关闭房间声音" : "开启房间声音");
    sound.querySelector<SVGElement>(".sound-waves")!.style.opacity = enabled ? "1" : "0";
  }

  label(false);
  updateSound(true);
  followActivity(part("activity"), viewport);
  setUiAttribute(resume, "aria-label", "继续自动运镜");
  setUiText(resume.lastElementChild!, "继续运镜");
  resume.insertAdjacentHTML("afterbegin", icon(Play));
  setUiAttribute(joystick, "aria-label", "移动视角摇杆");
  setUiAttribute(
    joystick,
    "aria-description",
    "拖动摇杆前后左右移动视角，松手停止；也可用方向键移动",
  );
  setUiText(joystick.lastElementChild!, "自由移动");
  nameWithCaption(joystick, joystick.lastElementChild!);
  board.querySelector(".scene-clock-group")?.prepend(date);
  board.prepend(part("caption"));
  element.append(board);
  host.append(element);

  return {
    host,
    viewport,
    element,
    trigger,
    exit,
    sound,
    resume,
    joystick,
    companionRow: part("companion-controls"),
    companionName: part("companion-name"),
    label,
    updateSound,
    updateTime(shown: { time: string }) {
      updateTime(shown);
      if (!element.hidden) showDate();
    },
    status: (source: string) => setUiText(part("companion-status"), source),
    /** Replaces the caption; `seconds` is how long it stays. */
    tell(caption: Caption | null, seconds = 0) {
      story.replaceChildren();
      if (!caption) return;
      const copy = build(
        `<div class="ambient-story-copy" data-source="${caption.source}"><span></span><p></p></div>`,
      );
      setUiText(copy.children[0], caption.label);
      setUiText(copy.children[1], caption.text);
      copy.style.setProperty("--story-duration", `${seconds}s`);
      story.append(copy);
    },
    /** What needs the shade to be read, and the shade, wait until `arrived`: before it the camera is outside. */
    show(kind: "interior" | "companion", place: () => string) {
      element.dataset.arriving = "true";
      host.classList.add("screensaver-active");
      host.dataset.screensaver = kind;
      element.hidden = false;
      showDate();
      trigger.ariaExpanded = "true";
      unmute();
      unmute = holdInert(host.querySelectorAll<HTMLElement>(MUTED));
      bindText(part("place"), place);
    },
    arrived() {
      delete element.dataset.arriving;
    },
    hide() {
      host.classList.remove("screensaver-active");
      for (const name of ["screensaver", "ambientShot", "ambientCamera"]) delete host.dataset[name];
      element.hidden = true;
      story.replaceChildren();
      trigger.ariaExpanded = "false";
      board.querySelector("details")?.removeAttribute("open");
      unmute();
    },
  };
}

export type AmbientOverlay = ReturnType<typeof createAmbientOverlay>;
