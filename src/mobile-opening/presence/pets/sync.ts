/** Keeps the pets in step with the room. Calls interleave at every wait; owners are told by values. */
import { optionalAssets } from "../../../optional-assets/optional-asset-delivery.ts";
import type { PresenceContext } from "../presence-context.ts";
import { roamUrl } from "../roam-assets.ts";
import { resolveScenePetIds } from "../scene-pet-selection.ts";
import { messageOf, pageShown } from "../shown-stage.ts";
import {
  type Controller,
  isDeferred,
  isInFlight,
  isOpen,
  ownsRoom,
  type PetLoad,
  type RawAssets,
  type RevealOwner,
  sameRoom,
  selectionKey,
  squadIn,
} from "./controller.ts";
import { liveReveal, revealOf } from "./deferred-reveal.ts";
import { cancelNext, detach, giveUpRoom, releaseRawAssets } from "./detach.ts";
import type { PetSyncOptions } from "./pet-records.ts";
import { loadPetRuntime } from "./pet-runtime-import.ts";
import { choicesOf, prepareAssets } from "./raw-assets.ts";
import { announce } from "./status.ts";

/** What one call found. */
interface Request {
  context: PresenceContext;
  key: string;
  raw?: RawAssets;
}

function leaveEmpty(pets: Controller, { room }: PresenceContext): void {
  const { next, byteCache } = pets;
  pets.placement.cancel();
  if (next?.promoted && next.roomId === room?.id && room.companions) cancelNext(pets);
  releaseRawAssets(pets);
  byteCache.clear();
  setTimeout(byteCache.clear);
  delete pets.dataset.petError;
  if (pets.attachment || pets.pending) giveUpRoom(pets);
}

const admitsPets = (pets: Controller, context: PresenceContext) =>
  isOpen(pets, context) &&
  context.root !== undefined &&
  (pets.dataset.loadState === "ready" || context.presencePreparing);

function readEarly(pets: Controller, context: PresenceContext, key: string): RawAssets | undefined {
  const { choices } = pets;
  const isKnown = !choices.length || resolveScenePetIds(context.room, choices).length > 0;
  const isHeld = squadIn(pets, context) && pets.desiredKey === key;
  const isEarly = !context.comesAlone || !isDeferred(pets);
  return admitsPets(pets, context) && isKnown && !isHeld && isEarly
    ? prepareAssets(pets, context, key)
    : undefined;
}

/** Ends whatever may not go on, and starts reading. Answers nothing unless pets may be admitted. */
function survey(pets: Controller): Request | undefined {
  pets.reveal?.refresh();
  if (pets.detached?.current() === false) pets.detached.retire({ detach: true });
  pets.placement.reconcile();
  const [context, key] = [{ ...pets.options.getContext() }, selectionKey(pets)];
  if (!key) return void leaveEmpty(pets, context);
  if ([pets.attachment?.room, pets.pending].some((room) => room && !sameRoom(room, context)))
    giveUpRoom(pets);
  if (!isOpen(pets, context)) {
    pets.placement.cancel();
    releaseRawAssets(pets);
  }
  const raw = readEarly(pets, context, key);
  if (!isOpen(pets, context) || isDeferred(pets)) pets.ground?.habitat.cancelPreparation();
  if ((!pageShown() || context.blocked) && isInFlight(pets)) return void giveUpRoom(pets);
  return admitsPets(pets, context) && !isDeferred(pets) ? { context, key, raw } : undefined;
}

/** Admits whatever the visitor has cancelled of this room's pets. */
export async function resumeDownloads(context: PresenceContext): Promise<void> {
  // A load that begins meanwhile forgets who lives here.
  const room = context.room && { ...context.room };
  if (!resolveScenePetIds(room).length) return;
  const { petCatalog, resumePetModelReads } = await loadPetRuntime();
  const choices = choicesOf(petCatalog, resolveScenePetIds(room, petCatalog));
  resumePetModelReads(choices, { reader: optionalAssets, assetBase: roamUrl("") });
}

/** Answers whether the request still holds. */
async function resumeReads(pets: Controller, { context, key }: Request): Promise<boolean> {
  await resumeDownloads(context);
  return ownsRoom(pets, context) && selectionKey(pets) === key;
}

/** Work counts as in flight from before its first wait, until what this answers is called. */
function enterFlight(pets: Controller, { raw }: Request): () => void {
  let land = () => {};
  const flight = new Promise<void>((resolve) => {
    land = resolve;
  });
  pets.loads.set(flight, pets.generation);
  return () => {
    if (raw && pets.raw === raw) releaseRawAssets(pets);
    pets.loads.delete(flight);
    land();
  };
}

async function select(pets: Controller, { room }: PresenceContext): Promise<void> {
  const selection = pets.attachment?.squad.setSelection(resolveScenePetIds(room, pets.choices));
  announce(pets);
  await selection;
}

/** The squad keeps the pets that it has, and loads those that it lacks. */
async function reselect(pets: Controller, request: Request): Promise<void> {
  const { generation } = pets;
  const owns = () => pets.generation === generation && ownsRoom(pets, request.context);
  pets.desiredKey = request.key;
  delete pets.dataset.petError;
  const land = enterFlight(pets, request);
  try {
    await select(pets, request.context);
  } catch (error) {
    if (owns()) pets.dataset.petError = messageOf(error);
  }
  land();
  if (owns()) announce(pets);
  else if (pets.generation === generation) giveUpRoom(pets);
}

function beginLoad(
  pets: Controller,
  { context, key, raw }: Request,
  reveal?: RevealOwner,
): PetLoad {
  const prepared = pets.detached?.current() ? pets.detached : undefined;
  detach(pets, { raw, placement: true, prepared, reveal });
  const token = pets.generation;
  if (prepared) prepared.generation = token;
  if (reveal) Object.assign(reveal, { initialGeneration: token, initialSettled: false });
  pets.loadAbort = new AbortController();
  pets.pending = context;
  pets.desiredKey = key;
  const current = () =>
    pets.generation === token &&
    prepared?.current() !== false &&
    (!reveal || reveal.initialSettled || reveal.current()) &&
    ownsRoom(pets, context);
  return { context, key, token, prepared, signal: pets.loadAbort.signal, current };
}

async function admit(pets: Controller, load: PetLoad, raw?: RawAssets): Promise<void> {
  try {
    const runtime = await (raw?.ready ?? loadPetRuntime());
    load.signal.throwIfAborted();
    const attachment = await runtime.createRoomSquad(pets, load);
    if (!attachment || !load.current()) return;
    pets.attachment = { ...attachment, room: load.context, runtime };
    delete pets.dataset.petError;
    await select(pets, load.context);
    if (load.current()) announce(pets);
    else if (pets.generation === load.token) giveUpRoom(pets);
  } catch (error) {
    if (load.signal.aborted || !load.current()) return;
    pets.dataset.petError = messageOf(error);
    if (!pets.attachment) pets.settledEmpty = load;
    pets.options.onChange();
  }
}

async function loadRoom(pets: Controller, request: Request): Promise<void> {
  const { context, key, raw } = request;
  const load = beginLoad(pets, request, revealOf(pets, context, key));
  const land = enterFlight(pets, request);
  await admit(pets, load, raw).finally(land);
  if (pets.generation !== load.token) return;
  pets.pending = undefined;
  const reveal = revealOf(pets, context, key);
  if (reveal?.initialGeneration === load.token) reveal.initialSettled = true;
  // Only now can the host tell a failure from a load that still runs.
  if (load.current()) announce(pets);
  if (pets.generation === load.token && pets.desiredKey !== selectionKey(pets)) await sync(pets);
}

export async function sync(
  pets: Controller,
  { retryFailed = !liveReveal(pets), resumeCancelled = false }: PetSyncOptions = {},
): Promise<void> {
  const request = survey(pets);
  if (!request || (resumeCancelled && !(await resumeReads(pets, request)))) return;
  const squad = squadIn(pets, request.context);
  if (squad) {
    const retries = retryFailed && (pets.dataset.petError !== undefined || squad.getState().error);
    if (retries || pets.desiredKey !== request.key) await reselect(pets, request);
  } else if (!sameRoom(pets.pending, request.context)) await loadRoom(pets, request);
}
