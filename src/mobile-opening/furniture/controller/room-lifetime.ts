/** Furnishing the shown room, and leaving it again as it was baked. */
import { abortableDelay, isAbortError } from "../../../lib/abort.ts";
import { sendPageEvent } from "../../../lib/page-events.ts";
import { createSeatPreparationYield, yieldSeatPreparation } from "../../../lib/yielding.ts";
import { CATEGORY } from "../../body/furniture-categories.ts";
import { preparePotSoil } from "../../body/plant-care/pot-soil.ts";
import { ShareReadError } from "../../reads/share-locator.ts";
import { setData } from "../dots/dot-entry.ts";
import type { FurnitureContext } from "../furniture-context.ts";
import { boxOf } from "../world/furniture-target.ts";
import type { FurnitureWorld } from "../world/furniture-world.ts";
import { type FurnitureWorldOptions, loadFurnitureWorld } from "../world/room-targets.ts";
import { publish } from "./action-registry.ts";
import { allowed, type Controller, type FurnishedRoom } from "./controller-state.ts";
import { fetchProps } from "./prop-sources.ts";
import type { CreateProp, PropHost } from "./room-prop.ts";

const ROOM_ATTRIBUTES = [
  "furnitureLampSources",
  "furnitureControlledLamp",
  "furnitureKinds",
  "furnitureCount",
];

/** Before a room whose documents didn't come is read again. Each further wait is twice as long. */
const FIRST_WAIT_MS = 2000;

/** The old props go before new ones are proven: rays must not meet old books, nor a lamp be split twice. */
function unfurnish(controller: Controller) {
  const { state, dots, hooks } = controller;
  controller.resetInput();
  controller.guard.clear();
  state.reloadWanted = false;
  // First, or an open album would be laid out anew only to go.
  state.life?.abort();
  controller.view.clear();
  for (const prop of state.room?.props.reverse() ?? []) prop.dispose();
  state.room = state.selection = state.life = undefined;
  dots.setTargets([]);
  dots.setAvailable({});
  for (const name of ROOM_ATTRIBUTES) setData(hooks.viewport, name, undefined);
}

export function clear(controller: Controller) {
  const { state } = controller;
  const { room, selection } = state;
  const photos = selection?.adapter?.leftPhotos?.();
  if (room && selection && (selection.awaitsSignIn || photos))
    state.interrupted = { action: selection.action, shareId: room.world.metadata.shareId, photos };
  state.generation += 1;
  unfurnish(controller);
  controller.notify();
}

function propHost(controller: Controller, { world, signal }: FurnishedRoom): PropHost {
  const { hooks, state, view, panel, guard } = controller;
  return {
    ...{ world, hooks, signal, controls: panel.controls },
    allowed: () => !signal.aborted && allowed(controller),
    viewOpen: () => view.cameraOwned,
    viewReady: () => view.snapshot().viewReady,
    selected: () => state.selection?.action,
    publish() {
      if (signal.aborted) return;
      publish(controller);
      hooks.draw();
    },
    requestClose: guard.request,
    requestLogin() {
      if (state.selection) state.selection.awaitsSignIn = true;
      sendPageEvent("marquil:opening-action", { action: "mine" });
    },
  };
}

function addProps(room: FurnishedRoom, host: PropHost, makers: readonly CreateProp[]) {
  for (const create of makers) {
    try {
      const prop = create(host);
      if (prop) room.props.push(prop);
    } catch (error) {
      reportError(error);
    }
  }
}

/** Nobody is told that the furniture is missing, so it comes by itself once the line is back. */
async function readWorld(
  context: FurnitureContext,
  options: FurnitureWorldOptions,
): Promise<FurnitureWorld> {
  for (let waitMs = FIRST_WAIT_MS; ; waitMs *= 2) {
    try {
      return await loadFurnitureWorld(context, options);
    } catch (error) {
      if (!(error instanceof ShareReadError)) throw error;
      console.warn("The room's furniture is late", error);
      await abortableDelay(waitMs, options.signal);
    }
  }
}

/** Whether a plant gets a dot depends on its soil. What fails here is measured when that is asked. */
async function preparePlants({ furniture }: FurnitureWorld, signal: AbortSignal) {
  // All dots wait for this: with a plain timer, a page of slow frames would do one slice a frame.
  const yieldControl = createSeatPreparationYield();
  for (const { nodes } of furniture.filter(({ category }) => category === CATEGORY.plant)) {
    await yieldControl(signal);
    await preparePotSoil(nodes, signal, yieldControl).catch(() => {});
  }
}

async function furnish(
  controller: Controller,
  context: FurnitureContext,
  signal: AbortSignal,
  modelBytes?: ArrayBuffer,
) {
  const { hooks, state, dots } = controller;
  const { geometryRoot, movedInstances, metadata, roomId, loadGeneration } = context;
  await yieldSeatPreparation(signal);
  const world = await readWorld(context, {
    signal,
    modelBytes,
    geometryRoot,
    movedInstances,
  });
  const [makers] = await Promise.all([fetchProps(world), preparePlants(world, signal)]);
  if (signal.aborted) return;
  const cameraRoom = {
    root: world.model,
    bounds: boxOf(world.metadata.bounds),
    cutaway: metadata?.cutaway,
  };
  const room = {
    world,
    cameraRoom,
    signal,
    props: [],
    registry: [],
    owners: new Map(),
    publishedFor: [],
  };
  state.room = room;
  addProps(room, propHost(controller, room), makers);
  setData(hooks.viewport, "furnitureLampSources", world.lampSourceStatus);
  publish(controller);
  dots.beginEntrance(`${roomId}:${loadGeneration}`);
  hooks.draw();
}

/** Never rejects: a room whose furniture can't be read is looked at without any. */
export async function load(
  controller: Controller,
  context: FurnitureContext,
  modelBytes?: ArrayBuffer,
) {
  const { state, view } = controller;
  if (state.disposed) return;
  // News of the room, such as its owner, must not throw the visitor out of a half-written note.
  if (view.active && state.room?.world.root === context.root) {
    state.reloadWanted = true;
    return;
  }
  unfurnish(controller);
  state.life = new AbortController();
  try {
    await furnish(controller, context, state.life.signal, modelBytes);
  } catch (error) {
    if (!isAbortError(error)) console.warn("The room's furniture is unavailable", error);
  }
}
