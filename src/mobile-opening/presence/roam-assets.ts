import { publicAssetUrl } from "../../every-page/mobile-deployment-paths.ts";

/** The address of a file below the folder that holds `assets/`, with motions, music and portraits. */
export const roamUrl = (path: string) =>
  new URL(path, publicAssetUrl("marquil-roam/", document.baseURI)).href;

export const motionUrl = (clip: string, assetsBaseUrl: string) =>
  new URL(`motions/${clip}.json`, assetsBaseUrl).href;
