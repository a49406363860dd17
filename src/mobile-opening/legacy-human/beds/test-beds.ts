import { Box3, Group, type Mesh } from "three";
import { CATEGORY } from "../../body/furniture-categories.ts";
import { createGeometryQueries } from "../../geometry/presence-geometry-runtime.ts";
import { collectFurniture } from "../../room-model/room-furniture.ts";
import { block } from "../../room-model/testing/box-room.ts";

/** 1.4 by 2 metres, along z, with its top at half a metre. */
export const mattress = () => block(1, [-0.7, 0, -1], [0.7, 0.5, 1]);
export const headboard = () => block(1, [-0.7, 0, -1], [0.7, 1, -0.95]);

export function bedOf(nodes: Mesh[], yaw = 0) {
  const turned = new Group().add(...nodes).rotateY(yaw);
  const [item] = collectFurniture(new Group().add(turned), []);
  const bed = { ...item, category: CATEGORY.bed, bounds: new Box3().setFromObject(turned, true) };
  const geometry = createGeometryQueries([
    { id: bed.key, kind: "furniture", nodes, standable: false },
  ]);
  return { bed, geometry };
}
