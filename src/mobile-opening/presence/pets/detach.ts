/** The ways in which the controller lets go. */
import type { Controller, DetachedPreparation, RawAssets, RevealOwner } from "./controller.ts";
import { report } from "./status.ts";

/** What a new load takes over. */
interface Kept {
  raw?: RawAssets;
  placement?: boolean;
  prepared?: DetachedPreparation;
  reveal?: RevealOwner;
}

export function releaseRawAssets(pets: Controller): void {
  const { raw } = pets;
  pets.raw = undefined;
  raw?.life.abort();
}

export function cancelNext(pets: Controller, owner?: object): void {
  const { next } = pets;
  if (owner && next?.owner !== owner) return;
  pets.next = undefined;
  next?.assets.dispose();
}

/** The last error, the catalogue, the cached bytes and the next room's survive. */
export function detach(pets: Controller, kept: Kept = {}): void {
  const { attachment, ground, dataset } = pets;
  if (pets.reveal !== kept.reveal) pets.reveal?.retire();
  if (pets.detached !== kept.prepared) pets.detached?.retire();
  if (!kept.placement) {
    pets.placement.cancel();
    pets.publishedSpawn.clear();
  }
  if (pets.raw !== kept.raw) releaseRawAssets(pets);
  pets.reactions.cancel();
  pets.generation += 1;
  pets.loadAbort?.abort();
  ground?.habitat.dispose();
  pets.loadAbort = pets.pending = pets.attachment = pets.ground = pets.settledEmpty = undefined;
  pets.desiredKey = "";
  pets.options.onSoundFrame?.({ pets: [] });
  attachment?.squad.dispose();
  delete dataset.petSurfacePrepareError;
  delete dataset.petActivitySurfaces;
  report(pets);
}

/** Detaches of the controller's own accord, which its host must hear of. */
export function giveUpRoom(pets: Controller): void {
  detach(pets);
  pets.options.onChange();
}
