import { Box3, type Mesh, Vector3 } from "three";
import { isTriple, type Triple } from "../../../lib/numbers.ts";
import { BAKED_DOT_LIFT } from "./baked-interactions.ts";
import type { FurnitureAction } from "./furniture-action.ts";
import { aboveBounds, plainBounds } from "./furniture-target.ts";
import type { FurnitureWorld, PlainBounds, StoryObject } from "./furniture-world.ts";
import { isBounds } from "./room-proofs.ts";

export const INTERACTION_BINDING_VERSION = "ruskel-interaction-binding-v1";
export const INTERACTION_KINDS: readonly string[] = Object.freeze([
  ...["lamp", "chair", "plant", "photo", "graffiti", "sofa", "bed", "curtain", "album"],
  ...["guestbook", "inspect"],
]);

type Optional = "id" | "worldPosition";
export type CalibratedAction = Omit<FurnitureAction, Optional> &
  Partial<Pick<FurnitureAction, Optional>>;
export type InteractionBinding = ReturnType<typeof bindingOf>;
export type BoundAction = FurnitureAction & { bindingId: string; binding: InteractionBinding };

interface BoundTarget {
  /** A wall or a window has no instance id. */
  object: StoryObject;
  bounds: PlainBounds;
  nodes: string[];
}

function meshNamed({ model }: FurnitureWorld, name: string): Mesh | undefined {
  const mesh = model.getObjectByName(name) as Mesh | undefined;
  return mesh?.isMesh ? mesh : undefined;
}

/** The objects document lists no part of the building. */
function structureOf(world: FurnitureWorld, action: CalibratedAction): StoryObject | undefined {
  const { kind, sourceInstance, evidence } = action;
  const mesh = evidence?.node ? meshNamed(world, evidence.node) : undefined;
  if (sourceInstance >= 0 || (kind !== "graffiti" && kind !== "curtain")) return undefined;
  if (mesh?.userData.source_instance !== sourceInstance || !mesh.geometry.attributes.uv) return;
  return { bounds: plainBounds(new Box3().setFromObject(mesh)), parts: [mesh.name] };
}

function targetOf(world: FurnitureWorld, action: CalibratedAction): BoundTarget | undefined {
  const rows = world.storyObjects.filter((row) => row?.sourceInstance === action.sourceInstance);
  if (rows.length > 1 || (rows.length === 1 && !rows[0].instanceId)) return undefined;
  const object = rows[0] ?? structureOf(world, action);
  if (!isBounds(object?.bounds) || !Array.isArray(object.parts)) return undefined;
  const parts = object.parts.filter((name) => String(name).startsWith("Instance_"));
  const named = action.evidence?.node;
  const nodes = named ? parts.filter((name) => name === named).slice(0, 1) : parts;
  const isThere = nodes.length > 0 && nodes.every((name) => meshNamed(world, name));
  return isThere ? { object, bounds: object.bounds, nodes } : undefined;
}

function bindingOf(world: FurnitureWorld, action: CalibratedAction, target: BoundTarget) {
  const { instanceId, assetId } = target.object;
  const { kind, sourceInstance } = action;
  const lineage = world.bakedInteractions?.objects.find(
    (row) =>
      row.bakedInstanceId === instanceId &&
      row.sourceInstance === sourceInstance &&
      row.assetId === assetId,
  );
  const pins = lineage && world.bakedInteractions;
  return {
    version: INTERACTION_BINDING_VERSION,
    publicationShareId: world.metadata.shareId,
    bakedInstanceId: instanceId,
    targetType: instanceId ? "furniture" : "structure",
    assetId,
    sourceInstance,
    sourceInstanceId: lineage?.sourceInstanceId,
    parentSourceInstanceId: lineage?.parentSourceInstanceId,
    sourceIdentityScope: lineage?.sourceIdentityScope ?? "snapshot",
    lineageStatus: lineage?.identityStatus ?? "bake-sidecar-required",
    modelSha256: pins?.modelSha256,
    sourceDigest: pins?.sourceDigest,
    actionId: action.id || kind,
    kind,
    targetNodes: target.nodes,
    originalBounds: structuredClone(target.bounds),
    content: action.evidence?.content ?? "original-baked-object",
    validationScope: kind === "inspect" ? "bake-verified-inspect" : "calibrated-room-adapter",
  };
}

function bind(world: FurnitureWorld, action: CalibratedAction, shareId: string): BoundAction[] {
  const { kind, sourceInstance, worldPosition: given } = action;
  if (!INTERACTION_KINDS.includes(kind) || !Number.isInteger(sourceInstance)) return [];
  const target = targetOf(world, action);
  if (!target || (given && !isTriple(given))) return [];
  const top = new Vector3(...aboveBounds(target.bounds, BAKED_DOT_LIFT));
  const worldPosition: Triple = given ? [...given] : world.root.localToWorld(top).toArray();
  const binding = bindingOf(world, action, target);
  const { actionId: id, bakedInstanceId, targetNodes } = binding;
  const path = [shareId, bakedInstanceId ?? `bake-node:${targetNodes[0]}`, kind, id];
  const bindingId = path.map(encodeURIComponent).join("/");
  const evidence = { ...action.evidence, node: targetNodes[0], targetNodes };
  return [{ ...action, id, bindingId, worldPosition, evidence, binding }];
}

/** Ties actions that were fitted by hand to exact baked instances; what doesn't fit is left out. */
export function bindFurnitureActions(
  world: FurnitureWorld,
  calibratedActions: readonly CalibratedAction[],
): BoundAction[] {
  const { shareId } = world.metadata;
  const bound = shareId ? calibratedActions.flatMap((action) => bind(world, action, shareId)) : [];
  return bound.filter(
    ({ bindingId }, at) => bound.findIndex((other) => other.bindingId === bindingId) === at,
  );
}
