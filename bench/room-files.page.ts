import { MeshoptDecoder } from "three/addons/libs/meshopt_decoder.module.js";
import { GLTFLoader } from "three/addons/loaders/GLTFLoader.js";
import { atlasUrl } from "../src/mobile-opening/feed/scene-records.ts";
import {
  createOpeningAssetReader,
  type OpeningAssetReader,
} from "../src/mobile-opening/room-files/opening-assets.ts";
import type {
  BakedRoomManifest,
  TextureBindings,
} from "../src/mobile-opening/room-files/room-manifest.ts";
import type { SceneResult } from "../src/mobile-opening/room-files/scene-result.ts";

/** What a room needs from its files before it can be drawn. */
interface RoomReader {
  json(url: string): Promise<unknown>;
  image(url: string): Promise<Blob>;
  model(result: SceneResult, documents: Promise<RoomDocuments>): Promise<unknown>;
}
type RoomDocuments = [BakedRoomManifest, TextureBindings];

async function visit(result: SceneResult, reader: RoomReader): Promise<void> {
  const { manifest_url, bindings_url } = result;
  const documents = Promise.all([
    reader.json(manifest_url),
    reader.json(bindings_url!),
  ]) as Promise<RoomDocuments>;
  const model = reader.model(result, documents);
  const [manifest, bindings] = await documents;
  const images = manifest.atlases!.map(async (atlas) => {
    const state = manifest.states![0]!;
    const url = atlasUrl(manifest, bindings, state, atlas, manifest_url, bindings_url);
    (await createImageBitmap(await reader.image(url))).close();
  });
  await Promise.all([model, ...images]);
}

const createLoader = () => new GLTFLoader().setMeshoptDecoder(MeshoptDecoder);

const through = (assets: OpeningAssetReader): RoomReader => ({
  json: (url) => assets.read(url),
  image: (url) => assets.read(url, { type: "blob" }),
  async model(result, documents) {
    // The page follows the progress, which makes the body come chunk by chunk.
    const bytes = assets.read(result.model_url, { type: "arrayBuffer", onProgress() {} });
    const prepared = await assets.prepareModel(bytes, ...(await documents), result);
    return createLoader().parseAsync(prepared, "");
  },
});

const bare: RoomReader = {
  json: async (url) => (await fetch(url)).json(),
  image: async (url) => (await fetch(url)).blob(),
  async model({ model_url, bindings_url }, documents) {
    const furniture = documents.then(([, { objects_url }]) =>
      bare.json(new URL(objects_url!, bindings_url).href),
    );
    await Promise.all([createLoader().loadAsync(model_url), furniture]);
  },
};

let stores = 0;

/** The browser's storage under a name of its own, which no visit has filled yet. */
function emptyStorage(): CacheStorage {
  const name = `visit-${++stores}`;
  return { open: () => caches.open(name) } as Partial<CacheStorage> as CacheStorage;
}

const openPage = {
  first: () => createOpeningAssetReader({ cacheStorage: emptyStorage() }),
  again: () => createOpeningAssetReader(),
};
/** A page makes its reader when its scripts load, well before it knows its first room. */
const openPages = { first: openPage.first(), again: openPage.again() };
let left: OpeningAssetReader | undefined;

async function visitFrom(kind: keyof typeof openPages, result: SceneResult): Promise<void> {
  left = openPages[kind];
  await visit(result, through(left));
  openPages[kind] = openPage[kind]();
}

const visits = {
  bare: (result: SceneResult) => visit(result, bare),
  first: (result: SceneResult) => visitFrom("first", result),
  /** Comes after a visit of its own kind that was settled. */
  again: (result: SceneResult) => visitFrom("again", result),
  /** Waits until the last visit's files are on the disk. */
  async settle(): Promise<void> {
    const pause = () => new Promise((done) => setTimeout(done, 20));
    while (left?.diagnostics().pendingStores) await pause();
    await caches.delete(`visit-${stores - 1}`);
    await pause();
  },
};

declare global {
  var roomFiles: Record<string, (result: SceneResult) => Promise<void>>;
}
globalThis.roomFiles = visits;
