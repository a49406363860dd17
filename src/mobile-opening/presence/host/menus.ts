/** What the menus of the resident and of a pet offer. */
import { type CompanionChooserHost, sendPageEvent } from "../../../lib/page-events.ts";
import { displayError } from "../../../localization/display-errors.ts";
import type { PresenceMenuAction } from "../menu/menu-records.ts";
import type { PetInteraction } from "../pets/room-pets.ts";
import { capturePresenceReactionScope } from "../reaction-gate.ts";
import { beginCompanion } from "./companion-mode.ts";
import { changed, type Host, visible } from "./host.ts";
import { interruptForBedEntry, interruptForMenuClose } from "./interrupts.ts";
import type { Resident } from "./resident.ts";

/** True when the resident was in bed: it gets up, and does nothing else. */
export function leaveBed(host: Host): boolean {
  if (!host.engine.bed.busy) return false;
  host.engine.bed.cancel();
  host.speech.say("正在起身下床");
  changed(host);
  return true;
}

const manage = (tab: "human" | "pets") => (options: CompanionChooserHost) =>
  sendPageEvent("marquil:open-companions", { ...options, tab });

function checkPresent(host: Host, resident: Resident) {
  if (host.resident !== resident) throw displayError("人物已离开");
}

/** An action that needs the whole resident. */
function exclusive(host: Host, resident: Resident, action: PresenceMenuAction): PresenceMenuAction {
  const run = () => {
    checkPresent(host, resident);
    host.freeActivity.cancel();
    if (!host.engine.bed.busy) return action.run();
    host.engine.bed.cancel();
    throw displayError("正在起身下床，请稍后再试");
  };
  return { ...action, run };
}

function bedAction(host: Host, resident: Resident, entry: PresenceMenuAction): PresenceMenuAction {
  function run() {
    checkPresent(host, resident);
    interruptForBedEntry(host);
    if (entry.run() !== true || host.resident !== resident)
      throw new Error(host.engine.bed.notice || "暂时无法上床");
    host.menu.close();
    changed(host);
    return true;
  }
  return { ...entry, kind: "signature", inPlace: true, run };
}

function environmentAction(host: Host, action: PresenceMenuAction): PresenceMenuAction {
  function run() {
    host.catalogue.cancel();
    if (action.run() !== true) throw displayError("暂时无法接触这件物品");
    changed(host);
    return true;
  }
  return { ...action, kind: "signature", inPlace: true, run };
}

function residentActions(host: Host, resident: Resident): PresenceMenuAction[] {
  const { options, catalogue } = host;
  const { character } = resident;
  const touches = (options.getEnvironmentActions?.() ?? []).map((touch) =>
    environmentAction(host, touch),
  );
  return [
    ...(options.getInlineDances?.() ?? []).map((dance) => ({ ...dance, kind: "dance" as const })),
    { ...catalogue.freeActivity(character), run: () => host.freeActivity.start(character) },
    ...host.engine.bed.menu().map((entry) => bedAction(host, resident, entry)),
    ...[...catalogue.menu(character), ...touches].map((action) =>
      exclusive(host, resident, action),
    ),
  ];
}

/** The resident looks up when it is tapped, unless it has something else to do by then. */
function bindReaction(host: Host, resident: Resident, current: () => boolean, enabled: boolean) {
  const { character, director } = resident;
  const free = () =>
    current() &&
    character.root.parent === host.options.getContext().scene &&
    resident.director === director &&
    !host.engine.bed.busy &&
    !host.engine.reaching?.() &&
    !host.catalogue.forRoutine(character).busy();
  const respond = (live: () => boolean) => {
    const reacted = director?.react({ current: live }) === true;
    if (reacted) changed(host);
    return reacted;
  };
  return host.reactions.bind(character, "human", free, respond, { enabled });
}

export function openHumanActions(host: Host, { react = false } = {}): boolean {
  const { options, resident } = host;
  if (!resident || !visible(host)) return false;
  const { character, choice } = resident;
  const sameRoom = capturePresenceReactionScope(options.getContext);
  const present = () => host.resident === resident;
  const current = () =>
    present() && sameRoom() && resident.stage.root === options.getContext().root && visible(host);
  const together = (run?: () => unknown) => () => {
    if (!present()) return false;
    host.freeActivity.cancel();
    return !leaveBed(host) && run?.();
  };
  host.menu.open({
    person: true,
    name: choice.name,
    nameSource: choice.nameSource || !choice.name ? choice.name || "人物" : undefined,
    portrait: choice.thumbnail ?? "",
    height: 1.7,
    pageSize: 6,
    notice: host.engine.bed.notice,
    current,
    position: () => (present() ? character.root.position : null),
    cameraActor: character.root,
    cameraBones: character.bones,
    react,
    onReact: bindReaction(host, resident, current, react),
    beginCompanion: (purpose?: { performance?: boolean }) => beginCompanion(host, purpose),
    onBeforeAction: options.onBeforeCompanionAction,
    onManage: manage("human"),
    onDances: options.onDances && together(options.onDances),
    onChat: together(options.onCompanion),
    onNote: together(options.onNote),
    actions: residentActions(host, resident),
    onClose: () => interruptForMenuClose(host),
  });
  return true;
}

/** Floor taps go to this pet from now on. */
export function openPetActions(host: Host, pet: PetInteraction | null): boolean {
  if (!pet || !visible(host)) return false;
  const { options } = host;
  host.petMove.selected = { pet, root: options.getContext().root };
  const onNote = () => pet.position() !== null && options.onNote?.();
  host.menu.open({ ...pet, onNote, onManage: manage("pets") });
  return true;
}
