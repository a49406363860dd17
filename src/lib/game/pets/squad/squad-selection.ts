/** Makes the pets of a squad match a list. One that fails costs only itself. */
import { Vector3 } from "three";
import { createPets } from "../actor/pet-actor.ts";
import type { PetChoice } from "../catalog/pet-catalog.ts";
import { petLocalError } from "../pet-errors.ts";
import { blockingContact, type Slot, type SquadState } from "./squad-state.ts";

/** From the squad's anchor, for each of the pets that a room can have. */
const ANCHOR_OFFSETS = [new Vector3(), new Vector3(0.35, 0, -0.35), new Vector3(-0.35, 0, -0.35)];

export function dropSlot(squad: SquadState, id: string): void {
  squad.autonomy.remove(id);
  squad.slots.get(id)?.actor.dispose();
  squad.slots.delete(id);
  if (squad.target === id) squad.target = undefined;
}

function openSlot(squad: SquadState, choice: PetChoice, offset: Vector3): Slot {
  const contact = blockingContact(squad, choice.id);
  const anchor = () => squad.anchor().clone().add(offset);
  const actor = createPets(squad.scene, contact, anchor, squad.choices, squad.options);
  const slot = { choice, actor, contact };
  squad.slots.set(choice.id, slot);
  return slot;
}

function settleLoad(squad: SquadState, { choice, actor }: Slot): void {
  const { error, errorSource, selectedId, pendingId } = actor.getState();
  if (error) squad.failure = { error, errorSource };
  if (selectedId || pendingId) return;
  const path = actor.getResourceRecoveryPath();
  if (path) squad.failedResources.add(path);
  dropSlot(squad, choice.id);
}

function choicesOf({ choices }: SquadState, ids: readonly string[]): PetChoice[] {
  if (ids.length > ANCHOR_OFFSETS.length) throw petLocalError("最多选择3只宠物");
  return ids.map((id) => {
    const choice = choices.find((each) => each.id === id);
    if (!choice) throw petLocalError("宠物尚未准备好");
    return choice;
  });
}

/** One pet after another, so that each finds its place among those before it. */
export async function setSelection(squad: SquadState, given: readonly string[]): Promise<void> {
  if (squad.disposed) return;
  const ids = [...new Set(given)];
  const wanted = choicesOf(squad, ids);
  const token = ++squad.generation;
  squad.desiredIds = ids;
  squad.failedResources.clear();
  squad.failure = undefined;
  for (const id of squad.slots.keys()) if (!ids.includes(id)) dropSlot(squad, id);

  for (const [index, choice] of wanted.entries()) {
    const { id } = choice;
    const slot = squad.slots.get(id) ?? openSlot(squad, choice, ANCHOR_OFFSETS[index]);
    const isLoaded = () => slot.actor.getState().selectedId === id;
    if (!isLoaded()) {
      await slot.actor.select(id);
      if (squad.generation !== token) return;
      settleLoad(squad, slot);
    }
    if (isLoaded()) squad.autonomy.add(id, choice, slot.actor, slot.contact);
  }
  squad.target ??= ids.find((id) => squad.slots.has(id));
}

export async function retryOptionalResource(squad: SquadState, path: string): Promise<void> {
  if (squad.failedResources.has(path)) return setSelection(squad, squad.desiredIds);
  const { generation } = squad;
  for (const { actor } of squad.slots.values()) {
    if (squad.generation !== generation) return;
    await actor.retryOptionalResource(path);
  }
}
