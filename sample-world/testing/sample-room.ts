import { BufferAttribute, BufferGeometry, Group, Mesh } from "three";
import { identity } from "../export/glb.ts";
import { boundsOf, triangulate } from "../mesh/triangles.ts";
import { buildRoom, type RoomKey } from "../rooms/index.ts";
import { type Item, piecesOf } from "../rooms/room.ts";

export function meshOf({ patches }: Item): Mesh {
  const positions: number[] = [];
  const faces: number[] = [];
  for (const { points, indices } of patches.map(triangulate)) {
    const first = positions.length / 3;
    positions.push(...points);
    faces.push(...indices.map((index) => first + index));
  }
  const geometry = new BufferGeometry().setIndex(faces);
  geometry.setAttribute("position", new BufferAttribute(new Float32Array(positions), 3));
  return new Mesh(geometry);
}

/** A room of the sample world as its model shows it, with the document that names its furniture. */
export function openSampleRoom(key: RoomKey) {
  const room = buildRoom(key, 1);
  const root = new Group();
  const shown = room.items.filter(({ bakeOnly }) => !bakeOnly);
  for (const item of shown) {
    const mesh = meshOf(item);
    mesh.userData = identity(item);
    const node = new Group().add(mesh);
    node.userData = { ...identity(item), interactionRoot: item.instance >= 0 };
    root.add(node);
  }
  const objects = piecesOf(shown)
    .filter(([{ instance }]) => instance >= 0)
    .map((items) => {
      const [item] = items;
      const { min, max } = boundsOf(items.flatMap(({ patches }) => patches));
      return {
        ...identity(item),
        category: item.category,
        name: item.name,
        pivotMode: "world-bounds-bottom-center",
        bounds: { min, max },
        pivot: [(min[0] + max[0]) / 2, min[1], (min[2] + max[2]) / 2],
      };
    });
  return { root, floor: room.floor, document: { version: 1, coordinates: "gltf-y-up", objects } };
}
