/** Liking an unpublished room: the page names its inspiration box and waits for the shell's word. */
import {
  type FavoriteRequest,
  type FavoriteState,
  type FavoriteTarget,
  sendPageEvent,
} from "../../../lib/page-events.ts";
import { type Heart, needsRefresh, show } from "./heart.ts";

const REQUEST_LIFE_MS = 60_000;
const ANSWER_WAIT_MS = 65_000;
const ANSWER_PHASES = ["anonymous", "idle", "loading", "ready", "writing", "unknown", "error"];

export function announceTarget({ visit, events }: Heart): void {
  sendPageEvent("marquil:opening-favorite-observe", visit.target ?? null, { target: events });
}

export function pressUnpublished(heart: Heart, target: FavoriteTarget): void {
  const favorite: FavoriteRequest = {
    ...target,
    mode: needsRefresh(heart) ? "refresh" : "set",
    desired: heart.value !== true,
    expiresAt: Date.now() + REQUEST_LIFE_MS,
  };
  show(heart, "waiting");
  heart.visit.answerTimer = heart.clock.setTimeout(() => {
    show(heart, "unknown", null);
    heart.toast("喜欢结果待确认，点击爱心刷新。");
  }, ANSWER_WAIT_MS);
  const action = { action: "favorite", theme: heart.getTheme(), favorite };
  sendPageEvent("marquil:opening-action", action, { target: heart.events });
}

export function takeAnswer(heart: Heart, answer: FavoriteState | undefined): void {
  const { target, answerTimer } = heart.visit;
  if (!target || !answer) return;
  const { phase, value, notice } = answer;
  const isOurs = (["token", "shareId", "inspirationId"] as const).every(
    (key) => answer[key] === target[key],
  );
  if (!isOurs || !ANSWER_PHASES.includes(phase)) return;
  if (value !== null && typeof value !== "boolean") return;
  heart.clock.clearTimeout(answerTimer);
  show(heart, phase, value);
  if (notice) heart.toast(notice);
}
