// Not built yet: the account-bound content of the furniture.
import type { FurnitureContext } from "./furniture-context.ts";

export function createFurnitureSocialPort(_options: { getContext(): FurnitureContext }) {
  return { available: false };
}

export type FurnitureSocialPort = ReturnType<typeof createFurnitureSocialPort>;
