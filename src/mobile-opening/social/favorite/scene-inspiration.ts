/** Which inspiration box an unpublished room belongs to. Only the mapping file says; nothing is guessed. */
import { isRecord } from "../../../lib/strict-records.ts";
import { displayError } from "../../../localization/display-errors.ts";
import { beside } from "../../feed/catalog-client.ts";
import { readResource } from "../../reads/share-client.ts";
import { isSceneId as isShareId } from "../../reads/share-locator.ts";
import { isPlainId } from "../outside-text.ts";

export { isShareId };

export const isInspirationId = (value: unknown): value is string => isPlainId(value, 512);

type InspirationMap = Map<string, string | null>;

export function normalizeSceneInspirationMap(body: unknown): InspirationMap {
  if (!isRecord(body) || body.schema_version !== 1 || !Array.isArray(body.mappings))
    throw displayError("灵感盒关联资料格式异常");
  const rows = body.mappings.map((row) => (isRecord(row) ? row : {}));
  const needsEnvironment =
    body.environment !== undefined || rows.some((row) => row.inspiration_id != null);
  if (needsEnvironment && body.environment !== "prod")
    throw displayError("灵感盒关联环境与正式服不一致");
  const map: InspirationMap = new Map();
  for (const { share_id: share, inspiration_id: box } of rows) {
    if (!isShareId(share) || map.has(share) || !(box === null || isInspirationId(box)))
      throw displayError("灵感盒关联身份不完整");
    map.set(share, box);
  }
  return map;
}

const readMappingFile = () =>
  readResource(beside("scene-inspiration-map.json"), { business: true });

/** Reads the file once; after a failure the next call reads again. */
export function createSceneInspirationResolver({ read = readMappingFile } = {}) {
  let reading: Promise<InspirationMap> | undefined;
  return {
    async resolve(shareId: string): Promise<string | null> {
      if (!isShareId(shareId)) return null;
      reading ??= read()
        .then(normalizeSceneInspirationMap)
        .catch((error) => {
          reading = undefined;
          throw error;
        });
      return (await reading).get(shareId) ?? null;
    },
  };
}

export const sceneInspiration = createSceneInspirationResolver();
