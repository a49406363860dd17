import { Box3, type Mesh, type Object3D } from "three";
import { unsupportedIdentity } from "../body/catalogue/presence-contact-identity.ts";
import { CATEGORY } from "../body/furniture-categories.ts";
import {
  type FurnitureSemantic,
  semanticBoundsMatch,
  sourceInstanceKey,
} from "../geometry/presence-geometry-runtime.ts";
import { roomMeshes } from "../geometry/room-meshes.ts";
import type { ContactPins, FurnitureItem } from "./resident-room.ts";
import type { MovedInstance } from "./room-context.ts";
import { withoutHints } from "./room-semantics.ts";

type Row = FurnitureSemantic & Partial<ContactPins>;
type Group = Pick<FurnitureItem, "key" | "nodes" | "bounds">;

function instanceKey(node: Object3D | null, root: Object3D): string | null {
  if (!node || node === root) return null;
  const { sourceInstance, source_instance } = node.userData;
  return sourceInstanceKey(sourceInstance ?? source_instance) ?? instanceKey(node.parent, root);
}

/** The mesh without what hangs below it: a pillow on a bed is a piece of its own. */
const alone = (mesh: Mesh): Mesh => Object.create(mesh, { children: { value: [] } });

function boundsOf(nodes: readonly Mesh[], isExact = false): Box3 {
  const expand = (box: Box3, mesh: Mesh) =>
    box.expandByObject(mesh.children.length ? alone(mesh) : mesh, isExact);
  return nodes.reduce(expand, new Box3());
}

function groupMeshes(root: Object3D): Group[] {
  const groups = new Map<string, Mesh[]>();
  for (const mesh of roomMeshes(root)) {
    const key = instanceKey(mesh, root);
    if (key === null) continue;
    if (!groups.has(key)) groups.set(key, []);
    groups.get(key)?.push(mesh);
  }
  return Array.from(groups, ([key, nodes]) => ({ key, nodes, bounds: boundsOf(nodes) }));
}

/** Whether the entry names this very piece, and all of it. */
function proves(moved: MovedInstance, { nodes }: Group, row?: Row): boolean {
  if (typeof row?.instanceId !== "string" || row.instanceId !== moved.instanceId) return false;
  const listed = new Set(moved.nodes);
  return (
    moved.nodes?.length === nodes.length &&
    nodes.every((mesh) => listed.has(mesh) && mesh.userData.instanceId === moved.instanceId) &&
    (moved.category === row.category || (!row.category && moved.category === CATEGORY.chair))
  );
}

function movedItem(group: Group, claims: readonly MovedInstance[], row?: Row): FurnitureItem {
  const [moved] = claims;
  if (claims.length > 1 || !proves(moved, group, row)) {
    const identity = unsupportedIdentity("moved-instance-identity-mismatch");
    return { ...group, category: null, ...withoutHints(identity) };
  }
  const retired = unsupportedIdentity("original-position-hints-retired");
  const pins = withoutHints({ ...retired, status: "runtime-moved" });
  return { ...group, category: moved.category, ...pins };
}

/** A turned piece's box is wider than the piece; then its vertices decide. */
function matchingBounds({ nodes, bounds }: Group, row: Row): Box3 | undefined {
  const matches = ({ min, max }: Box3) => semanticBoundsMatch(row, min.toArray(), max.toArray(), 0);
  if (matches(bounds)) return bounds;
  const exact = boundsOf(nodes, true);
  return matches(exact) ? exact : undefined;
}

function standingItem(group: Group, row?: Row): FurnitureItem {
  const bounds = row && matchingBounds(group, row);
  if (!bounds) {
    const pins = withoutHints({ status: "bounds-mismatch", loadedBytesSha256Verified: false });
    return { ...group, category: null, ...pins };
  }
  return {
    ...group,
    bounds,
    category: row.category,
    contactHints: row.contactHints ?? null,
    contactIdentity: row.contactIdentity ?? { status: "missing", loadedBytesSha256Verified: false },
    environmentReferenceHints: row.environmentReferenceHints ?? null,
  };
}

/** The room's meshes by piece of furniture. A piece that isn't where its row says has no category. */
export function collectFurniture(
  root: Object3D,
  semantics: readonly Row[],
  { movedInstances = [] }: { movedInstances?: readonly MovedInstance[] } = {},
): FurnitureItem[] {
  root.updateMatrixWorld(true);
  const rows = new Map(semantics.map((row) => [row.sourceInstance, row]));
  return groupMeshes(root).map((group) => {
    const row = rows.get(group.key);
    const claims = movedInstances.filter(({ sourceInstance }) => `${sourceInstance}` === group.key);
    return claims.length ? movedItem(group, claims, row) : standingItem(group, row);
  });
}
