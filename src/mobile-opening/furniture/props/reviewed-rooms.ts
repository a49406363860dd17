/** The published rooms whose very model a prop is measured for. */
import type { Triple } from "../../../lib/numbers.ts";
import type { ReviewedObject } from "./reviewed-objects.ts";

export interface ReviewedRoom {
  roomId: string;
  /** Path of the baked model on the model store. */
  modelUrl: string;
  /** Empty in a build that wasn't told it, which then matches no room. */
  modelSha256: string;
}

/** A lamp's mesh and its bulb, in the coordinates of the model's root. */
export interface LampCalibration {
  node: string;
  sourceInstance: number;
  instanceId: string;
  assetId: string;
  triangles: number;
  capTriangles: number;
  center: Triple;
  radius: number;
  capMin: Triple;
  capMax: Triple;
}

/** Where the café's added lamp stands: the middle of its base, on the top of a piece of furniture. */
export interface LampPlace {
  support: ReviewedObject;
  position: Triple;
}

export type ReviewedRoomName = "bedroom" | "cafe" | "greyblue";

/** What differs with every bake, and so comes from the build. */
export interface ReviewedBakes {
  models: Partial<Record<ReviewedRoomName, Omit<ReviewedRoom, "roomId">>>;
  lamp?: LampCalibration;
  lampPlace?: LampPlace;
  /** Where one reads in the grey-blue room. */
  openBook?: ReviewedObject;
}

declare const __REVIEWED_BAKES__: ReviewedBakes | undefined;

export const reviewedBakes: ReviewedBakes =
  typeof __REVIEWED_BAKES__ === "undefined" ? { models: {} } : __REVIEWED_BAKES__;

function reviewed(name: ReviewedRoomName, roomId: string, revision: string): ReviewedRoom {
  const modelUrl = `/room-bake-compute/${revision}/scene.glb`;
  return { roomId, modelUrl, modelSha256: "", ...reviewedBakes.models[name] };
}

export const REVIEWED_ROOMS: Record<ReviewedRoomName, ReviewedRoom> = {
  bedroom: reviewed(
    "bedroom",
    "02a802afe3684535a59e3ac4f8d149f5",
    "ca23026a4b4740b1a763a70983194d00/fb263a885983996687fa6e18",
  ),
  cafe: reviewed(
    "cafe",
    "7beb7832a26848f695148ccd215e134d",
    "926edecbeff34f0daf3cece8d8889f5b/075ade7271e3c909e7374c21",
  ),
  greyblue: reviewed(
    "greyblue",
    "2f34be2f38a346e485c08d8bb2b9d6a4",
    "a04e8518c8144e658e2b520c8e7545eb/bc5642a31e11b1cae61cfcd1",
  ),
};

interface LoadedModel {
  shareId?: string | null;
  modelUrl?: string | null;
  modelSha256?: string | null;
}

export const isReviewedRoom = (loaded: LoadedModel, room: ReviewedRoom): boolean =>
  loaded.shareId === room.roomId &&
  loaded.modelSha256 === room.modelSha256 &&
  loaded.modelUrl?.endsWith(room.modelUrl) === true;
