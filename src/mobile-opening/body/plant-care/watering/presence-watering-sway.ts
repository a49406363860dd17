/** Foliage that trembles under the water. A private copy of each mesh sways; the original never. */
import {
  BufferAttribute,
  type BufferGeometry,
  DynamicDrawUsage,
  type Matrix4,
  type Mesh,
  type Object3D,
  Vector3,
} from "three";
import { smooth } from "../../pose-curves.ts";

export interface PlantSwayOptions {
  world: { root: Object3D };
  nodes: readonly Mesh[];
  /** Where the sway begins and where it is full, as heights in the room root's frame. */
  baseY?: number;
  topY?: number;
}

interface Foliage {
  node: Mesh;
  original: BufferGeometry;
  copy?: BufferGeometry;
  /** The room's axes in the node's frame. */
  roomX: Vector3;
  roomZ: Vector3;
  vertices: { index: number; weight: number; sin: number; cos: number; rest: Vector3 }[];
}

const moved = new Vector3();

function foliageOf(node: Mesh, toRoom: Matrix4, baseY: number, topY: number): Foliage {
  const toNode = toRoom.clone().invert();
  const origin = new Vector3().applyMatrix4(toNode);
  const axis = (x: number, z: number) => new Vector3(x, 0, z).applyMatrix4(toNode).sub(origin);
  const { position } = node.geometry.attributes;
  const vertices: Foliage["vertices"] = [];
  for (let index = 0; index < position.count; index += 1) {
    const rest = new Vector3().fromBufferAttribute(position, index);
    const { x, y, z } = moved.copy(rest).applyMatrix4(toRoom);
    if (y <= baseY) continue;
    const [weight, phase] = [smooth((y - baseY) / (topY - baseY)), 7 * x + 5 * z];
    vertices.push({ index, weight, sin: Math.sin(phase), cos: Math.cos(phase), rest });
  }
  return { node, original: node.geometry, roomX: axis(1, 0), roomZ: axis(0, 1), vertices };
}

/** Its places are fractions: a whole number that a sway pushes past its range comes out at the other end. */
function swayingCopy(original: BufferGeometry): BufferGeometry {
  const copy = original.clone();
  if (!(copy.attributes.position.array instanceof Float32Array)) {
    const { position: stored } = original.attributes;
    const position = new BufferAttribute(new Float32Array(stored.count * 3), 3);
    for (let at = 0; at < stored.count; at += 1) {
      position.setXYZ(at, stored.getX(at), stored.getY(at), stored.getZ(at));
    }
    copy.setAttribute("position", position);
  }
  const { position } = copy.attributes;
  ("data" in position ? position.data : position).setUsage(DynamicDrawUsage);
  copy.computeBoundingSphere();
  if (copy.boundingSphere) copy.boundingSphere.radius += 0.01;
  return copy;
}

export function createPlantSway(options: PlantSwayOptions) {
  const { world, nodes, baseY = 0.35, topY = 0.637168288230896 } = options;
  world.root.updateWorldMatrix(true, true);
  const fromWorld = world.root.matrixWorld.clone().invert();
  const plant = nodes
    .map((node) => foliageOf(node, fromWorld.clone().multiply(node.matrixWorld), baseY, topY))
    .filter(({ vertices }) => vertices.length);
  /** This frame's oscillators; a vertex mixes them by its own phase. */
  const wave = { xs: 0, xc: 0, zs: 0, zc: 0 };
  let displacement = 0;
  let isDisposed = false;

  function clear() {
    for (const { node, original, copy } of plant) {
      if (node.geometry === copy) node.geometry = original;
    }
    displacement = 0;
  }

  /** Answers the largest squared move. */
  function sway(foliage: Foliage): number {
    const { node, original, roomX, roomZ } = foliage;
    if (node.geometry !== original && node.geometry !== foliage.copy) return 0;
    node.geometry = foliage.copy ??= swayingCopy(original);
    const { position } = node.geometry.attributes;
    let largest = 0;
    for (const { index, weight, sin, cos, rest } of foliage.vertices) {
      const x = weight * (wave.xs * cos + wave.xc * sin);
      const z = weight * (wave.zs * cos + wave.zc * sin);
      moved.copy(rest).addScaledVector(roomX, x).addScaledVector(roomZ, z);
      position.setXYZ(index, moved.x, moved.y, moved.z);
      largest = Math.max(largest, x * x + z * z);
    }
    position.needsUpdate = true;
    return largest;
  }

  return {
    update(time: number, amount: number): void {
      if (isDisposed || !(amount > 0)) {
        clear();
        return;
      }
      const strength = Math.min(1, amount);
      wave.xs = 0.006 * strength * (Math.sin(6.5 * time) + 0.22 * Math.sin(10.7 * time));
      wave.xc = 0.006 * strength * (Math.cos(6.5 * time) + 0.22 * Math.cos(10.7 * time));
      wave.zs = 0.003 * strength * Math.sin(5.1 * time + 0.7);
      wave.zc = 0.003 * strength * Math.cos(5.1 * time + 0.7);
      let largest = 0;
      for (const foliage of plant) largest = Math.max(largest, sway(foliage));
      displacement = Math.sqrt(largest);
    },
    clear,
    snapshot: () => ({
      vertices: plant.reduce((sum, { vertices }) => sum + vertices.length, 0),
      displacement,
      baseY,
    }),
    dispose(): void {
      if (isDisposed) return;
      clear();
      isDisposed = true;
      for (const { copy } of plant) copy?.dispose();
    },
  };
}
