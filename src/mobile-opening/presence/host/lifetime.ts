/** What a host hears from the page, and how it is retried, trimmed and ended. */
import { abortError, isAbortError } from "../../../lib/abort.ts";
import { onPageEvent, type PageEvents, sendPageEvent } from "../../../lib/page-events.ts";
import { preparedHumanForReveal } from "../admission/startup-run.ts";
import { syncSoon } from "../admission/sync.ts";
import { subscribeCompanionSelection } from "../companion-selection.ts";
import type { Caller } from "../presence-operations.ts";
import { messageOf, pageShown, sameStage } from "../shown-stage.ts";
import { type Host, isDisposed } from "./host.ts";
import { detach, detachCharacter, pause, releaseLightRig } from "./interrupts.ts";
import { openHumanActions, openPetActions } from "./menus.ts";
import { reportResourceMemory } from "./raw-prefetch.ts";

const ROOM_ATTRIBUTES = [
  "data-room-id",
  "data-room-cast",
  "data-load-state",
  "data-lighting-ready",
];
const RETRY_ALL = { retryFailed: true, resumeCancelled: true };

export const namesPet = (detail: { kind?: string } | undefined) =>
  detail?.kind === "pet" || detail?.kind === "pets";

export function listen(host: Host) {
  const { signal } = host.life;
  const { viewport, observedViewport = viewport } = host.options;
  const resync = () => syncSoon(host);
  const observer = new MutationObserver(resync);
  observer.observe(observedViewport, { attributeFilter: ROOM_ATTRIBUTES });
  signal.addEventListener("abort", () => observer.disconnect());
  const unsubscribe = subscribeCompanionSelection(() => onSelection(host));
  signal.addEventListener("abort", unsubscribe);
  onPageEvent("marquil:interact-companion", (_, event) => openMenu(host, event), { signal });
  onPageEvent("marquil:retry-room-pets", (detail) => onRetryPets(host, detail), { signal });
  onPageEvent("marquil:retry-room-presence", (detail) => retryResident(host, detail), { signal });
  onPageEvent("marquil:current-character", (answer) => onAccount(host, answer), { signal });
  sendPageEvent("marquil:current-character-request");
  const onVisibility = () => (pageShown() ? resync() : onHidden(host));
  const onPageHide = ({ persisted }: PageTransitionEvent) => (persisted ? detach : dispose)(host);
  document.addEventListener("visibilitychange", onVisibility, { signal });
  window.addEventListener("pagehide", onPageHide, { signal });
  window.addEventListener("pageshow", resync, { signal });
}

function onHidden(host: Host) {
  host.prefetch.cancel();
  host.nextCompanions.cancel();
  pause(host);
  if (host.startup.pending) detachCharacter(host);
}

function openMenu(host: Host, event: CustomEvent<PageEvents["marquil:interact-companion"]>) {
  if (host.options.acceptsCommands?.(event) === false) return;
  const { detail } = event;
  if (namesPet(detail)) openPetActions(host, host.pets.interaction(detail?.id));
  else openHumanActions(host);
}

function replaceResident(host: Host) {
  detachCharacter(host);
  host.options.draw();
  syncSoon(host);
}

// A change of resident is the home's to take over, which then reloads the room under its cover.

function onAccount(host: Host, answer: PageEvents["marquil:current-character"]) {
  const { choice, options } = host;
  if (!choice.hearAccount(answer)) return;
  const outdated = choice.isOutdated();
  if (outdated && options.getContext().requestPresencePreparation()) return;
  choice.adoptSelected();
  choice.reportSelection();
  host.status.set("presenceCatalog", answer?.status || "local");
  if (outdated) replaceResident(host);
}

function onSelection(host: Host) {
  const { choice, options } = host;
  if (!choice.isOutdated()) {
    choice.reportSelection();
    host.pets.sync().catch(() => {});
  } else if (!options.getContext().requestPresencePreparation()) {
    choice.adoptSelected();
    replaceResident(host);
    if (!choice.shown) host.resources.trim().catch(() => {});
  }
}

function retryResident(host: Host, detail: PageEvents["marquil:retry-room-presence"]) {
  const { hostRole = "owner", getContext } = host.options;
  if ((detail?.role ?? "owner") !== hostRole || getContext().requestPresencePreparation()) return;
  const state = host.status.get("presence");
  if (state !== "unavailable" && state !== "no-clear-floor") return;
  host.startup.retries = undefined;
  syncSoon(host);
}

function onRetryPets(host: Host, detail: PageEvents["marquil:retry-room-pets"]) {
  const { getContext, viewport } = host.options;
  const context = getContext();
  if (!pageShown() || !context.root || detail?.roomId !== viewport.dataset.roomId) return;
  host.pets.sync(RETRY_ALL).catch((error: unknown) => {
    if (!isAbortError(error) && !isDisposed(host) && sameStage(getContext(), context))
      host.status.set("petError", messageOf(error));
  });
}

export async function retryPets(host: Host, { signal = host.life.signal, current }: Caller = {}) {
  const { options, pets } = host;
  const context = options.getContext();
  const check = () => {
    signal.throwIfAborted();
    const live = options.getContext();
    const open = !context.blocked && !live.blocked && !live.presenceBlocked;
    const same = sameStage(live, context) && preparedHumanForReveal(host, live);
    if (current?.() === false || !open || !same) throw abortError("Pet retry owner changed");
  };
  check();
  await pets.sync(RETRY_ALL);
  check();
  await pets.drainLoading();
  check();
  return pets.revealStatus();
}

export function trim(host: Host) {
  if (host.resident) return;
  const report = () => reportResourceMemory(host);
  host.nextCompanions.cancel();
  host.status.set("presenceReleasedRawBytes", host.resources.diagnostics.rawBytes);
  host.resources.trim().then(report, report);
  report();
}

export function dispose(host: Host) {
  if (isDisposed(host)) return;
  host.nextCompanions.dispose();
  host.prefetch.cancel();
  host.life.abort(abortError());
  host.reactions.dispose();
  host.ground.dispose();
  host.pets.dispose();
  releaseLightRig(host);
  detachCharacter(host);
  host.engine.dispose();
  host.dance.dispose();
  host.menu.dispose();
  host.resources.dispose().catch(() => {});
  host.speech.dispose();
}
