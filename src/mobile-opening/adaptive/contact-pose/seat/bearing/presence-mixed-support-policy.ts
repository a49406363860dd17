import type { SupportProjection } from "../../../../body/pose/presence-support-projection.ts";

/** A load this far outside its support still counts as on its edge; metres. */
export const originalMixedSupportResolution = 0.001;
/** Bones stand in for the load: nothing is known of the body's masses. */
export const COM_STATUS = "not-measured-no-source-mass-data";
export const MIXED_ROLE = "original-pelvis-patch-and-dual-floor-contact";

export interface MixedSupport {
  /** Of the hips against the pelvis patch and both soles. */
  projection?: SupportProjection | null;
  pelvisPatchQualified?: boolean;
  floorQualified?: boolean;
  sourceQualified?: boolean;
}

export type MixedSupportClassification = ReturnType<typeof classifyOriginalMixedSupport>;

function placeOf(projection: SupportProjection | null | undefined) {
  if (!projection || projection.hull.length < 3) return "unsupported";
  const { inside, signedEdgeDistance: distance } = projection;
  if (!Number.isFinite(distance) || inside !== distance >= 0) return "unsupported";
  if (inside) return "inside";
  return distance >= -originalMixedSupportResolution ? "contact-boundary" : "outside";
}

/** Where the hips lie to what carries them. */
export function classifyOriginalMixedSupport({
  projection,
  pelvisPatchQualified = false,
  floorQualified = false,
  sourceQualified = false,
}: MixedSupport = {}) {
  const contactQualified = pelvisPatchQualified && floorQualified && sourceQualified;
  const classification = contactQualified ? placeOf(projection) : "unsupported";
  const accepted = classification === "inside" || classification === "contact-boundary";
  return Object.freeze({
    accepted,
    contactQualified,
    staticProxyQualified: accepted,
    role: MIXED_ROLE,
    staticBalanceCertificate: false,
    classification,
    rawInside: projection?.inside === true,
    signedEdgeDistance: projection?.signedEdgeDistance ?? null,
    resolution: originalMixedSupportResolution,
    COMStatus: COM_STATUS,
    wholePoseCertificate: false,
  });
}
