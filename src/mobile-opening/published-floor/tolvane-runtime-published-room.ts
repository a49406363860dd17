/** The door of this folder: how the presence host gets the floor of a published room. */
import type { Box3 } from "three";
import { abortError } from "../../lib/abort.ts";
import {
  type FurnitureActionPlan,
  furnitureActionIds,
  getFurnitureActionPlanNomination,
} from "../legacy-human/furniture-action-plan-artifact.ts";
import { readFurnitureActionPlan } from "../legacy-human/furniture-action-plan-loader.ts";
import { installPublishedPointFallback } from "../legacy-human/placement/legacy-published-point-fallback.ts";
import { readLoadedRoomIdentity } from "../room-files/loaded-room-identity.ts";
import { isFinitePoint } from "../room-model/floor-graph-port.ts";
import type { FurnitureItem } from "../room-model/resident-room.ts";
import { geometryRootOf, type RoomContext } from "../room-model/room-context.ts";
import { collectFurniture } from "../room-model/room-furniture.ts";
import { takeSemantics } from "../room-model/room-semantics.ts";
import { createEstimatedRoom } from "./estimated-floor.ts";
import {
  type FallbackStartup,
  type PublishedStartup,
  type PublishedStartupOptions,
  roomOperation,
  semanticsOrNone,
} from "./published-startup.ts";
import { prepareMeasuredStartup } from "./tolvane-human-published-room.ts";

export { selectPublishedHumanSpawn } from "./tolvane-human-published-room.ts";

const hasArea = ({ min, max }: Box3) =>
  isFinitePoint(min) && isFinitePoint(max) && max.x > min.x && max.z > min.z && max.y >= min.y;

function plannedActions(
  plan: FurnitureActionPlan | null,
  furniture: readonly FurnitureItem[],
  context: RoomContext,
) {
  const identity = readLoadedRoomIdentity(context);
  return furniture
    .flatMap(({ key, category, bounds }) =>
      furnitureActionIds(category).map((id) =>
        getFurnitureActionPlanNomination(plan, { identity, key, id, category, bounds }),
      ),
    )
    .filter((nomination) => nomination !== null)
    .filter(({ plannedStatus }) => plannedStatus === "ready" || plannedStatus === "point-fallback")
    .filter(({ floorY }) => Number.isFinite(floorY));
}

async function prepareEstimatedStartup(
  context: RoomContext,
  options: PublishedStartupOptions,
  measured: FallbackStartup,
): Promise<PublishedStartup> {
  const { signal, reader, spawn } = options;
  const root = geometryRootOf(context);
  const bounds = context.bounds?.clone();
  const isCurrent = () =>
    !signal?.aborted && options.current?.() !== false && geometryRootOf(context) === root;
  const check = () => {
    if (!isCurrent()) throw abortError("Runtime floor owner changed");
  };
  check();
  if (!root || !bounds || !hasArea(bounds)) return measured;
  const semantics = await semanticsOrNone(takeSemantics(context, options), check);
  const furniture = collectFurniture(root, semantics, context);
  const actionPlan =
    measured.actionPlan ??
    (context.furnitureActionPlan as FurnitureActionPlan | null | undefined) ??
    (await readFurnitureActionPlan(context, { signal, reader, current: isCurrent }).finally(check));
  check();
  const planned = plannedActions(actionPlan, furniture, context);
  const characterHeight = options.getCharacter?.()?.height;
  const room = createEstimatedRoom(
    {
      root,
      bounds,
      semantics,
      furniture,
      planned,
      spawn,
      characterHeight,
      reason: measured.reason,
    },
    { isCurrent, check },
  );
  if (!room) return measured;
  const take = async (next: RoomContext) => {
    check();
    if (next !== context) throw abortError("Runtime semantics owner changed");
    return semantics;
  };
  installPublishedPointFallback(room, context, {
    ...options,
    actionPlan,
    semanticsPreparation: { take },
  });
  return { status: "ready", room, point: room.home.clone(), check };
}

/** A walking room on the measured floor, else on an estimated one, else the reason why there is none. */
export async function prepareTolvaneHumanPublishedStartup(
  context: RoomContext,
  options: PublishedStartupOptions = {},
): Promise<PublishedStartup> {
  const measured = await prepareMeasuredStartup(context, options);
  return measured.status === "ready"
    ? measured
    : prepareEstimatedStartup(context, options, measured);
}

export const prepareTolvaneHumanPublishedRoom = roomOperation(prepareTolvaneHumanPublishedStartup);
