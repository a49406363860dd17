import { Box3, Vector3 } from "three";
import { CATEGORY } from "../../body/furniture-categories.ts";
import type { PropHost, RoomProp } from "../controller/room-prop.ts";
import type { ObjectSessionAdapter } from "../object-view/object-session-adapter.ts";
import { closeUpShots } from "../props/close-up.ts";
import { capabilityOf, type FurnitureAction } from "../world/furniture-action.ts";
import { furnitureTarget } from "../world/furniture-target.ts";
import { createHandWatering, findWateredPot, type WateredPot } from "./hand-watering.ts";

/** What `data-presence` says while a resident is there or still comes. */
const EXPECTED: readonly unknown[] = [
  undefined,
  ...["ready", "loading", "selected", "identity-loading"],
];

/** Metres that stay in view around pot and can, and how far their middle lies from the soil. */
const AROUND = 0.38;
const CAN_SHARE = 0.15;

/** The plants of a room without a resident are watered by the visitor. */
export function createPlantCare(host: PropHost): RoomProp | undefined {
  const { world, hooks } = host;
  const unmeasured = world.furniture.filter(({ category }) => category === CATEGORY.plant);
  if (!unmeasured.length) return undefined;
  const pots = new Map<FurnitureAction, WateredPot>();
  const watering = createHandWatering(world, hooks.draw);

  const isAlone = () =>
    !hooks.getResident()?.actor && !EXPECTED.includes(hooks.viewport.dataset.presence);

  /** One a frame, as each takes some milliseconds. */
  function measureNext() {
    const plant = unmeasured.shift()!;
    const pot = findWateredPot(world, plant);
    if (pot) pots.set(furnitureTarget(plant, "watering", "浇水"), pot);
    if (!unmeasured.length) host.publish();
  }

  function adapter(action: FurnitureAction): ObjectSessionAdapter {
    const pot = pots.get(action)!;
    const { spot: soil, station } = pot.aim;
    const closeUp = {
      center: soil.clone().lerp(station, CAN_SHARE).toArray(),
      side: pot.inwards.toArray(),
      radius: AROUND,
      elevation: 24,
    };
    const end = () => {
      watering.end();
      return true;
    };
    return {
      action,
      enter: () => true,
      ready: (value) => value && watering.begin(pot),
      shots: (aspect) => closeUpShots(closeUp, aspect),
      cameraSubjectBounds: () => new Box3().setFromCenterAndSize(soil, new Vector3(0.3, 0.1, 0.3)),
      panelState: () => ({
        draft: { active: true, status: watering.status() },
        operation: watering.status() === "pouring",
      }),
      finish: end,
      abort: end,
      release: end,
    };
  }

  return {
    actions: () => (isAlone() ? [...pots.keys()] : []),
    capability: (action) => capabilityOf(action, { operation: true }),
    adapter,
    frame(dt) {
      if (unmeasured.length && isAlone()) {
        measureNext();
        return true;
      }
      return host.allowed() && watering.update(dt);
    },
    dispose: watering.dispose,
  };
}
