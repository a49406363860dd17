/** Moves the pets' models ahead of need: those of this room, and the first of the next. */
import { abortError } from "../../../lib/abort.ts";
import type { EndLoadingStage } from "../../../lib/game/loading-stage-diagnostics.ts";
import type { PetChoice } from "../../../lib/game/pets/catalog/pet-catalog.ts";
import type { RoomEntry } from "../../feed/plaza-rooms.ts";
import type { StageObserver } from "../diagnostics/presence-loading-diagnostics.ts";
import type { PresenceContext } from "../presence-context.ts";
import { roamUrl } from "../roam-assets.ts";
import { resolveScenePetIds } from "../scene-pet-selection.ts";
import { pageShown } from "../shown-stage.ts";
import type { PetModelOwner } from "./bytes/pet-model-preparation.ts";
import { isOverBudget, MAX_PET_MODEL_BYTES } from "./bytes/pet-model-response.ts";
import {
  type Controller,
  checkOwner,
  isDisposed,
  type NextRoom,
  ownsRoom,
  type RawAssets,
  sameRoom,
  selectionKey,
} from "./controller.ts";
import { cancelNext, releaseRawAssets } from "./detach.ts";
import type { NextPets } from "./pet-records.ts";
import { loadPetRuntime, type PetRuntime } from "./pet-runtime-import.ts";

export const choicesOf = (catalog: readonly PetChoice[], ids: readonly string[]) =>
  ids.flatMap((id) => catalog.find((choice) => choice.id === id) ?? []);

/** The cats share one. */
const modelUrls = (catalog: readonly PetChoice[], ids: readonly string[]) => [
  ...new Set(choicesOf(catalog, ids).map(({ url }) => roamUrl(url))),
];

function modelOwner(pets: Controller, raw: RawAssets, stages?: StageObserver): PetModelOwner {
  const { signal } = raw.life;
  const current = () =>
    pets.raw === raw && ownsRoom(pets, raw.room) && selectionKey(pets) === raw.key;
  let endDownload: EndLoadingStage | undefined;
  return {
    signal,
    current,
    onState(state) {
      if (state.phase === "request")
        endDownload = stages?.begin("raw-download", { source: "fetch" });
      else if (state.phase === "ready") endDownload?.("ready", { bytes: state.bytes });
      else endDownload?.(signal.aborted ? "cancelled" : "failed");
      if (!current()) return;
      const at = Math.round(performance.now());
      pets.dataset.petPrefetch = JSON.stringify({
        ...state,
        generation: raw.room.loadGeneration,
        at,
      });
    },
  };
}

/** What was read ahead for this room, if it holds the model that is needed first. */
function adoptNext(pets: Controller, room: RoomEntry | undefined, [first]: string[]) {
  const { next } = pets;
  if (!next?.promoted) return undefined;
  const serves = next.roomId === room?.id && next.assets.has(first);
  if (!serves) return void cancelNext(pets);
  pets.next = undefined;
  return next.assets;
}

async function startReading(
  pets: Controller,
  { room, root, loadGeneration }: PresenceContext,
  getRaw: () => RawAssets,
) {
  const stageOwner = {
    generation: pets.generation,
    loadGeneration,
    root,
    resourceOwner: ++pets.rawSerial,
  };
  const stages = pets.diagnostics?.observer("pet-raw", () => stageOwner);
  const endImport = stages?.begin("runtime-module");
  const runtime = await loadPetRuntime().catch((error: unknown) => {
    endImport?.(getRaw().life.signal.aborted ? "cancelled" : "failed");
    throw error;
  });
  endImport?.();
  const owner = modelOwner(pets, getRaw(), stages);
  checkOwner(owner, "Pet model owner changed");

  const loaded = pets.attachment?.squad.getState().selectedIds ?? [];
  const missing = resolveScenePetIds(room, runtime.petCatalog).filter((id) => !loaded.includes(id));
  const urls = modelUrls(runtime.petCatalog, missing);
  const adopted = adoptNext(pets, room, urls);
  if (adopted) stages?.({ stage: "resource-cache", edge: "reuse", source: "promoted-buffer" });
  adopted?.rebind(owner);
  const assets =
    adopted ?? runtime.createPetModelPreparation(urls, { ...owner, byteCache: pets.byteCache });
  getRaw().assets = assets;
  assets.prime(urls);
  return runtime;
}

export function prepareAssets(pets: Controller, context: PresenceContext, key: string): RawAssets {
  if (pets.raw?.key === key && sameRoom(pets.raw.room, context)) return pets.raw;
  releaseRawAssets(pets);
  const ready: Promise<PetRuntime> = startReading(pets, context, () => raw);
  const raw: RawAssets = { room: context, key, life: new AbortController(), ready };
  ready.catch(() => {}); // no load may come to wait for it
  pets.raw = raw;
  return raw;
}

type NextOptions = Parameters<NextPets["prefetchNext"]>[1];

/** Only the author's cast, and only its first model. */
export async function prefetchNext(pets: Controller, room: RoomEntry, options: NextOptions) {
  const { owner, signal, remainingBytes, onProgress } = options;
  const isWanted = () => !isDisposed(pets) && pageShown() && options.current();
  let bytes = 0;
  const result = (isComplete: boolean) => ({ status: isComplete ? "complete" : "partial", bytes });
  function isBusy(): boolean {
    signal.throwIfAborted();
    if (!isWanted()) throw abortError("Next pet owner retired");
    return Boolean(pets.raw || pets.next);
  }

  if (isBusy()) return result(false);
  // Before the import, which a room without pets must not cause.
  if (!resolveScenePetIds(room, null, []).length) return result(true);
  const { petCatalog, createPetModelPreparation } = await loadPetRuntime();
  if (isBusy()) return result(false);
  const urls = modelUrls(petCatalog, resolveScenePetIds(room, petCatalog, []));
  if (!urls.length || !(remainingBytes > 0)) return result(!urls.length);

  const assets = createPetModelPreparation(urls, {
    signal,
    current: () => pets.next === next && isWanted(),
    byteCache: pets.byteCache,
    maxBytes: Math.min(MAX_PET_MODEL_BYTES, remainingBytes),
    onProgress(progress) {
      bytes = progress.loaded;
      onProgress(progress);
    },
  });
  const next: NextRoom = { owner, roomId: room.id, promoted: false, assets };
  pets.next = next;
  try {
    await assets.read(urls[0], signal);
    return result(urls.length === 1);
  } catch (error) {
    if (pets.next === next) cancelNext(pets);
    if (signal.aborted || !isOverBudget(error)) throw error;
    return result(false);
  }
}

/** The room is being loaded; what was read for it waits for its pets. */
export function promoteNext(pets: Controller, room: RoomEntry, owner: object): void {
  if (pets.next?.owner === owner && pets.next.roomId === room.id) pets.next.promoted = true;
  else cancelNext(pets);
}
