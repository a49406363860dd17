/*
 * Builds the JSON documents that accompany a room's model: index, manifest, texture bindings,
 * lighting and objects. The functions are independent of each other and write nothing, but they
 * have to agree with the model. Node names therefore come from `meshName`, which the GLB writer
 * uses too, and the digests passed in must belong to the very `scene.glb` that is published.
 */
import type { Chart } from "../bake/atlas-layout.ts";
import { boundsOf } from "../mesh/triangles.ts";
import { type Item, piecesOf, type Room, STATES } from "../rooms/room.ts";
import { EDGES } from "../rooms/shell.ts";
import { meshName } from "./glb.ts";

export interface Digests {
  /** SHA-256 of `scene.glb`. */
  model: string;
  /** Names the layout that the model was made from. */
  source: string;
}

const COORDINATES = "gltf-y-up";

export function atlasFile(state: string, atlasId: string): string {
  return `${state}_${atlasId}.webp`;
}

/**
 * Keeps the order of `room.atlases` and drops atlases without a chart. The GLB writer sorts by
 * atlas index, so its materials come in the same order.
 */
function usedAtlases(room: Room, charts: readonly Chart[]): string[] {
  const used = new Set(charts.map((chart) => room.atlases[chart.atlas]!.id));
  return room.atlases.map(({ id }) => id).filter((id) => used.has(id));
}

/**
 * The first chart of an item decides the atlas in its name, just as in `writeGlb`; a different
 * choice here would name a node that the model lacks. An item without charts has no mesh and gives
 * undefined.
 */
function itemMesh(room: Room, charts: readonly Chart[], index: number): string | undefined {
  const chart = charts.find((candidate) => candidate.item === index);
  return chart && meshName(room.items[index]!, room.atlases[chart.atlas]!.id);
}

/** The export index. `root` is an absolute address; the server fills in its own origin. */
export function resultsDocument(root: string) {
  return {
    schema_version: 1,
    type: "room-bake-export-index",
    routes: {
      shared: {
        model_url: `${root}scene.glb`,
        manifest_url: `${root}manifest.json`,
        bindings_url: `${root}bindings.json`,
      },
    },
    lighting: { status: "available", url: "lighting.json" },
  };
}

export function manifestDocument(room: Room, charts: readonly Chart[], digests: Digests) {
  const { minX, maxX, minZ, maxZ } = room.floor;
  const nodeEdges: Record<string, number> = {};
  room.items.forEach((item, index) => {
    const mesh = itemMesh(room, charts, index);
    // Edges are numbered from 0, so a plain truth test would lose the first wall.
    if (mesh && item.edge !== undefined) nodeEdges[mesh] = item.edge;
  });
  return {
    states: [...STATES],
    atlases: usedAtlases(room, charts),
    textureExport: { format: "webp" },
    interaction: {
      objects: "objects.json",
      modelSha256: digests.model,
      sourceDigest: digests.source,
    },
    compactGeometry: { sha256: digests.model },
    lighting: { status: "available", coordinates: COORDINATES, file: "lighting.json" },
    cutaway: { polygon: outline(minX, maxX, minZ, maxZ), nodeEdges },
  };
}

/** Plan points are x and −z; their order gives `EDGES` its numbers. */
function outline(minX: number, maxX: number, minZ: number, maxZ: number) {
  // Edge n runs from corner n to the next one: edge 0 lies at `maxZ`, 1 at `maxX`, 2 at `minZ` and
  // 3 at `minX`. `hiddenEdges` in the cover view counts the same way.
  const corners = [
    [minX, -maxZ],
    [maxX, -maxZ],
    [maxX, -minZ],
    [minX, -minZ],
  ];
  if (corners.length !== Object.keys(EDGES).length) throw new Error("Outline and edges differ");
  return corners;
}

export function bindingsDocument(room: Room, charts: readonly Chart[], digests: Digests) {
  return {
    objects_url: "objects.json",
    model_sha256: digests.model,
    source_digest: digests.source,
    atlases: usedAtlases(room, charts).map((id) => ({
      id,
      textures: STATES.map((state) => ({ state, url: atlasFile(state, id) })),
    })),
  };
}

/** Sun and lamps of each state, for whoever lights characters or switches a lamp. */
export function lightingDocument(room: Room) {
  // The place of a state in `STATES` also picks its sun, its `SUN_ENERGY` and each lamp's power,
  // so these lists must keep one order.
  return {
    schema_version: 1,
    meters_per_scene_unit: 1,
    coordinates: COORDINATES,
    states: STATES.map((state, index) => ({
      state,
      lights: [
        { id: "Sun", type: "sun", direction: room.lights[index]!.sun, energy: SUN_ENERGY[index] },
        ...room.lamps.map((lamp) => ({
          id: `AssetLamp_${lamp.instance}_bulb`,
          type: "point",
          position: lamp.position,
          radius: lamp.radius,
          energy: LAMP_ENERGY * Math.max(...lamp.power),
          enabled: lamp.power[index]! > 0,
        })),
      ],
    })),
  };
}

/** Relative weights only decide which light counts as the key light; at night it is a lamp. */
const SUN_ENERGY = [3, 2, 0];
/**
 * Multiplied by a lamp's greatest power over all states. With powers 0, 0.5 and 1 the energy is 10
 * throughout, and only `enabled` changes: false, true, true.
 */
const LAMP_ENERGY = 10;

export function objectsDocument(room: Room, charts: readonly Chart[], digests: Digests) {
  return {
    version: 1,
    coordinates: COORDINATES,
    modelSha256: digests.model,
    sourceDigest: digests.source,
    objects: piecesOf(room.items).flatMap((items) => {
      // `indexOf` compares by identity, so the pieces must hold the room's own item objects. Items
      // without a mesh drop out through the empty array.
      const parts = items.flatMap((item) => itemMesh(room, charts, room.items.indexOf(item)) ?? []);
      // Negative instances belong to the building and are not listed as objects.
      return parts.length > 0 && items[0].instance >= 0 ? [objectRow(items, parts)] : [];
    }),
  };
}

/**
 * Identity and turn come from the first item, the bounds from all items of the piece.
 */
function objectRow(items: Item[], parts: string[]) {
  const [item] = items;
  const bounds = boundsOf(items.flatMap(({ patches }) => patches));
  const { min, max } = bounds;
  // The middle of the box in plan, at its lowest height: x from 1 to 3, y from 0 to 0.8 and z from
  // 2 to 4 give [2, 0, 3].
  const pivot = [(min[0] + max[0]) / 2, min[1], (min[2] + max[2]) / 2];
  // Radians to degrees, so π/2 becomes 90; an item without a placement counts as not turned.
  const turn = ((item.placement?.turn ?? 0) * 180) / Math.PI;
  return {
    sourceInstance: item.instance,
    instanceId: item.instanceId,
    assetId: item.assetId,
    category: item.category,
    name: item.name,
    identityStatus: "legacy",
    pivotMode: "world-bounds-bottom-center",
    bounds,
    pivot,
    originalCoordinates: "source-layout",
    originalTransform: {
      position: pivot,
      rotation: [0, turn, 0],
      scale: [1, 1, 1],
      size: max.map((value, axis) => value - min[axis]!),
    },
    parts,
  };
}
