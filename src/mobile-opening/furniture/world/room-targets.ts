import { Box3, type Object3D } from "three";
import { isAbortError, throwIfAborted } from "../../../lib/abort.ts";
import { modelDigest } from "../../../lib/model-digest.ts";
import { isRecord } from "../../../lib/strict-records.ts";
import { createSeatPreparationYield } from "../../../lib/yielding.ts";
import { CATEGORY } from "../../body/furniture-categories.ts";
import type { ShownRoom } from "../../feed/shown-room.ts";
import { catalogFurnitureSemantics } from "../../geometry/presence-geometry-runtime.ts";
import { httpUrl } from "../../reads/share-locator.ts";
import { readLoadedRoomIdentity } from "../../room-files/loaded-room-identity.ts";
import { openingAssets } from "../../room-files/opening-assets.ts";
import type { ReadResource } from "../../room-files/sidecar-reads.ts";
import type { MovedInstance } from "../../room-model/room-context.ts";
import { collectFurniture } from "../../room-model/room-furniture.ts";
import { BINDINGS_SCHEMA, readBakedInteractions } from "./baked-interactions.ts";
import { plainBounds } from "./furniture-target.ts";
import type { FurnitureWorld, RoomProfile, StoryObject } from "./furniture-world.ts";
import { bindLampEmitters, readLampSources } from "./lamp-sources.ts";

export interface FurnitureWorldOptions {
  signal?: AbortSignal;
  modelBytes?: ArrayBuffer;
  reader?: ReadResource;
  geometryRoot?: Object3D;
  movedInstances?: readonly MovedInstance[];
}

type LoadedRoom = Partial<ShownRoom>;
type ReadSidecar = (url: string, type: "json" | "arrayBuffer") => Promise<unknown>;

const SIDECAR_TIMEOUT_MS = 8000;
const LAMP_CATEGORIES: readonly unknown[] = [CATEGORY.lamp, CATEGORY.decorativeLamp];

/** Share ids, then the ids of their bakes. */
const reviewedRooms: readonly [string, RoomProfile][] = [
  ["7beb7832a26848f695148ccd215e134d", "cafe"],
  ["b5419c1ab1e941c39ef1209d911505d6", "studio"],
  ["02a802afe3684535a59e3ac4f8d149f5", "bedroom"],
  ["926edecbeff34f0daf3cece8d8889f5b", "cafe"],
  ["1087c839ba4149aa9089f1c800613e35", "studio"],
  ["ca23026a4b4740b1a763a70983194d00", "bedroom"],
];

export function roomProfile({ roomId, room, result }: LoadedRoom): RoomProfile | undefined {
  const pieces = [roomId, room?.id, result?.model_url, result?.manifest_url].flatMap(
    (value) => value?.split(/[^A-Za-z0-9]/) ?? [],
  );
  return reviewedRooms.find(([id]) => pieces.includes(id))?.[1];
}

/** The address of a sidecar, unless it leaves the folder of the model's revision. */
export function revisionAsset(path: unknown, base?: string, modelUrl?: string): string | undefined {
  const [address, revision] = [httpUrl(path, base), httpUrl(".", modelUrl)];
  if (!address || !revision) return undefined;
  const [url, folder] = [new URL(address), new URL(revision)];
  const isInside = url.origin === folder.origin && url.pathname.startsWith(folder.pathname);
  return isInside && !url.search && !url.hash ? address : undefined;
}

function manifestAsset(path: unknown, { result }: LoadedRoom): string {
  const url = revisionAsset(path, result?.manifest_url, result?.model_url);
  if (!url) throw new Error("sidecar-outside-revision");
  return url;
}

async function addFurniture(
  world: FurnitureWorld,
  { bindings, metadata, result }: LoadedRoom,
  read: ReadSidecar,
  movedInstances: readonly MovedInstance[],
) {
  const path = bindings?.objects_url || metadata?.interaction?.objects;
  if (!path) return;
  const base = bindings?.objects_url ? result?.bindings_url : result?.manifest_url;
  const url = revisionAsset(path, base, result?.model_url);
  if (!url) throw new Error("家具目录与当前房间版本不一致");
  const document = await read(url, "json");
  const semantics = catalogFurnitureSemantics(document);
  const names = new Map(semantics.map(({ sourceInstance, name }) => [sourceInstance, name]));
  world.storyObjects = (document as { objects: StoryObject[] }).objects;
  world.furniture = collectFurniture(world.model, semantics, { movedInstances }).map((item) =>
    item.category ? { ...item, name: names.get(item.key) } : item,
  );
}

/** Each light looks for the nearest of all its lamp's triangles, so every lamp is a task of its own. */
async function addLamps(
  world: FurnitureWorld,
  context: LoadedRoom,
  read: ReadSidecar,
  signal?: AbortSignal,
) {
  const { status, coordinates, file } = context.metadata?.lighting ?? {};
  if (status !== "available" || coordinates !== "gltf-y-up") return;
  const sources = readLampSources(await read(manifestAsset(file, context), "json"));
  const yieldControl = createSeatPreparationYield();
  for (const item of world.furniture) {
    if (!LAMP_CATEGORIES.includes(item.category)) continue;
    await yieldControl(signal);
    item.lampEmitters = bindLampEmitters(item, world.model, sources.get(item.key) ?? []);
  }
  world.lampSourceStatus = "read";
}

function bindingsDescriptor({ result, metadata }: LoadedRoom): Record<string, unknown> {
  const flat: Record<string, unknown> = metadata?.interaction ?? {};
  const declared = result?.interaction_bindings ?? flat.bindingsDescriptor;
  if (declared || !flat.bindings) return isRecord(declared) ? declared : {};
  return {
    status: "ready",
    url: flat.bindings,
    schema: flat.bindingsSchema,
    version: flat.bindingsVersion,
    sha256: flat.bindingsSha256,
    source_digest: flat.sourceDigest,
  };
}

async function addBindings(world: FurnitureWorld, context: LoadedRoom, read: ReadSidecar) {
  const { status, url, schema, version, sha256, source_digest } = bindingsDescriptor(context);
  const { modelSha256 } = world.metadata;
  if (status !== "ready" || !modelSha256) return;
  if (schema !== BINDINGS_SCHEMA || version !== 1) throw new Error("bindings-format-unknown");
  const bytes = (await read(manifestAsset(url, context), "arrayBuffer")) as ArrayBuffer;
  if ((await modelDigest(bytes)) !== sha256) throw new Error("bindings-digest-mismatch");
  const document = JSON.parse(new TextDecoder().decode(bytes));
  const pins = { modelSha256, sourceDigest: source_digest };
  world.bakedInteractions = readBakedInteractions(document, pins);
}

/** Whether a step that the world can do without has failed. An abort still ends the load. */
const fails = (step: Promise<void>) =>
  step.then(
    () => false,
    (error) => (isAbortError(error) ? Promise.reject(error) : true),
  );

/** Reads the furniture of a loaded room. Only its objects document, if declared, can fail the load. */
export async function loadFurnitureWorld(
  context: LoadedRoom,
  options: FurnitureWorldOptions = {},
): Promise<FurnitureWorld> {
  const { root, result, roomId } = context;
  const { signal, modelBytes, reader = openingAssets.read, geometryRoot = root } = options;
  if (!root || !geometryRoot?.isObject3D) throw new Error("当前房间几何不可用");
  geometryRoot.updateWorldMatrix(true, true);
  const isMoved = geometryRoot !== root;
  const bounds = (!isMoved && context.bounds) || new Box3().setFromObject(geometryRoot);
  const modelSha256 =
    readLoadedRoomIdentity(context)?.modelSha256 ?? (modelBytes && (await modelDigest(modelBytes)));
  const world: FurnitureWorld = {
    root,
    model: geometryRoot,
    geometryRoot,
    metadata: {
      roomKey: roomProfile(context),
      shareId: roomId,
      modelUrl: result?.model_url,
      modelSha256,
      bounds: plainBounds(bounds),
    },
    storyObjects: [],
    furniture: [],
    inspectActions: [],
  };
  const read: ReadSidecar = async (url, type) => {
    const value = await reader(url, { signal, type, timeoutMs: SIDECAR_TIMEOUT_MS });
    throwIfAborted(signal);
    return value;
  };
  await addFurniture(world, context, read, (isMoved && options.movedInstances) || []);
  if (await fails(addLamps(world, context, read, signal))) world.lampSourceStatus = "unavailable";
  if (await fails(addBindings(world, context, read))) world.bindingStatus = "unsupported";
  throwIfAborted(signal);
  return world;
}
