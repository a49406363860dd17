import {
  Box3,
  type BufferAttribute,
  type BufferGeometry,
  type InterleavedBufferAttribute,
  type Matrix4,
  type Mesh,
  type Object3D,
  Vector3,
} from "three";
import { attributeVersion } from "../../lib/attribute-version.ts";
import { finish } from "../../lib/steps.ts";
import { displayError } from "../../localization/display-errors.ts";
import { visitRegion } from "./indexing/box-tree.ts";
import { type BoxTree, buildBoxTree, LEAF_ITEMS } from "./indexing/box-tree-build.ts";
import { roomMeshes } from "./room-meshes.ts";
import { createTransformWatch, type Place } from "./transform-watch.ts";

/** One thing of the room. A mesh that two of them reach belongs to the earlier one. */
export interface GeometryObject {
  /** What hits and filters call it. */
  id?: string;
  kind: "architecture" | "furniture";
  nodes: readonly Object3D[];
  /** The nodes are all its meshes: what hangs below them, as a pillow on a bed, is a thing of its own. */
  alone?: boolean;
  /** Whether a body may stand on it. */
  standable: boolean;
}

export type Attribute = BufferAttribute | InterleavedBufferAttribute;

/** What a mesh's triangles are made of, to be compared part by part. */
interface MeshShape {
  geometry: BufferGeometry;
  position?: Attribute;
  faces: BufferAttribute | null;
  positionVersion?: number;
  faceVersion?: number;
  triangles: number;
}

export interface MeshEntry {
  readonly mesh: Mesh;
  readonly object: GeometryObject;
  readonly place: Place;
  shape: MeshShape;
  /** The world box of the mesh and all below it. */
  bounds: Box3;
  /** The last look at the mesh, and the last one that found it changed. */
  seenAt: number;
  changedAt: number;
}

export const MAX_SUPPORT_TRIANGLES = 6_000_000;

export function shapeOf({ geometry }: Pick<Mesh, "geometry">): MeshShape {
  const position = geometry.attributes.position as Attribute | undefined;
  const faces = geometry.index;
  return {
    geometry,
    position,
    faces,
    positionVersion: attributeVersion(position),
    faceVersion: attributeVersion(faces),
    triangles: position ? (faces ?? position).count / 3 : 0,
  };
}

export const hasShape = ({ geometry }: Pick<Mesh, "geometry">, shape: MeshShape) =>
  geometry === shape.geometry &&
  geometry.attributes.position === shape.position &&
  geometry.index === shape.faces &&
  attributeVersion(shape.position) === shape.positionVersion &&
  attributeVersion(shape.faces) === shape.faceVersion;

/** What a visitor reads of a room beyond the budget. */
export const TOO_MANY_TRIANGLES = "空间真实碰撞几何超出安全预算";
const tooManyTriangles = () => displayError(TOO_MANY_TRIANGLES);

/** Contains the stored triangles too where the renderer's box follows bones or instances. */
function worldBounds(mesh: Mesh, matrix: Matrix4): Box3 {
  const bounds = new Box3().setFromObject(mesh);
  const { boundingBox } = mesh.geometry;
  return boundingBox ? bounds.union(boundingBox.clone().applyMatrix4(matrix)) : bounds;
}

const touches = ({ bounds, shape }: MeshEntry, region: Box3) =>
  shape.triangles > 0 && bounds.intersectsBox(region);

/** The meshes under some objects, each once, in scene order. */
function collectMeshes(objects: readonly GeometryObject[]): Map<Mesh, GeometryObject> {
  const owners = new Map<Mesh, GeometryObject>();
  for (const object of objects) {
    const { nodes, alone } = object;
    const meshes = alone ? (nodes as readonly Mesh[]) : nodes.flatMap((root) => roomMeshes(root));
    for (const mesh of meshes) {
      if (!owners.has(mesh) && mesh.geometry.attributes.position) owners.set(mesh, object);
    }
  }
  return owners;
}

export type MeshRegistry = ReturnType<typeof createMeshRegistry>;

/**
 * The meshes of a room, their boxes and whatever changes about them. `onChange` hears of every mesh
 * whose triangles are no longer where they were. Meshes that join the scene later are never seen.
 */
export function createMeshRegistry(
  objects: readonly GeometryObject[],
  onChange: (entry: MeshEntry) => void,
) {
  const { watch, look } = createTransformWatch();
  let now = 1;
  let depth = 0;
  let allSeenAt = now;
  let revision = 0;
  let triangles = 0;
  let finder: { revision: number; tree: BoxTree } | undefined;

  const entries = [...collectMeshes(objects)].map(([mesh, object]): MeshEntry => {
    const shape = shapeOf(mesh);
    triangles += shape.triangles;
    if (triangles > MAX_SUPPORT_TRIANGLES) throw tooManyTriangles();
    const place = watch(mesh);
    look(place, now);
    const bounds = worldBounds(mesh, place.world);
    return { mesh, object, place, shape, bounds, seenAt: now, changedAt: now };
  });

  const byKey = new Map(entries.map((entry) => [entry.mesh.uuid, entry]));

  /** Takes a change of a mesh over. Fails, and goes on failing, beyond the budget. */
  function update(entry: MeshEntry): void {
    const { mesh, place, shape: before } = entry;
    const shape = shapeOf(mesh);
    const total = triangles - before.triangles + shape.triangles;
    if (total > MAX_SUPPORT_TRIANGLES) throw tooManyTriangles();
    if (!hasShape(mesh, before)) mesh.geometry.computeBoundingBox();
    triangles = total;
    entry.shape = shape;
    entry.bounds = worldBounds(mesh, place.world);
    entry.changedAt = now;
    revision += 1;
    onChange(entry);
  }

  /** Brings one mesh up to date, once in a batch. */
  function refresh(entry: MeshEntry): void {
    if (entry.seenAt === now) return;
    look(entry.place, now);
    const hasMoved = entry.place.movedAt > entry.changedAt;
    if (hasMoved || !hasShape(entry.mesh, entry.shape)) update(entry);
    entry.seenAt = now;
  }

  function refreshAll(): void {
    if (allSeenAt === now) return;
    for (const entry of entries) refresh(entry);
    allSeenAt = now;
  }

  /**
   * Runs some queries on one state of the room: every mesh is brought up to date at most once.
   * Batches nest; a query of its own is a batch.
   */
  function batch<Result>(query: () => Result): Result {
    if (depth === 0) now += 1;
    depth += 1;
    try {
      return query();
    } finally {
      depth -= 1;
    }
  }

  /** The meshes with triangles whose boxes touch a region, in their order. Far ones cost nothing. */
  function nearby(region: Box3): MeshEntry[] {
    refreshAll();
    if (entries.length <= LEAF_ITEMS) return entries.filter((entry) => touches(entry, region));
    if (finder?.revision !== revision) {
      finder = { revision, tree: treeOfBoxes(entries.map(({ bounds }) => bounds)) };
    }
    const { tree } = finder;
    const found: number[] = [];
    visitRegion(tree, region, (first, end) => {
      for (let place = first; place < end; place += 1) {
        const number = tree.order[place];
        if (touches(entries[number], region)) found.push(number);
      }
      return false;
    });
    return found.sort((a, b) => a - b).map((number) => entries[number]);
  }

  return {
    entries: entries as readonly MeshEntry[],
    find: (meshKey: string): MeshEntry | undefined => byKey.get(meshKey),
    refresh,
    batch,
    nearby,
    get triangles() {
      return triangles;
    },
    /** Grows with every change of a mesh. */
    getRevision: () =>
      batch(() => {
        refreshAll();
        return revision;
      }),
  };
}

function treeOfBoxes(boxes: readonly Box3[]): BoxTree {
  const corners = boxes.flatMap(({ min, max }) => [...min, ...max]);
  // An empty box has no centre; it is never found, wherever it is put.
  const middles = boxes.map((box) => box.getCenter(new Vector3()));
  const centres = (["x", "y", "z"] as const).flatMap((axis) => middles.map((at) => at[axis]));
  return finish(buildBoxTree(new Float64Array(corners), new Float32Array(centres)));
}

/** The lowest and the highest point of the room; the same record as long as nothing changes. */
export function createVerticalRange({ entries, getRevision }: MeshRegistry) {
  let revision = -1;
  let range: Readonly<{ min: number; max: number }> = { min: 0, max: 0 };
  return () => {
    if (getRevision() !== revision) {
      revision = getRevision();
      range = {
        min: Math.min(...entries.map(({ bounds }) => bounds.min.y)),
        max: Math.max(...entries.map(({ bounds }) => bounds.max.y)),
      };
    }
    return range;
  };
}
