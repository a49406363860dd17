import { config, type DeploymentConfig } from "../../distribution/deployment-config.ts";
import {
  type DeploymentOrigins,
  deploymentOrigins,
} from "../../distribution/deployment-origins.ts";

/** `results.json` at the root of every baked revision: the one set of files that belongs together. */
export interface RoomBakeExportIndex {
  schema_version: 1;
  type: "room-bake-export-index";
  routes: {
    /** Absolute URLs within the index's own revision. */
    shared: { model_url: string; manifest_url: string; bindings_url: string };
  };
  /** The room's light rig; `url` is relative to the index. */
  lighting?: { status?: string; url?: string };
}

const MONTH = "\\d{4}(?:0[1-9]|1[0-2])";
const TASK = "[0-9a-f]{32}";
const REVISION = "[0-9a-f]{24}";
const dated = (folder: string) => `${folder}/success/${MONTH}/${TASK}/${REVISION}`;
const COMPUTE = `room-bake-compute/${TASK}/[0-9a-f]+`;
const COMPUTE_DATED = dated("room-bake-compute");
const ROOM_BAKES = [
  `room-bake/${TASK}/${REVISION}`,
  dated("room-bake"),
  dated("tolvane_cn_pro_public_nav_r1"),
  dated("tolvane_cn_pro_nav_r1"),
];

/** Trusted store origins, each with the start of the paths that it may publish revisions under. */
type Publishers = ReadonlyMap<string, RegExp>;

function publishers(...stores: [origin: string, shapes: string[]][]): Publishers {
  return new Map(
    stores.map(([origin, shapes]) => [origin, new RegExp(`^/(?:${shapes.join("|")})/`)]),
  );
}

/** For every API origin the paths its base may have, and whom its rooms may come from. */
function servicePublishers(o: DeploymentOrigins): Map<string, [path: RegExp, Publishers]> {
  const computes = [COMPUTE_DATED, COMPUTE];
  const cn = publishers([o.cnModelStore, computes], [o.cnRoomBakeStore, ROOM_BAKES]);
  const cnTest = publishers(
    [o.cnModelStore, computes],
    [o.cnRoomBakeStore, [...ROOM_BAKES, dated("tolvane_test_pm26_r14")]],
  );
  const cnDevelopment = publishers(
    [o.cnModelStore, [COMPUTE, dated("tolvane_dev_pm26_r13")]],
    [o.cnRoomBakeStore, ROOM_BAKES],
  );
  const global = publishers([o.globalModelStore, [COMPUTE]]);
  const path = /^\/tolvane\/api\/v1\/?$/;
  return new Map([
    [o.cnRegionalApi, [path, cn]],
    [o.cnProductionApi, [path, cn]],
    [o.cnTestApi, [path, cnTest]],
    [o.cnPreviewApi, [/^\/api\/v1\/?$/, cnTest]],
    [o.cnDevelopmentApi, [path, cnDevelopment]],
    [o.globalRegionalApi, [path, global]],
    [o.globalProductionApi, [path, global]],
    [o.globalTestApi, [/^\/tolvane(?:-dev)?\/api\/v1\/?$/, global]],
  ]);
}

function parsePlainUrl(value: string, base?: string): URL | null {
  try {
    const url = new URL(value, base);
    return url.username || url.password ? null : url;
  } catch {
    return null;
  }
}

function deploymentPublishers(apiBase: unknown, origins: DeploymentOrigins): Publishers | null {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is refused
  if (typeof apiBase !== "string" || /[\s\\%?#\u0000-\u001f\u007f]/.test(apiBase)) return null;
  const url = parsePlainUrl(apiBase);
  const [path, table] = servicePublishers(origins).get(url?.origin ?? "") ?? [];
  return url && path?.test(url.pathname) ? table! : null;
}

/** Text that could leave a folder once it is resolved is refused before anything parses it. */
function isPlainPath(value: unknown): value is string {
  if (typeof value !== "string" || !value || /[\s\\%?#]/.test(value)) return false;
  return !/(?:^|\/)\.{1,2}(?:\/|$)/.test(value);
}

/**
 * The revision roots that a deployment trusts: folders whose files never change. The API base alone
 * selects the publishers. A root proves where a file comes from, never that somebody may see it.
 */
export function createBakedRevisions(
  settings: Pick<DeploymentConfig, "ruskelToolApiBase">,
  origins: DeploymentOrigins = deploymentOrigins,
) {
  const trusted = deploymentPublishers(settings.ruskelToolApiBase, origins);

  /** The revision root of a file's URL, ending in a slash. */
  function bakedAssetRevision(value: unknown): string | null {
    const url = isPlainPath(value) ? parsePlainUrl(value) : null;
    const prefix = url && trusted?.get(url.origin)?.exec(url.pathname)?.[0];
    if (!prefix || !/^[\w./-]+$/.test(url.pathname.slice(prefix.length))) return null;
    return url.origin + prefix;
  }

  /** The revision root when the URL is that of its export index. */
  function bakedIndexRevision(value: unknown): string | null {
    const root = bakedAssetRevision(value);
    return root && new URL(value as string).href === `${root}results.json` ? root : null;
  }

  /** The absolute URL of a file, given by path or URL, that lies within the revision `root`. */
  function bakedRevisionAsset(value: unknown, root: string): string | null {
    if (!isPlainPath(value) || bakedIndexRevision(`${root}results.json`) !== root) return null;
    const url = parsePlainUrl(value, root)?.href;
    return url && bakedAssetRevision(url) === root ? url : null;
  }

  return { bakedAssetRevision, bakedIndexRevision, bakedRevisionAsset };
}

export const { bakedAssetRevision, bakedIndexRevision, bakedRevisionAsset } =
  createBakedRevisions(config);
