import { isSha256 } from "../../lib/digest.ts";
import { sendPageEvent } from "../../lib/page-events.ts";
import { sameItems } from "../../lib/same-items.ts";
import { isRecord } from "../../lib/strict-records.ts";
import { followViewer } from "../../lib/viewer-scope.ts";
import { readLoadedRoomIdentity } from "../room-files/loaded-room-identity.ts";
import type { SceneResult } from "../room-files/scene-result.ts";
import type {
  BoardScope,
  FurnitureContext,
  FurnitureIdentityFields,
  InteractionScope,
  LocalAlbumIdentity,
} from "./furniture-context.ts";
import { isIdentityText, isOwnerReceipt } from "./furniture-public-owner.ts";

export interface FurnitureContextBridgeOptions {
  getContext(): FurnitureContext;
  /** Where the account shell announces the viewer. */
  events?: EventTarget;
  /** All that was bound to the former viewer must go. */
  onInvalidate?(): void;
  onReady?(): void;
}

const ENVIRONMENTS = ["dev", "test", "prod"];

const environmentOf = ({ environment }: FurnitureContext) =>
  ENVIRONMENTS.find((known) => known === environment);

/** Nothing until the room on screen is proven to be the chosen one. */
function roomFacts(context: FurnitureContext) {
  const loaded = readLoadedRoomIdentity(context);
  if (!loaded || !isSha256(loaded.modelSha256) || !isIdentityText(loaded.roomId)) return undefined;
  const { roomId, modelSha256, generation } = loaded;
  if (context.room?.id !== roomId) return undefined;
  const manifestUrl = context.result?.manifest_url;
  const receipt = context.room.furnitureOwner;
  const isOwned =
    isOwnerReceipt(receipt) &&
    receipt.roomId === roomId &&
    receipt.modelUrl === loaded.modelUrl &&
    receipt.manifestUrl === manifestUrl;
  const environment = environmentOf(context);
  const revision = JSON.stringify([environment, modelSha256, loaded.revision, manifestUrl]);
  const ownerId = isOwned ? receipt.ownerId : undefined;
  return { roomId, modelSha256, generation, environment, revision, ownerId };
}

type RoomFacts = ReturnType<typeof roomFacts>;

function photoSources(result: SceneResult | undefined): unknown[] {
  const scene = result?.scene_info;
  return [scene, ...(Array.isArray(scene?.rooms) ? scene.rooms : [])].map((place: unknown) =>
    isRecord(place) && isRecord(place.decoration_info) ? place.decoration_info.picture_info : null,
  );
}

function publishedScope(facts: RoomFacts, { result }: FurnitureContext): string | undefined {
  if (!facts) return undefined;
  const { roomId, revision, generation, ownerId } = facts;
  const photos = photoSources(result);
  return JSON.stringify(["published-player-photos", roomId, revision, generation, ownerId, photos]);
}

function albumIdentity(
  facts: RoomFacts,
  accountId: string | undefined,
  epoch: number,
): LocalAlbumIdentity | undefined {
  if (!facts?.environment || !accountId) return undefined;
  const { environment, roomId, revision, generation } = facts;
  const visit = [accountId, epoch, roomId, revision, generation];
  return Object.freeze({
    accountId,
    environment,
    storageScope: JSON.stringify(["private-photo-library-v2", accountId, environment]),
    roomId,
    revision,
    sessionScope: JSON.stringify(["device-photo-session", ...visit]),
  });
}

function identityFields(
  context: FurnitureContext,
  accountId: string | undefined,
  epoch: number,
): FurnitureIdentityFields {
  const facts = roomFacts(context);
  const album = albumIdentity(facts, accountId, epoch);
  return {
    accountId,
    ownerId: facts?.ownerId,
    environment: environmentOf(context),
    modelSha256: facts?.modelSha256,
    identityEpoch: epoch,
    localAlbumScope: album?.sessionScope,
    localAlbumIdentity: album,
    publicAlbumScope: publishedScope(facts, context),
  };
}

/**
 * Binds the furniture's records to viewer, owner, room revision and environment. The viewer is a
 * one-way digest of the account; no id or credential comes here.
 */
export function createFurnitureContextBridge(options: FurnitureContextBridgeOptions) {
  const { getContext, events = globalThis.window, onInvalidate, onReady } = options;
  let scope: string | undefined;
  let epoch = 0;
  let disposed = false;
  let last: { inputs: unknown[]; fields: FurnitureIdentityFields } | undefined;

  const viewer = () => (scope === "guest" ? undefined : scope);

  function change(next: string | undefined) {
    scope = next;
    epoch += 1;
    onInvalidate?.();
    if (next) onReady?.();
  }

  const localAlbumIdentity = (context = getContext()) =>
    albumIdentity(roomFacts(context), viewer(), epoch);

  const hearing = new AbortController();
  if (events) {
    const accept = (next: typeof scope) => next !== scope && change(next);
    followViewer(accept, { target: events, signal: hearing.signal });
    sendPageEvent("marquil:recommendation-scope-request", undefined, { target: events });
  }

  return {
    localAlbumIdentity,
    localAlbumScope: (context = getContext()) => localAlbumIdentity(context)?.sessionScope,
    publicAlbumScope: (context = getContext()) => publishedScope(roomFacts(context), context),
    boardScope(action: { id: string }, context = getContext()): BoardScope | undefined {
      const [facts, accountId] = [roomFacts(context), viewer()];
      if (!accountId || !facts?.ownerId || !facts.environment) return undefined;
      if (!isIdentityText(action?.id)) return undefined;
      const { environment, ownerId, roomId, revision } = facts;
      return { environment, accountId, ownerId, roomId, revision, boardId: action.id };
    },
    interactionScope(context = getContext()): InteractionScope {
      const { ownerId, roomId, modelSha256 } = roomFacts(context) ?? {};
      return { ownerId, viewerId: viewer(), env: environmentOf(context), roomId, modelSha256 };
    },
    /** Called in every frame, while the context is being made: it must not ask for one. */
    contextFields(context: FurnitureContext): Readonly<FurnitureIdentityFields> {
      const { room, result, environment } = context;
      const loaded = readLoadedRoomIdentity(context);
      const inputs = [
        loaded,
        room?.id,
        room?.furnitureOwner,
        result?.scene_info,
        environment,
        epoch,
      ];
      if (!last || !sameItems(inputs, last.inputs))
        last = { inputs, fields: identityFields(context, viewer(), epoch) };
      return last.fields;
    },
    snapshot: () => ({ accountId: viewer(), ready: scope !== undefined, epoch }),
    dispose() {
      if (disposed) return;
      disposed = true;
      hearing.abort();
      change(undefined);
    },
  };
}

export type FurnitureContextBridge = ReturnType<typeof createFurnitureContextBridge>;
