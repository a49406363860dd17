/** Tells a build which models of this world its props are measured for. */
import { measureBulb } from "../src/mobile-opening/furniture/props/lamps/bulb-cap.ts";
import type {
  LampCalibration,
  LampPlace,
  ReviewedBakes,
} from "../src/mobile-opening/furniture/props/reviewed-rooms.ts";
import { REVIEWED_ENTRIES } from "./catalogue/entries.ts";
import { meshName } from "./export/glb.ts";
import type { Vec3 } from "./mesh/patch.ts";
import { buildRoom } from "./rooms/index.ts";
import { OPEN_BOOK, SIDEBOARD } from "./rooms/reviewed.ts";
import { SWITCHED_LAMP } from "./rooms/study.ts";
import { meshOf } from "./testing/sample-room.ts";
import type { WorldIndex } from "./world-format.ts";

export const LAMP_PLACE: LampPlace = { support: SIDEBOARD, position: [-0.86, 0.84, -1.85] };

function reviewedBakes({ rows, results, seed }: WorldIndex): ReviewedBakes {
  // Each entry yields one pair of name and model, or nothing. A share without a row in the index
  // is skipped silently, and its name is then missing from `models`.
  const models = Object.values(REVIEWED_ENTRIES).flatMap(({ name, share }) => {
    const row = rows.find(({ public_share_id }) => public_share_id === share);
    if (!row) return [];
    // A row must have a result under its publication id, or this line throws. The placeholder is
    // cut from the address, so `{{models}}/a.glb` becomes `/a.glb`.
    const { model_url, model_sha256: modelSha256 } = results[row.publication_id];
    return [[name, { modelUrl: model_url.replace("{{models}}", ""), modelSha256 }]];
  });
  return {
    models: Object.fromEntries(models),
    lamp: calibrateLamp(seed),
    lampPlace: LAMP_PLACE,
    openBook: OPEN_BOOK,
  };
}

/** The settings of a site that is built for this world. */
export const worldSettings = (world: WorldIndex) => ({
  accountShell: "sample-world/account-shell/opening-shell.ts",
  constants: { __REVIEWED_BAKES__: reviewedBakes(world) },
});

/**
 * Builds the study anew from the seed and measures the lamp in it, so the seed must be the one
 * that the world was made with for the numbers to fit its model.
 */
export function calibrateLamp(seed: number): LampCalibration {
  const { instance, x, z, height, radius } = SWITCHED_LAMP;
  const item = buildRoom("study", seed).items.find((one) => one.instance === instance)!;
  const { geometry, matrix } = meshOf(item);
  // `height` is the y coordinate of the bulb's centre. The same sphere limits the measurement and
  // is returned with it.
  const sphere = { center: [x, height, z] as Vec3, radius };
  const cap = measureBulb(geometry, matrix, sphere);
  // `measureBulb` reports a failure as a text. Throwing here stops the build's settings from being
  // made with a lamp that has no measured cap.
  if (typeof cap === "string") throw new Error(`The switched lamp has no bulb: ${cap}`);
  // The index holds three entries per triangle, so 300 entries count as 100 triangles. The bounds
  // become plain arrays of numbers.
  return {
    ...sphere,
    node: meshName(item, item.atlas!),
    sourceInstance: instance,
    instanceId: item.instanceId!,
    assetId: item.assetId!,
    triangles: geometry.index!.count / 3,
    capTriangles: cap.faces.length,
    capMin: cap.bounds.min.toArray(),
    capMax: cap.bounds.max.toArray(),
  };
}
