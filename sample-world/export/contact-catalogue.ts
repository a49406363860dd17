/*
 * Measures where a character can touch the furniture and wraps the finding in the published
 * documents. `contactDocuments` extends the plain objects document and derives two more from the
 * same rows, so that all three agree on parts and digests. `contactDescriptors` comes last: it
 * needs those documents for its counts, and the checksums of their files.
 */
import { Ray, Vector3 } from "three";
import { CATEGORY } from "../../src/mobile-opening/body/furniture-categories.ts";
import { boundsOf, triangulate } from "../mesh/triangles.ts";
import type { Item, Room } from "../rooms/room.ts";
import type { Digests, objectsDocument } from "./documents.ts";

type ObjectsDocument = ReturnType<typeof objectsDocument>;

/** The other rooms stand for those that were published before contact surfaces were measured. */
export const hasContactCatalogue = (room: Room) => room.key === "bedroom";

/**
 * Categories that are not listed here get no surface, though their objects still appear in all
 * three documents.
 */
const ROLES = new Map<string, string>([
  [CATEGORY.bed, "mattress"],
  [CATEGORY.chair, "seat"],
  [CATEGORY.sofa, "seat"],
]);
const CONTACT_FORMAT = {
  schema: "ruskel-contact-surfaces",
  version: 1,
  policy: "measured-contact-v1",
  status: "ready",
};
const BINDINGS_FORMAT = { schema: "ruskel-interaction-bindings", version: 1 };

/** The highest point of a piece over the middle of its box. */
function topCentre({ patches }: Item): Vector3 | undefined {
  // The box only gives the place to probe. The height comes from the triangles, so a sofa's seat
  // is found even where its back rises higher.
  const { min, max } = boundsOf(patches);
  // Starts one metre above the top, so that the whole piece lies ahead of the ray.
  const above = new Vector3((min[0] + max[0]) / 2, max[1] + 1, (min[2] + max[2]) / 2);
  const ray = new Ray(above, new Vector3(0, -1, 0));
  let top: Vector3 | undefined;
  for (const { points, indices } of patches.map(triangulate)) {
    const corner = (at: number) => new Vector3().fromArray(points, indices[at] * 3);
    for (let at = 0; at < indices.length; at += 3) {
      // `false` turns off back-face culling: a triangle counts whichever way it is wound.
      const hit = ray.intersectTriangle(
        corner(at),
        corner(at + 1),
        corner(at + 2),
        false,
        new Vector3(),
      );
      // Triangles come in no order of height. With hits at 0.2, 0.45 and 0.4 the one at 0.45
      // stays.
      if (hit && (!top || hit.y > top.y)) top = hit;
    }
  }
  // Undefined if nothing lies under the middle of the box, and then the piece gets no surface.
  return top;
}

function surfacesOf(item: Item, meshNode: string) {
  const role = ROLES.get(item.category);
  const centre = role && topCentre(item);
  // The normal is straight up whatever the slope of the triangle that was hit.
  return centre ? [{ role, centre: centre.toArray(), normal: [0, 1, 0], meshNode }] : [];
}

/** The objects document with a contact block on every object, and the two documents that repeat it. */
export function contactDocuments(room: Room, plain: ObjectsDocument) {
  const { coordinates, modelSha256, sourceDigest } = plain;
  const items = new Map(room.items.map((item) => [item.instance, item]));
  const objects = plain.objects.map((object) => {
    const surfaces = surfacesOf(items.get(object.sourceInstance)!, object.parts[0]);
    return { ...object, contactSurfaces: { modelSha256, sourceDigest, surfaces } };
  });
  // Ties each document to one model and layout; `sceneHash` repeats the source digest.
  const pins = { coordinates, modelSha256, sourceDigest, sceneHash: sourceDigest };
  const baked = ({ sourceInstance, instanceId, parts }: (typeof objects)[number]) => ({
    sourceInstance,
    bakedInstanceId: instanceId,
    parts,
  });
  return {
    "objects.json": { ...plain, objects },
    "contact_surfaces.json": {
      ...CONTACT_FORMAT,
      ...pins,
      units: "m",
      objects: objects.map((one) => ({ ...baked(one), contactSurfaces: one.contactSurfaces })),
    },
    "interaction_bindings.json": {
      ...BINDINGS_FORMAT,
      ...pins,
      objects: objects.map((object) => {
        const { identityStatus, assetId, name, bounds } = object;
        const capabilities = [{ kind: "inspect", status: "enabled" }];
        return { ...baked(object), identityStatus, assetId, name, bounds, capabilities };
      }),
    },
  };
}

/** What a room's result says of these documents. `root` is the revision's absolute address. */
export function contactDescriptors(
  { "objects.json": { objects } }: ReturnType<typeof contactDocuments>,
  checksums: Record<string, string>,
  digests: Digests,
  root: string,
) {
  // `name` is also the key into `checksums`, so those must be filed under the same names as the
  // documents.
  const file = (name: string) => ({
    url: `${root}${name}`,
    sha256: checksums[name],
    model_sha256: digests.model,
    source_digest: digests.source,
  });
  return {
    interaction_bindings: {
      ...BINDINGS_FORMAT,
      status: "ready",
      ...file("interaction_bindings.json"),
    },
    contact_surfaces: {
      ...CONTACT_FORMAT,
      ...file("contact_surfaces.json"),
      objects: objects.length,
      surfaces: objects.flatMap(({ contactSurfaces }) => contactSurfaces.surfaces).length,
    },
  };
}
