import {
  BoxGeometry,
  BufferAttribute,
  Color,
  CylinderGeometry,
  Group,
  Mesh,
  MeshBasicMaterial,
  RingGeometry,
} from "three";
import { markRoomProp } from "../../geometry/room-meshes.ts";
import { contactShadow, disposeProp, shadedMesh, unlit } from "../props/prop-scene.ts";
import type { FurnitureAction } from "../world/furniture-action.ts";

/** Radians a second. */
const SPIN = 3.2;
const TOP = 0.048;

/** Silver, with two fans of rainbow across it. */
function disc(): Mesh {
  const geometry = new RingGeometry(0.012, 0.066, 64).rotateX(-Math.PI / 2);
  const { position } = geometry.attributes;
  const colors = new BufferAttribute(new Float32Array(position.count * 3), 3);
  const color = new Color();
  for (let vertex = 0; vertex < position.count; vertex++) {
    const angle = Math.atan2(position.getZ(vertex), position.getX(vertex));
    color.setHSL(angle / 1.6, 0.75 * Math.cos(angle) ** 4, 0.55 + 0.12 * Math.cos(4 * angle));
    colors.setXYZ(vertex, color.r, color.g, color.b);
  }
  return new Mesh(
    geometry.setAttribute("color", colors),
    new MeshBasicMaterial({ vertexColors: true }),
  );
}

/** A top-loading player that faces +x, standing in the action's bounds. */
export function createCdPlayer({ id, bounds, worldPosition: [x, , z] }: FurnitureAction) {
  const round = (radius: number, height: number) =>
    new CylinderGeometry(radius, radius, height, 40);
  const spinning = disc();
  spinning.position.set(-0.016, TOP + 0.003, 0);
  const light = new Mesh(new BoxGeometry(0.002, 0.012, 0.07), unlit("#3a322b"));
  light.position.set(0.1005, 0.029, 0);
  const keys = [-0.03, 0, 0.03].map((at) =>
    shadedMesh(round(0.008, 0.006), at ? "#4f7f68" : "#c4553b", [0.079, TOP + 0.002, at]),
  );
  const group = new Group().add(
    shadedMesh(new BoxGeometry(0.184, 0.01, 0.204), "#4a3424", [0, 0.005, 0]),
    shadedMesh(new BoxGeometry(0.2, TOP - 0.01, 0.22), "#efe4cd", [0, (TOP + 0.01) / 2, 0]),
    shadedMesh(round(0.074, 0.003), "#38332f", [-0.016, TOP, 0]),
    shadedMesh(round(0.009, 0.008), "#c9a05a", [-0.016, TOP + 0.003, 0]),
    contactShadow(0.2, 0.21),
    ...keys,
    spinning,
    light,
  );
  markRoomProp(group).name = id;
  group.position.set(x, bounds!.min[1], z);
  return {
    group,
    /** Seconds. */
    update(dt: number, playing: boolean) {
      if (playing) spinning.rotation.y -= SPIN * dt;
      light.material.color.set(playing ? "#ffb257" : "#3a322b");
    },
    release: () => disposeProp(group),
  };
}
