import { type Mesh, Ray, Vector3 } from "three";
import type { Triple } from "../../../lib/numbers.ts";
import type {
  EnvironmentReferenceRole,
  EnvironmentReferences,
  SurfaceHint,
} from "../../body/catalogue/contact-hints.ts";
import { UP } from "../../body/standing.ts";
import { createSurfaceFrameCache, createSurfaceFrameQuery } from "../presence-surface-frame.ts";
import type { FurnitureItem } from "../resident-room.ts";
import type { AdaptiveAnchors } from "./adaptive-room.ts";

/** A surface that a body could refer to, as it was found on the triangles; world metres. */
export interface EnvironmentRecord {
  /** A furniture key, or "architecture". */
  owner: string;
  role: EnvironmentReferenceRole;
  source: "catalogue-hint" | "anchor";
  status: "measured-candidate" | "not-measured";
  position: Triple | null;
  normal: Triple | null;
  heightAboveFloor: number | null;
  actionPermission: "none";
}

export interface EnvironmentSurfaceReport {
  schema: "ruskel-environment-references";
  version: 1;
  status: "measured" | "revoked";
  reason?: "loaded-room-changed" | "context-revision-changed";
  actionPermission: "none";
  records: EnvironmentRecord[];
  /** Each owner with the roles that were found on it. */
  objects: { owner: string; roles: EnvironmentReferenceRole[] }[];
}

export interface EnvironmentSource {
  furniture: readonly FurnitureItem[];
  architecture: readonly Mesh[];
  architectureHints?: EnvironmentReferences | null;
  anchors: AdaptiveAnchors;
  floorY: number;
}

/** A ray along which a surface is expected within `far`. */
type Probe = Pick<EnvironmentRecord, "role" | "source"> & { ray: Ray; far: number };

const HEADER = {
  schema: "ruskel-environment-references",
  version: 1,
  actionPermission: "none",
} as const;

/** How far from where it was said to be a surface may lie. */
const LEEWAY = 0.1;
/** The height above a seat at which a back leans. */
const BACK_HEIGHT = 0.3;

export const revokedReport = (
  reason: EnvironmentSurfaceReport["reason"],
): EnvironmentSurfaceReport => ({ ...HEADER, status: "revoked", reason, records: [], objects: [] });

function onto(point: Vector3, normal: Vector3) {
  const origin = point.clone().addScaledVector(normal, LEEWAY);
  return { ray: new Ray(origin, normal.clone().negate()), far: 2 * LEEWAY };
}

function hintProbes(hints: readonly SurfaceHint<EnvironmentReferenceRole>[] = []): Probe[] {
  return hints.flatMap(({ role, centre, normal }) => {
    const facing = normal ? new Vector3(...normal).normalize() : UP;
    return centre
      ? [{ role, source: "catalogue-hint", ...onto(new Vector3(...centre), facing) }]
      : [];
  });
}

function anchorProbes({ key, bounds }: FurnitureItem, { beds, seats }: AdaptiveAnchors): Probe[] {
  const seat = seats.find((anchor) => anchor.key === key);
  const anchor = seat ?? beds.find((bed) => bed.key === key);
  if (!anchor) return [];
  const top = bounds.getCenter(new Vector3()).setY(anchor.surface);
  const rest: Probe = { role: seat ? "seat" : "mattress", source: "anchor", ...onto(top, UP) };
  const forward = seat?.seatFrame?.current().forward;
  if (!forward) return [rest];
  const ray = new Ray(top.clone().addScaledVector(UP, BACK_HEIGHT), forward.negate());
  return [rest, { role: "backrest", source: "anchor", ray, far: Infinity }];
}

/** Looks on the triangles for what the catalogue and the anchors say is there. */
export function createEnvironmentSurfaceReporter(source: EnvironmentSource) {
  const { furniture, architecture, architectureHints, anchors, floorY } = source;
  const cache = createSurfaceFrameCache();

  function measure(owner: string, meshes: readonly Mesh[], probes: Probe[]): EnvironmentRecord[] {
    const query = createSurfaceFrameQuery({ meshes, cache });
    return probes.map(({ ray, far, ...named }) => {
      const found = query.nearest(ray, far);
      return {
        owner,
        ...named,
        status: found ? "measured-candidate" : "not-measured",
        position: found?.point.toArray() ?? null,
        normal: found?.normal.toArray() ?? null,
        heightAboveFloor: found && found.point.y - floorY,
        actionPermission: "none",
      };
    });
  }

  return {
    report(): EnvironmentSurfaceReport {
      const groups = [
        measure("architecture", architecture, hintProbes(architectureHints?.entries)),
        ...furniture.map((item) =>
          measure(item.key, item.nodes, [
            ...hintProbes(item.environmentReferenceHints?.entries),
            ...anchorProbes(item, anchors),
          ]),
        ),
      ];
      const objects = groups
        .map((records) => records.filter(({ position }) => position))
        .filter((found) => found.length > 0)
        .map((found) => ({
          owner: found[0].owner,
          roles: [...new Set(found.map(({ role }) => role))],
        }));
      return { ...HEADER, status: "measured", records: groups.flat(), objects };
    },
  };
}
