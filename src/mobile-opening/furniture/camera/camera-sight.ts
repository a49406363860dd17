/** Whether a subject is really seen from an eye, as the renderer would draw the room from there. */
import {
  Box2,
  Box3,
  type Mesh,
  type PerspectiveCamera,
  Ray,
  Raycaster,
  Vector2,
  Vector3,
} from "three";
import { isShownFrom } from "../../scene/static-room.ts";
import {
  type CameraGeometry,
  type CameraRoom,
  cameraNodeId,
  physicalMeshes,
  sourceOf,
} from "./camera-geometry.ts";
import { validPoint } from "./camera-shot.ts";
import {
  type CameraSubject,
  SCREEN_POINTS,
  SCREEN_SOURCE,
  type VisibilitySurface,
} from "./camera-subject.ts";

export interface SightResult {
  clear: boolean;
  reason?: string;
  /** The share that is seen. */
  visible: number;
  /**
   * Set to 63 for a screen and to the count of grid rays that met the subject otherwise; left out
   * when the sight was refused before sampling.
   */
  gridHits?: number;
}

/** The nearest hit on the way from one eye to a point. */
type Sight = (point: Vector3) => number | undefined;

const GRID = 7;
const MIN_GRID_HITS = 3;
/**
 * A floor as well as the default: a subject's own minimum counts from 0.6 up to 1.
 */
const MIN_VISIBLE = 0.6;
/** What lies this close in front of a surface doesn't hide it; metres. */
const SURFACE_SLACK = 0.02;
const SCREEN_SLACK = 0.005;

export const unseen = (reason: string): SightResult => ({ clear: false, reason, visible: 0 });

/**
 * The local box is computed once and kept on the geometry, so it is copied before the transform.
 * The result is aligned to the world axes and may be larger than the mesh, which suits a first,
 * coarse test.
 */
export function worldBox({ geometry, matrixWorld }: Mesh): Box3 {
  if (!geometry.boundingBox) geometry.computeBoundingBox();
  return new Box3().copy(geometry.boundingBox!).applyMatrix4(matrixWorld);
}

/**
 * Boxes are taken once for all points asked of the returned function, so meshes and eye must stay
 * put while it is in use. Subject and room are each given their own sight, and comparing the two
 * distances tells whether something else stands in front.
 */
function sightOver({ queries, drawMeshes }: CameraGeometry, eye: Vector3, meshes: Mesh[]): Sight {
  const blockers = meshes.map((mesh) => ({
    mesh,
    box: worldBox(mesh),
    // Props are no part of the room's geometry.
    id: drawMeshes.includes(mesh) ? cameraNodeId(mesh) : undefined,
  }));
  const [ray, entry, caster] = [new Ray(eye), new Vector3(), new Raycaster()];
  return (point) => {
    // The length must be read before the direction is normalised; it also caps the raycaster, so
    // nothing beyond the point counts.
    const length = ray.direction.subVectors(point, eye).length();
    ray.direction.normalize();
    caster.ray.copy(ray);
    caster.far = length;
    let nearest: number | undefined;
    for (const { mesh, box, id } of blockers) {
      // The reach shrinks with each nearer hit, so boxes that begin behind it are skipped without
      // a triangle test.
      const reach = (nearest ?? length) + 1e-6;
      const isNear = ray.intersectBox(box, entry) && entry.distanceTo(eye) <= reach;
      // For an eye inside a box the ray meets the box where it leaves, perhaps beyond the reach,
      // so such a box must be tested all the same.
      if (!isNear && !box.containsPoint(eye)) continue;
      const hit = id
        ? queries.rayDistance(eye, point, id)
        : caster.intersectObject(mesh, false).at(0)?.distance;
      if (typeof hit === "number" && hit < reach) nearest = hit;
    }
    return nearest;
  };
}

/**
 * A point behind the eye projects to a depth above 1, though its x and y may look as if they were
 * in view.
 */
const isInDepth = ({ z }: Vector3) => z > -1 && z < 1;

function screenSight(
  surface: VisibilitySurface,
  isSeen: (point: Vector3) => boolean,
  view?: PerspectiveCamera,
): SightResult {
  const { viewport, corners, points } = surface;
  // The share below divides by the full grid, so a surface with another number of points can't be
  // judged.
  const isProven = surface.source === SCREEN_SOURCE && points.length === SCREEN_POINTS;
  if (!isProven || !points.every(validPoint)) return unseen("screen-unverified");
  if (view && viewport) {
    const { minX, maxX, minY, maxY } = viewport;
    const free = new Box3(new Vector3(minX, minY, -1), new Vector3(maxX, maxY, 1));
    // Framing is checked at the corners, not at the sample points, which stop short of the
    // screen's edges.
    const fits = corners.every((corner) => free.containsPoint(corner.clone().project(view)));
    if (!fits) return unseen("screen-outside-free-viewport");
  }
  // With a minimum of 0.85, 54 of the 63 points must be seen: 53 give 0.841 and fail, 54 give
  // 0.857.
  const visible = points.filter(isSeen).length / SCREEN_POINTS;
  const clear = visible >= surface.minVisible;
  return { clear, reason: clear ? undefined : "screen-obscured", visible, gridHits: SCREEN_POINTS };
}

/** The far ends of rays through a grid on the subject's rectangle in the view. */
function gridEnds(subject: CameraSubject, eye: Vector3, view: PerspectiveCamera): Vector3[] {
  const onScreen = subject.points.map((point) => new Vector2().copy(point.clone().project(view)));
  const screen = new Box2(new Vector2(-1, -1), new Vector2(1, 1));
  // Clipped to the view, so that rays aren't spent on what is out of frame; a subject wholly
  // outside leaves an empty box and no grid.
  const area = new Box2().setFromPoints(onScreen).intersect(screen);
  if (area.isEmpty()) return [];
  const size = area.getSize(new Vector2());
  // Rays have to end behind the subject to meet its surface. At 3 m from the centre with a
  // diagonal of 1 m, they run 4.3 m.
  const reach =
    eye.distanceTo(subject.center) + subject.bounds.getSize(new Vector3()).length() + 0.3;
  // Rays pass through cell centres, never the rim. Cell 10 is column 3, row 1: 0.5 of the width
  // and 1.5 / 7 = 0.214 of the height.
  return Array.from({ length: GRID * GRID }, (_, cell) => {
    const x = area.min.x + (((cell % GRID) + 0.5) / GRID) * size.x;
    const y = area.min.y + ((Math.floor(cell / GRID) + 0.5) / GRID) * size.y;
    return new Vector3(x, y, 0.5).unproject(view).sub(eye).setLength(reach).add(eye);
  });
}

/** Call it inside a batch of the geometry, with a `view` that stands at the eye. */
export function targetSight(
  geometry: CameraGeometry,
  eye: Vector3,
  subject: CameraSubject,
  view: PerspectiveCamera | undefined,
  { cutaway }: Pick<CameraRoom, "cutaway">,
): SightResult {
  const { nodes, witnesses, visibilitySurface, minimumVisible = MIN_VISIBLE } = subject;
  if (!nodes.length || !witnesses.length) return unseen("target-unverified");
  // The same rule picks both the subject's meshes and the blockers, so a wall that is cut away
  // from this eye hides nothing.
  const isShown = (mesh: Mesh) => isShownFrom(sourceOf(mesh), eye, cutaway);
  const sources = nodes.filter(isShown);
  if (!sources.length) return unseen("target-not-rendered");
  const rendered = sightOver(geometry, eye, geometry.drawMeshes.filter(isShown));
  // No hit at all counts as free. The subject may itself be among the meshes drawn, hence the
  // slack that callers take off the distance.
  const isFree = (point: Vector3, distance: number) => (rendered(point) ?? distance) >= distance;
  if (visibilitySurface) {
    if (!sources.includes(visibilitySurface.node)) return unseen("screen-unverified");
    const isSeen = (point: Vector3) => isFree(point, point.distanceTo(eye) - SCREEN_SLACK);
    return screenSight(visibilitySurface, isSeen, view);
  }

  const own = sightOver(geometry, eye, sources.flatMap(physicalMeshes));
  // Rays that miss the subject are dropped, so gaps in its outline don't count against it. If 20
  // of 49 rays meet it and 12 of those are free, the share is 0.6, just enough.
  const grid = (view ? gridEnds(subject, eye, view) : []).flatMap((end) => {
    const hit = own(end);
    return hit === undefined ? [] : [isFree(end, hit - SURFACE_SLACK)];
  });
  // The distance is to the subject's first surface towards the witness, so a witness on its far
  // side isn't hidden by the subject itself.
  const isWitnessed = (point: Vector3) =>
    isFree(point, (own(point) ?? point.distanceTo(eye)) - SURFACE_SLACK);
  // Without a view, or with a subject too small or thin for three hits, the witnesses decide.
  // There is at least one, so the share never divides by zero.
  const samples = grid.length >= MIN_GRID_HITS ? grid : witnesses.map(isWitnessed);
  const visible = samples.filter(Boolean).length / samples.length;
  const isStricter = minimumVisible >= MIN_VISIBLE && minimumVisible <= 1;
  const clear = visible >= (isStricter ? minimumVisible : MIN_VISIBLE);
  return { clear, reason: clear ? undefined : "target-obscured", visible, gridHits: grid.length };
}

/** Whether the subject's centre and all its framing points are in the view. */
export function subjectFrame(
  view: PerspectiveCamera,
  { center, points }: Pick<CameraSubject, "center" | "points">,
): boolean {
  // Projection reads the inverse of the camera's world matrix, which this brings up to date.
  view.updateMatrixWorld();
  const seen = new Vector3();
  // The depth test must come first, as it fills the shared vector that the edge test reads.
  const isWithin = (point: Vector3, edge: number) =>
    isInDepth(seen.copy(point).project(view)) &&
    Math.max(Math.abs(seen.x), Math.abs(seen.y)) <= edge;
  return isWithin(center, 1) && points.every((point) => isWithin(point, 1.02));
}
