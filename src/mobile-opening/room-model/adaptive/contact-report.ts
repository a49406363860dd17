import type { ContactRole } from "../../body/catalogue/contact-hints.ts";
import {
  type ContactIdentity,
  unsupportedIdentity,
} from "../../body/catalogue/presence-contact-identity.ts";
import { CATEGORY } from "../../body/furniture-categories.ts";
import type { FurnitureContactSurface } from "../../body/surfaces/furniture-contact-surface.ts";
import { findMeasuredContactSurface } from "../../body/surfaces/presence-contact-surfaces.ts";
import type { GeometryQueries } from "../../geometry/presence-geometry-runtime.ts";
import type { FurnitureItem } from "../resident-room.ts";
import { SEAT_HEIGHTS } from "./furniture-anchors.ts";

export interface ContactReportSource {
  furniture: readonly FurnitureItem[];
  floorY: number;
  geometry: GeometryQueries;
  catalogue: ContactIdentity | undefined;
  /** The catalogue's bytes were verified, but against another load of the room. */
  isOutdated(): boolean;
  surfaceOf(item: FurnitureItem): FurnitureContactSurface | null;
}

export type ContactSurfaceReport = ReturnType<typeof reportContactSurfaces>;

const patch = (half: number, maxDeviation: number, clearance: number) => ({
  halfWidth: half,
  halfDepth: half,
  maxDeviation,
  clearance,
});

/** Metres. */
const PATCHES = {
  mattress: patch(0.1, 0.085, 0.08),
  pillow: patch(0.1, 0.085, 0.08),
  seat: patch(0.1, 0.085, 0.15),
  table: patch(0.07, 0.035, 0.22),
  stand: patch(0.23, 0.085, 0.08),
};

const CATEGORY_ROLES = new Map<string | null, ContactRole>([
  [CATEGORY.bed, "mattress"],
  [CATEGORY.chair, "seat"],
  [CATEGORY.sofa, "seat"],
  [CATEGORY.table, "table"],
]);

const CHANGED = unsupportedIdentity("loaded-room-changed");

const trustsHints = ({ status }: ContactIdentity) =>
  status === "server-descriptor-pinned" || status === "loaded-bytes-pinned";

function rolesOf({ category, contactHints }: FurnitureItem): ContactRole[] {
  const own = CATEGORY_ROLES.get(category);
  const optional: ContactRole[] = own === "mattress" ? ["pillow", "stand"] : ["stand"];
  const hinted = optional.filter((role) => contactHints?.surfaces.some((one) => one.role === role));
  return own ? [own, ...hinted] : hinted;
}

function measure(item: FurnitureItem, role: ContactRole, source: ContactReportSource) {
  const { floorY, geometry } = source;
  const diagnostics = {};
  const surface = source.surfaceOf(item);
  const heightRange = [floorY + SEAT_HEIGHTS.min, floorY + SEAT_HEIGHTS.max] as const;
  const measured =
    surface &&
    findMeasuredContactSurface(surface, geometry, {
      role,
      hints: item.contactHints,
      diagnostics,
      ...PATCHES[role],
      ...(role === "seat" && { heightRange }),
    });
  return {
    sourceInstance: item.key,
    category: item.category,
    role,
    identity: item.contactIdentity,
    status: measured ? ("measured-candidate" as const) : ("not-measured" as const),
    descriptor: measured?.descriptor ?? null,
    producerEvidence: measured?.producerEvidence ?? null,
    rejection: measured ? null : diagnostics,
    actionPermission: "none" as const,
  };
}

/** Where each piece of furniture would carry a body, by its meshes as they are now. */
export function reportContactSurfaces(source: ContactReportSource) {
  const isOutdated = source.isOutdated();
  const identity = isOutdated ? CHANGED : (source.catalogue ?? null);
  const records = source.furniture.flatMap((listed) => {
    const isStale = isOutdated && listed.contactIdentity.loadedBytesSha256Verified;
    const contactIdentity = isStale ? CHANGED : listed.contactIdentity;
    const contactHints = trustsHints(contactIdentity) ? listed.contactHints : null;
    const item = { ...listed, contactIdentity, contactHints };
    return rolesOf(item).map((role) => measure(item, role, source));
  });
  return {
    version: 1,
    coordinates: "gltf-y-up",
    units: "m",
    scope: "lazy-current-mesh-report",
    identity,
    loadedBytesSha256Verified: identity?.loadedBytesSha256Verified === true,
    actionPermission: "none" as const,
    records,
  };
}
