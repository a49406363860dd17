/** A home as a stranger may publish it, made from a number: the same one each time. */
import { Box3, Group, type Matrix4, type Mesh, type Object3D } from "three";
import { between, createRandom, pick, type Random } from "../../../../../sample-world/random.ts";
import { build } from "./building.ts";
import { furnishHome, type PlacedPiece } from "./furnishing.ts";
import { type Area, drawPlan } from "./plan.ts";

export interface HomePiece extends PlacedPiece {
  key: string;
}

export interface OddHome {
  seed: number;
  /** What is odd about it, for a failure's message. */
  traits: readonly string[];
  root: Group;
  bounds: Box3;
  /** What its `objects.json` holds; null where it has none. */
  document: object | null;
  areas: readonly Area[];
  pieces: readonly HomePiece[];
}

/** As the loader leaves a part of the model: a node with its meshes below it. */
function nodeOf(meshes: readonly Mesh[], instance: number | undefined): Object3D {
  const marks = instance === undefined ? {} : { sourceInstance: instance };
  for (const mesh of meshes) mesh.userData = { ...marks };
  const node = new Group().add(...meshes);
  node.userData = {
    ...marks,
    ...(instance !== undefined && instance >= 0 && { interactionRoot: true }),
  };
  return node;
}

function settle(node: Object3D, place: Matrix4): Object3D {
  node.applyMatrix4(place);
  return node;
}

/** Owners write Chinese, English, nothing or nonsense. */
function nameOf(random: Random, { names }: HomePiece, pieces: readonly HomePiece[]) {
  const wrong = pick(random, pieces).names[0];
  return pick(random, [names[0], names[0], names[1], names[1], wrong, undefined]);
}

function describe(random: Random, pieces: readonly HomePiece[], nodes: readonly Object3D[]) {
  const objects = pieces.map((piece, at) => {
    const { min, max } = new Box3().setFromObject(nodes[at], true);
    return {
      sourceInstance: Number(piece.key),
      category: piece.category,
      name: nameOf(random, piece, pieces),
      pivotMode: "world-bounds-bottom-center",
      bounds: { min: min.toArray(), max: max.toArray() },
      pivot: [(min.x + max.x) / 2, min.y, (min.z + max.z) / 2],
    };
  });
  return { version: 1, coordinates: "gltf-y-up", objects };
}

export function makeHome(seed: number): OddHome {
  const random = createRandom(seed);
  const drawn = drawPlan(random);
  const base = random() < 0.2 ? between(random, -0.4, 0.4) : 0;
  const plan = { ...drawn, areas: drawn.areas.map((area) => ({ ...area, y: area.y + base })) };
  const building = build(random, plan);
  const pieces = furnishHome(random, plan, building).map((piece, at) => ({
    ...piece,
    key: String(at + 1),
  }));
  // Some exporters mark the furniture alone, some nothing.
  const isBuildingMarked = random() > 0.1;
  const isMarked = isBuildingMarked || random() < 0.5;
  const nodes = pieces.map(({ parts, place, key }) =>
    settle(nodeOf(parts, isMarked ? Number(key) : undefined), place),
  );
  const shell = building.meshes.map((mesh, at) =>
    nodeOf([mesh], isBuildingMarked ? -1 - at : undefined),
  );
  const root = new Group().add(...shell, ...nodes);
  root.updateMatrixWorld(true);
  const document = isMarked && random() > 0.08 ? describe(random, pieces, nodes) : null;
  const traits = [...building.traits];
  if (base) traits.push(`floor at ${base.toFixed(2)} m`);
  if (!isMarked) traits.push("nothing is marked");
  else if (!isBuildingMarked) traits.push("only furniture is marked");
  if (isMarked && !document) traits.push("no objects.json");
  const bounds = new Box3().setFromObject(root);
  return { seed, traits, root, bounds, document, areas: plan.areas, pieces };
}
