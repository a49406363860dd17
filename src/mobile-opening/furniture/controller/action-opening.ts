/** From a dot to an open view, and what its panel says. */
import { beginExperience, objectCode, objectGroup } from "../../social/experience-observation.ts";
import { createActorCommandAdapter } from "../actor/actor-command-adapter.ts";
import type { ObjectSessionAdapter } from "../object-view/object-session-adapter.ts";
import { furniturePanelContent } from "../panel/furniture-panel-content.ts";
import type { FurniturePanelState } from "../panel/furniture-panel-view.ts";
import { syncHotspots } from "./action-registry.ts";
import { allowed, type Controller } from "./controller-state.ts";

/** The adapter of the selected action: its prop's, or a command for the resident. */
export function resolveAdapter(controller: Controller): ObjectSessionAdapter | undefined {
  const { hooks, state, view, display, panel, guard } = controller;
  const { room, selection, generation } = state;
  if (!room || !selection) return undefined;
  const { action } = selection;
  const { world, cameraRoom, signal } = room;
  selection.adapter = action.command
    ? createActorCommandAdapter({
        ...{ hooks, action, world, cameraRoom, view, generation, signal },
        allowed: () => allowed(controller),
        isSelected: () => state.room === room && state.selection === selection,
        showLabel: (source) => display.sourceText(panel.elements.label, source),
        requestClose: guard.request,
      })
    : room.owners.get(action)?.adapter(action);
  return selection.adapter;
}

function openOriginal(controller: Controller, kind: string, id: string): boolean {
  const { state, view } = controller;
  const action = state.room?.registry.find((entry) => entry.kind === kind && entry.id === id);
  const isHandOver = view.cameraOwned;
  if (!action || !allowed(controller) || (isHandOver && !view.canSwitchCommand(action)))
    return false;
  const { selection, selectionEpoch } = state;
  state.selectionEpoch += 1;
  state.selection = { action };
  controller.resetInput();
  controller.guard.clear();
  const isOpen = isHandOver ? view.switchCommand(kind, id) : view.open(kind, id);
  if (!isOpen)
    Object.assign(state, isHandOver ? { selection, selectionEpoch } : { selection: undefined });
  syncHotspots(controller);
  // The focus is in the panel already: a screen reader must not find the last view's title there.
  controller.panel.paint(panelState(controller));
  controller.notify();
  controller.hooks.draw();
  return isOpen;
}

export function open(controller: Controller, kind: string, id: string): boolean {
  const fields = {
    surface: "opening",
    object_kind: objectGroup(kind),
    action_code: objectCode(kind),
  };
  const experience = beginExperience("space_object_interaction", fields);
  try {
    const isOpen = openOriginal(controller, kind, id);
    experience.stage(isOpen ? "accepted" : "refused");
    return isOpen;
  } catch (error) {
    experience.stage("failed");
    throw error;
  }
}

/** For whoever has signed in from an object or lost the GPU at it, once its room is furnished for them. */
export function reopenInterrupted(controller: Controller) {
  const { state } = controller;
  const { interrupted, room } = state;
  if (!interrupted || !room || !allowed(controller)) return;
  state.interrupted = undefined;
  const { action, shareId, photos } = interrupted;
  if (shareId === room.world.metadata.shareId && open(controller, action.kind, action.id))
    state.selection?.adapter?.adoptPhotos?.(photos);
}

export function panelState(controller: Controller): FurniturePanelState | null {
  const { action, adapter } = controller.state.selection ?? {};
  if (!action || !adapter) return null;
  const { translate } = controller.hooks;
  const { phase, viewReady } = controller.view.snapshot();
  const confirmation = controller.guard.snapshot();
  const facts = {
    action,
    phase,
    viewReady,
    confirmation,
    translate,
    blocked: !allowed(controller),
  };
  const content = furniturePanelContent({ ...adapter.panelState?.(), ...facts });
  if (!content) return null;
  const title = action.passiveDisplay ? translate(action.label) : content.title;
  return { ...content, title, phase, confirmation };
}
