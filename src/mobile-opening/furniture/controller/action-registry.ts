/** Which actions the room offers, and which of them have a dot. */
import { type AnchorGroup, type BasicAction, CATEGORY } from "../../body/furniture-categories.ts";
import { furnitureActionRecipe } from "../../presence/commands/presence-furniture-state.ts";
import type { ResidentContext } from "../../presence/presence-operations.ts";
import { setData } from "../dots/dot-entry.ts";
import { plantWateringActions } from "../service/plant-watering-intent.ts";
import { furnitureActorCandidates, selectHomeFurnitureActions } from "../world/action-policy.ts";
import type { FurnitureAction } from "../world/furniture-action.ts";
import { furnitureTarget } from "../world/furniture-target.ts";
import { allowed, type Controller } from "./controller-state.ts";
import type { RoomProp } from "./room-prop.ts";

const GROUPS: readonly [AnchorGroup, BasicAction, category: string][] = [
  ["seats", "relax", CATEGORY.chair],
  ["beds", "sleep", CATEGORY.bed],
  ["plants", "plant", CATEGORY.plant],
];

function residentTargets(resident: ResidentContext | undefined): FurnitureAction[] {
  return GROUPS.flatMap(([group, command, category]) =>
    furnitureActorCandidates(resident, group, command).map((item) => {
      const recipe = furnitureActionRecipe(
        item.category === CATEGORY.sofa ? item.category : category,
      );
      const target = furnitureTarget(item, recipe?.kind ?? "plant", "浇水");
      return { ...target, command, anchorKey: item.key, ...recipe };
    }),
  );
}

/** The world loads before the resident comes, before its bed is tried and before the viewer is known. */
function dependencies(controller: Controller, resident: ResidentContext | undefined): unknown[] {
  const { identityEpoch, ownerId } = controller.state.frameContext ?? controller.hooks.getContext();
  const key = resident?.furnitureRegistryKey?.() ?? resident?.furnitureAvailabilityKey();
  const { presence } = controller.hooks.viewport.dataset;
  return [
    resident?.actor,
    resident?.room,
    key,
    presence,
    allowed(controller),
    identityEpoch,
    ownerId,
  ];
}

/** While a view is open, dots stand only on what its command could hand over to. */
export function syncHotspots({ state, view, dots }: Controller) {
  const { room, selection } = state;
  if (!room) return;
  const { registry, dotted } = room;
  const open = view.canSwitchCommand() ? `switch:${selection?.action.id}` : "hidden";
  const mode = view.cameraOwned ? open : "home";
  if (dotted?.registry === registry && dotted.mode === mode) return;
  room.dotted = { registry, mode };
  const targets = mode === "home" ? registry : registry.filter(view.canSwitchCommand);
  dots.setTargets(targets);
  dots.setAvailable(Object.fromEntries(targets.map(({ kind }) => [kind, true])));
}

export function publish(controller: Controller) {
  const { hooks, state } = controller;
  const { room } = state;
  if (!room) return;
  const resident = hooks.getResident();
  const owners = new Map<FurnitureAction, RoomProp>(
    room.props.flatMap((prop) => prop.actions().map((action) => [action, prop] as const)),
  );
  const select = () =>
    selectHomeFurnitureActions(
      plantWateringActions([...owners.keys()], residentTargets(resident)),
      {
        resident,
        capabilityFor: (action) => owners.get(action)?.capability(action),
      },
    );
  room.owners = owners;
  room.registry = resident ? resident.withFurnitureAvailability(select) : select();
  room.publishedFor = dependencies(controller, resident);
  syncHotspots(controller);
  const kinds = new Set(room.registry.map(({ kind }) => kind));
  setData(hooks.viewport, "furnitureCount", String(room.registry.length));
  setData(hooks.viewport, "furnitureKinds", [...kinds].join(","));
  setData(
    hooks.viewport,
    "furnitureBindings",
    room.world.bakedInteractions ? "verified" : "legacy-revision",
  );
}

export function publishIfStale(controller: Controller) {
  const before = controller.state.room?.publishedFor;
  const now = dependencies(controller, controller.hooks.getResident());
  if (now.some((value, at) => value !== before?.[at])) publish(controller);
}
