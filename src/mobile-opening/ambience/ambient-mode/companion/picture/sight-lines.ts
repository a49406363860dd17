import { Box3, type Mesh, Raycaster, Vector3 } from "three";
import type { CompanionContext } from "../../../../presence/companion-target.ts";
import { isOpaqueHit } from "../../../../presence/taps/tap-ray.ts";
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

  function blocked(eye: Vector3, direction: Vector3, far: number, asDrawn = false): boolean {
    const ray = new Raycaster(eye, direction, 0, far);
    // A mesh tries all its triangles on a ray that would meet its box at any distance.
    const reach = new Box3().setFromPoints([eye, ray.ray.at(far, new Vector3())]);
    return occluders.some(
      ({ mesh, box }) =>
        box.intersectsBox(reach) &&
        (!asDrawn || isShownFrom(mesh, eye, context.cutaway)) &&
        ray.intersectObject(mesh, false).some((hit) => isOpaqueHit(hit, OPAQUE)),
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
