import { type Object3D, Vector3 } from "three";
import { measurePlantCareSurface, type Plant } from "../../../../body/plant-care/care-surface.ts";
import { SOIL_UNEVENNESS } from "../../../../body/plant-care/pot-soil.ts";
import { createPlantSway } from "../../../../body/plant-care/watering/presence-watering-sway.ts";

export type PlantSway = ReturnType<typeof createPlantSway>;

/** All that is above the pot sways; without a pot, the upper half. */
export function swayAbovePot(root: Object3D, plant: Plant): PlantSway {
  const { nodes, bounds } = plant;
  const centre = bounds.getCenter(new Vector3());
  const soilY = measurePlantCareSurface(plant)?.point.y ?? centre.y;
  const inRoom = (y: number) => root.worldToLocal(centre.clone().setY(y)).y;
  const [baseY, topY] = [inRoom(soilY + SOIL_UNEVENNESS), inRoom(bounds.max.y)];
  return createPlantSway({ world: { root }, nodes, baseY, topY });
}

/** The sway follows the water with a lag. */
export const respond = (response: number, wanted: number, dt: number) =>
  response + (wanted - response) * (1 - Math.exp(-12 * dt));

interface Shown {
  show(): void;
  hide(): void;
}

const drawn = new WeakMap<Object3D, Set<Shown>>();

function hookInto(scene: Object3D): Set<Shown> {
  const all = new Set<Shown>();
  const { onBeforeRender, onAfterRender } = scene;
  scene.onBeforeRender = (...draw) => {
    onBeforeRender.apply(scene, draw);
    for (const each of all) each.show();
  };
  scene.onAfterRender = (...draw) => {
    for (const each of all) each.hide();
    onAfterRender.apply(scene, draw);
  };
  drawn.set(scene, all);
  return all;
}

/**
 * A geometry query that meets a swaying copy voids every plan and proof of the room, and taps and
 * planners ask between frames. So the copy is there only while the scene is drawn. Returns the end.
 */
export function whileDrawn(scene: Object3D, shown: Shown): () => void {
  const all = drawn.get(scene) ?? hookInto(scene);
  all.add(shown);
  return () => void all.delete(shown);
}
