/**
 * Where the local characters are published. These are the sample world's two; a deployment gives its
 * build a module of its own in the place of this one.
 */
import { deploymentOrigins } from "./deployment-origins.ts";

/** By runtime key: the SHA-256 that a model's rig record must name as its reviewed source. */
export const reviewedLocalSources = {
  "dazoziva-casual": "cc31a5a8c66e1cff80c9f57f5cc7ff90b5daf031e315f434c12ae46f8ab8b6d6",
  "nitro-preview": "1294d767824905151459783769a8d6661f80caee4d0b7cffbe4cbd21c4bd5bd3",
} as const;

export const localCatalogRoot = `${deploymentOrigins.cnModelStore}/qmt/AICharacter/local-catalog/`;

/** The revision folders of each character's version-1 file (`old`) and version-2 file (`mobile`). */
export const localCatalogModels = [
  {
    id: "local-character-dazoziva-casual",
    old: "d2dfe78a8cbf8b0a5d1105490ec817cfa4427e20ac02371ae74f32b11a8cbee6",
    mobile: "b042fea35b7f152994d5dfbc2e688ee1d2c83af5d760ab7b904120a342a43d30",
  },
  {
    id: "local-character-nitro-preview",
    old: "39102cb5d7cb6878da533147ad533a7cf5ef2551624428ce8ad5c5b18add186c",
    mobile: "51a3af1034a97632af66530c4152fdc228170a60b3d93ca0dd9f528c4d664832",
  },
] as const;
