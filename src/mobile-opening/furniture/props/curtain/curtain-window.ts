import { Box3, BufferAttribute, type Mesh } from "three";
import { roomMeshes } from "../../../geometry/room-meshes.ts";
import { plainBounds } from "../../world/furniture-target.ts";
import type { FurnitureWorld, PlainBounds } from "../../world/furniture-world.ts";
import {
  boundsWithin,
  isAttachedTo,
  isBakedMesh,
  isIdentityRoot,
} from "../../world/room-proofs.ts";

interface BakedPart {
  node: string;
  atlas: string;
  sourceInstance: number;
  vertices: number;
  indices: number;
  bounds: PlainBounds;
}

export const WINDOW: BakedPart = {
  node: "Instance_-1118_atlas_06",
  atlas: "atlas_06",
  sourceInstance: -1118,
  vertices: 665,
  indices: 1242,
  bounds: {
    min: [1.968748924, 0.000061067, -1.537656968],
    max: [2.031252019, 2.399939029, 1.662342993],
  },
};

export const HEADER: BakedPart = {
  node: "Instance_-1108_atlas_03",
  atlas: "atlas_03",
  sourceInstance: -1108,
  vertices: 24,
  indices: 36,
  bounds: {
    min: [1.999998322, 2.399994029, -1.53765579],
    max: [2.100001863, 2.800006257, 1.662344392],
  },
};

const TOLERANCE = 0.003;

export type CurtainWorld = Pick<FurnitureWorld, "root" | "model" | "metadata">;

const isStudio = ({ metadata, root, model }: CurtainWorld) =>
  metadata.roomKey === "studio" && isAttachedTo(model, root) && isIdentityRoot(root);

function findPart({ model }: CurtainWorld, part: BakedPart): Mesh | undefined {
  const [mesh, twin] = roomMeshes(model).filter(({ name }) => name === part.node);
  if (twin || !isBakedMesh(mesh, part)) return undefined;
  const { attributes, index } = mesh.geometry;
  const fits =
    [attributes.position, attributes.uv].every((buffer) => buffer?.count === part.vertices) &&
    index?.count === part.indices &&
    boundsWithin(plainBounds(new Box3().setFromObject(mesh)), part.bounds, TOLERANCE);
  return fits ? mesh : undefined;
}

/** All of a mesh that must stay the very same. */
function factsOf({ name, geometry, matrixWorld }: Mesh): unknown[] {
  const buffers = [geometry.attributes.position, geometry.attributes.uv, geometry.index];
  const versions = buffers.map(
    (one) => (one instanceof BufferAttribute ? one : one?.data)?.version,
  );
  return [name, geometry, ...buffers, ...versions, ...matrixWorld.elements];
}

/** The studio's tall window, if window and header are exactly those that were measured. */
export function verifyWindow(world: CurtainWorld) {
  const parts = [WINDOW, HEADER];
  if (!isStudio(world)) return undefined;
  const meshes = parts.map((part) => findPart(world, part));
  if (!meshes.every((mesh) => mesh !== undefined)) return undefined;
  const verified = meshes.flatMap(factsOf);
  return {
    node: meshes[0],
    isUnchanged: () =>
      isStudio(world) &&
      meshes.every((mesh, at) => isAttachedTo(mesh, world.model) && isBakedMesh(mesh, parts[at])) &&
      meshes.flatMap(factsOf).every((fact, at) => fact === verified[at]),
  };
}
