import { Box3, type Mesh, Raycaster, Vector3 } from "three";
import { geometryFor } from "../../../../furniture/camera/camera-geometry.ts";
import { triangleCount } from "../../../../geometry/mesh-triangles.ts";
import type { CompanionContext } from "../../../../presence/companion-target.ts";
import { isOpaque, isOpaqueHit } from "../../../../presence/taps/tap-ray.ts";
import { isShownFrom } from "../../../../scene/static-room.ts";

export interface SightLines {
  /** Nothing opaque stands between the two. */
  clear(eye: Vector3, point: Vector3): boolean;
  /** The same as it is drawn, which is without the walls between a camera outside and the room. */
  seen(eye: Vector3, point: Vector3): boolean;
  /** A camera here is above the floor and touches nothing. */
  safeEye(eye: Vector3): boolean;
}

const OPAQUE = 0.2;
/** Metres. */
const ABOVE_FLOOR = 0.12;
const CLEARANCE = 0.1;
const SHORT_OF_POINT = 0.05;
/** With more, as of a house that is one mesh, a ray that tries them all takes milliseconds. */
const FEW_TRIANGLES = 10_000;
const AXES = [0, 1, 2].flatMap((axis) =>
  [1, -1].map((sign) => new Vector3().setComponent(axis, sign)),
);

/** Tests against the room's surfaces where they stand now, walls that are cut away included. */
export function createSightLines(context: CompanionContext): SightLines {
  const root = context.geometryRoot ?? context.resident?.geometryRoot ?? context.root;
  const occluders: { mesh: Mesh; box: Box3 }[] = [];
  root?.updateWorldMatrix(true, true);
  root?.traverse((node) => {
    const mesh = node as Mesh;
    if (mesh.isMesh && mesh.geometry) occluders.push({ mesh, box: new Box3().setFromObject(mesh) });
  });

  const isLarge = (mesh: Mesh) =>
    triangleCount(mesh) > FEW_TRIANGLES &&
    [mesh.material].flat().every((material) => isOpaque(material, OPAQUE));
  const large = occluders.map(({ mesh }) => mesh).filter(isLarge);
  /** Finds the triangles near a ray; also what close views look through. */
  const indexed =
    root && context.bounds && large.length > 0
      ? geometryFor({ root, bounds: context.bounds })
      : undefined;
  const known = new Set(large.filter((mesh) => indexed?.drawMeshes.includes(mesh)));

  function isMet(mesh: Mesh, ray: Raycaster): boolean {
    if (!indexed || !known.has(mesh))
      return ray.intersectObject(mesh, false).some((hit) => isOpaqueHit(hit, OPAQUE));
    const { origin } = ray.ray;
    const ahead = ray.ray.at(1, new Vector3());
    return indexed.queries.targetRayDistance(origin, ahead, [mesh.uuid], ray.far) !== null;
  }

  function blocked(eye: Vector3, direction: Vector3, far: number, asDrawn = false): boolean {
    const ray = new Raycaster(eye, direction, 0, far);
    // A mesh tries all its triangles on a ray that would meet its box at any distance.
    const reach = new Box3().setFromPoints([eye, ray.ray.at(far, new Vector3())]);
    return occluders.some(
      ({ mesh, box }) =>
        box.intersectsBox(reach) &&
        (!asDrawn || isShownFrom(mesh, eye, context.cutaway)) &&
        isMet(mesh, ray),
    );
  }

  function clear(eye: Vector3, point: Vector3, asDrawn = false): boolean {
    const distance = eye.distanceTo(point);
    const direction = point.clone().sub(eye).normalize();
    return distance >= CLEARANCE && !blocked(eye, direction, distance - SHORT_OF_POINT, asDrawn);
  }

  return {
    clear: (eye, point) => clear(eye, point),
    seen: (eye, point) => clear(eye, point, true),
    safeEye(eye) {
      if (context.bounds && eye.y < context.bounds.min.y + ABOVE_FLOOR) return false;
      return !AXES.some((axis) => blocked(eye, axis, CLEARANCE));
    },
  };
}
