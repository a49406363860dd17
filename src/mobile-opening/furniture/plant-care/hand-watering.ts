import {
  Group,
  type Mesh,
  MeshBasicMaterial,
  type MeshStandardMaterial,
  type Object3D,
  type Vector3,
} from "three";
import { measurePlantCareSurface, type Plant } from "../../body/plant-care/care-surface.ts";
import { type Aim, gripFrame, jetOf } from "../../body/plant-care/watering/grip-frame.ts";
import {
  advanceStage,
  beginPour,
  CAN_APPEARS,
  hasRetracted,
  type PourTarget,
  pourAmount,
  pourWater,
} from "../../body/plant-care/watering/pour-progress.ts";
import { impactOf, openTraceScope } from "../../body/plant-care/watering/stream-trace.ts";
import { createWateringCan } from "../../body/plant-care/watering/watering-can.ts";
import { smooth } from "../../body/pose-curves.ts";
import { UP } from "../../body/standing.ts";
import { markRoomProp } from "../../geometry/room-meshes.ts";
import { shadeVertices } from "../props/prop-scene.ts";
import { boxOf } from "../world/furniture-target.ts";
import type { FurnitureWorld } from "../world/furniture-world.ts";

/** A plant whose soil the water reaches. */
export interface WateredPot extends PourTarget {
  plant: Plant;
  /** The can comes from the side of its station. */
  aim: Aim;
  /** Level, to the middle of the room. */
  inwards: Vector3;
}

export type WateringStatus = "preparing" | "pouring" | "completed" | "failed";

/** No body stands behind the can, so it only keeps clear of the pot. */
const HELD: Pick<Aim, "profile" | "height"> = {
  height: 0,
  profile: {
    ...{ pose: "standing-care", crouch: 0, setBack: 0, lean: 0 },
    ...{ tilt: 1, handAside: 0, pourHeight: 0.15 },
  },
};
/** Radians off the way to the room's middle; first those that show the can from its side. */
const TURNS = [0.7, -0.7, 1.4, -1.4, 0, 2.4, -2.4];

/** Takes some milliseconds. Nothing for a plant without a pot, or under a shelf. */
export function findWateredPot(
  { model, metadata }: FurnitureWorld,
  plant: Plant,
): WateredPot | undefined {
  const surface = measurePlantCareSurface(plant);
  if (!surface) return undefined;
  const { point: spot } = surface;
  const scope = openTraceScope(model, plant, spot, []);
  const inwards = boxOf(metadata.bounds).getCenter(spot.clone()).sub(spot).setY(0).normalize();
  const aim = TURNS.map((turn) => {
    const station = inwards.clone().applyAxisAngle(UP, turn).add(spot);
    return { ...HELD, station, pot: spot, spot };
  }).find((one) => impactOf(scope.trace(jetOf(gripFrame(one, 1))), surface));
  return aim && { plant, aim, inwards, surface, scope, revision: scope.revision() };
}

/** The can is made to take a resident's light. */
function bringLight(can: Object3D) {
  can.traverse((node) => {
    const mesh = node as Mesh;
    if (!mesh.isMesh) return;
    const { map, color } = mesh.material as MeshStandardMaterial;
    shadeVertices(mesh.geometry);
    mesh.material = new MeshBasicMaterial({ map, color, vertexColors: true });
  });
}

/** A can that waters a pot by itself, once each time that it is begun. */
export function createHandWatering({ root }: FurnitureWorld, draw: () => void) {
  const place = markRoomProp(new Group());
  const makeCan = () =>
    createWateringCan("hand-watering-can", { dressProp: bringLight, onChange: draw });
  let can = makeCan();
  let work: { pot: WateredPot; pour: ReturnType<typeof beginPour>; time: number } | undefined;
  /** Seconds since the can was level again. */
  let leaving = 0;
  root.add(place);

  function status(): WateringStatus {
    if (can.error || work?.pour.reason) return "failed";
    if (work && hasRetracted(work.pour)) return "completed";
    return work && work.pour.stage !== "prepare" ? "pouring" : "preparing";
  }

  return {
    status,
    begin(pot: WateredPot) {
      work = { pot, pour: beginPour(pot.plant.nodes), time: 0 };
      leaving = 0;
      // One that never came may come now.
      if (can.error) can = makeCan();
      can.prepare(place);
    },
    /** Seconds. True while something moves. */
    update(dt: number): boolean {
      if (!work || !can.stream) return false;
      const { pot, pour } = work;
      can.hide();
      work.time += dt;
      if (hasRetracted(pour)) leaving += dt;
      else advanceStage(pour, dt);
      const size = smooth(pour.elapsed / CAN_APPEARS) - smooth(leaving / CAN_APPEARS);
      if (size <= 0) return false;
      const amount = pourAmount(pour);
      const held = gripFrame(pot.aim, amount);
      can.show(held, size);
      const frame = { ...held, plan: pot, pour: amount, isContact: true, dt, time: work.time };
      pourWater(can.stream, pour, frame, true);
      return true;
    },
    end() {
      work = undefined;
      can.hide();
    },
    dispose() {
      can.dispose();
      place.removeFromParent();
    },
  };
}
