import { Box3, type Object3D } from "three";
import type { GeometryObject, MeshEntry, MeshRegistry } from "./mesh-registry.ts";

const METADATA = [
  "sourceInstance",
  "source_instance",
  "interactionRoot",
  "category",
  "name",
  "opening_kind",
  "runtime_surface",
] as const;

export type MeshMetadata = Readonly<
  Partial<Record<(typeof METADATA)[number], string | number | boolean | null>>
>;

/** A mesh of the room as others see it; every read gives its present state. */
export interface MeshDescriptor {
  readonly meshKey: string;
  readonly id?: string;
  readonly kind: GeometryObject["kind"];
  readonly standable: boolean;
  readonly name: string;
  /** What the mesh, or else the nearest node above it, says of itself. */
  readonly userData: MeshMetadata;
  /** The world box of the mesh and all below it. */
  readonly queryBounds: Box3;
  /** The world box of the mesh's own triangles. */
  readonly bounds: Box3;
}

const MAX_ANCESTRY = 32;

const isPlain = (value: unknown) =>
  value === null ||
  typeof value === "string" ||
  typeof value === "boolean" ||
  Number.isFinite(value);

function metadataOf(mesh: Object3D): MeshMetadata {
  const found: Record<string, unknown> = {};
  let node: Object3D | null = mesh;
  for (let height = 0; node && height < MAX_ANCESTRY; height += 1) {
    for (const key of METADATA) {
      if (!(key in found) && isPlain(node.userData[key])) found[key] = node.userData[key];
    }
    node = node.parent;
  }
  return Object.freeze(found);
}

/** The world box of a mesh's own triangles. */
export function ownBounds({ mesh, place }: MeshEntry): Box3 {
  const { geometry } = mesh;
  if (!geometry.attributes.position) return new Box3();
  if (!geometry.boundingBox) geometry.computeBoundingBox();
  return geometry.boundingBox!.clone().applyMatrix4(place.world);
}

export function describeMeshes(registry: MeshRegistry): readonly MeshDescriptor[] {
  const current = (entry: MeshEntry) => {
    registry.batch(() => registry.refresh(entry));
    return entry;
  };
  const descriptors = registry.entries.map((entry): MeshDescriptor => {
    const { mesh, object } = entry;
    return Object.freeze({
      meshKey: mesh.uuid,
      get id() {
        return object.id;
      },
      get kind() {
        return object.kind;
      },
      get standable() {
        return object.standable;
      },
      name: mesh.name,
      get userData() {
        return metadataOf(mesh);
      },
      get queryBounds() {
        return current(entry).bounds.clone();
      },
      get bounds() {
        return ownBounds(current(entry));
      },
    });
  });
  return Object.freeze(descriptors);
}
