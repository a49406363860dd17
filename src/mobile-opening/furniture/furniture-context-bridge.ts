// Not built yet: the viewer's identity for the furniture. Nobody is known, and nothing is personal.
import type { FurnitureContext, FurnitureIdentityFields } from "./furniture-context.ts";

export interface FurnitureContextBridgeOptions {
  getContext(): FurnitureContext;
  events: EventTarget;
  onInvalidate(): void;
  onReady(): void;
}

export function createFurnitureContextBridge(_options: FurnitureContextBridgeOptions) {
  return {
    contextFields: (_context: unknown): FurnitureIdentityFields => ({
      accountId: undefined,
      ownerId: undefined,
      environment: undefined,
      modelSha256: undefined,
      identityEpoch: 0,
      localAlbumScope: undefined,
      localAlbumIdentity: undefined,
      publicAlbumScope: undefined,
    }),
    snapshot: () => ({ accountId: undefined as string | undefined, ready: false, epoch: 0 }),
    boardScope: (_action: unknown): unknown => undefined,
    localAlbumScope: (): unknown => undefined,
    localAlbumIdentity: (): unknown => undefined,
    publicAlbumScope: undefined as unknown,
    interactionScope: (): unknown => undefined,
    dispose() {},
  };
}

export type FurnitureContextBridge = ReturnType<typeof createFurnitureContextBridge>;
