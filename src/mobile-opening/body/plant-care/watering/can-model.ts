import type { Object3D } from "three";
import { GLTFLoader } from "three/addons/loaders/GLTFLoader.js";
import { publicAssetUrl } from "../../../../every-page/mobile-deployment-paths.ts";
import { sha256Hex } from "../../../../lib/digest.ts";

/** Below `public/`. `sample-world/props/watering-can.ts` makes the file and tells its digest. */
export const CAN_FILE = "mobile-opening/assets/props/watering-can-metal.glb";
const CAN_SHA256 = "1fa4f0a7da8c027e673ad128de31ad16df0e9c90fcc1079a343dc67838c8c3e8";

/** The caller owns the model, and ends it with `disposeWateringProp`. */
export async function loadCanModel(
  signal: AbortSignal,
  request = fetch,
  url = publicAssetUrl(CAN_FILE),
): Promise<Object3D> {
  const response = await request(url, { signal });
  if (!response.ok) throw new Error(`prop-http-${response.status}`);
  const bytes = await response.arrayBuffer();
  if ((await sha256Hex(bytes)) !== CAN_SHA256) throw new Error("prop-source-hash-mismatch");
  return (await new GLTFLoader().parseAsync(bytes, "")).scene;
}
