import { MathUtils, type Mesh, Raycaster, Vector3 } from "three";
import type { Triple } from "../../../lib/numbers.ts";
import { UP } from "../../body/standing.ts";
import { roomMeshes } from "../../geometry/room-meshes.ts";
import { PLANAR_PROFILES, type PlanarFocusProfile } from "./calibrated-studio.ts";
import type { ActionFrame, FurnitureAction } from "./furniture-action.ts";
import { boxOf } from "./furniture-target.ts";
import type { FurnitureWorld, PlainBounds } from "./furniture-world.ts";
import {
  boundsWithin,
  isBakedMesh,
  isIdentityRoot,
  isRoomPoint,
  isSolidBounds,
  onlyStoryObject,
} from "./room-proofs.ts";

export interface PlanarFocusShot {
  eye: Triple;
  target: Triple;
  fov: number;
}

/** How far in front of a surface nothing else may stand. */
const PROBE_DISTANCE = 0.7;
const MIN_ALIGNMENT = 0.96;
const BOUNDS_TOLERANCE = 0.003;

const MIN_DISTANCE = 0.35;
const WALL_MARGIN = 0.12;
/** The share of the view that a frame fills. */
const FILL = 0.82;
const FOV = 45;
const MAX_FOV = 68;

/** Walls that the cut-away hides count too: a decoration in front of one must not pass for it. */
function sampleSurface(meshes: Mesh[], surface: Mesh, { frame, samples }: PlanarFocusProfile) {
  const { columns, rows, width = frame.width, height = frame.height, tolerance } = samples;
  const normal = new Vector3(...frame.normal);
  const right = UP.clone().cross(normal);
  const ray = new Raycaster(undefined, normal.clone().negate(), 0, PROBE_DISTANCE + tolerance);
  for (let at = 0; at < columns * rows; at += 1) {
    ray.ray.origin
      .set(...frame.center)
      .addScaledVector(right, ((at % columns) / (columns - 1) - 0.5) * width)
      .addScaledVector(UP, (Math.floor(at / columns) / (rows - 1) - 0.5) * height)
      .addScaledVector(normal, PROBE_DISTANCE);
    const [hit] = ray.intersectObjects(meshes, false);
    if (hit?.object !== surface || Math.abs(hit.distance - PROBE_DISTANCE) > tolerance)
      return false;
    const facing = hit.face?.normal.clone().transformDirection(surface.matrixWorld);
    if (!facing || facing.dot(normal) < MIN_ALIGNMENT) return false;
  }
  return true;
}

function isCatalogued(world: FurnitureWorld, { row, sourceInstance }: PlanarFocusProfile) {
  if (!row) return true;
  const found = onlyStoryObject(world, sourceInstance);
  return (
    (["instanceId", "assetId", "name", "category"] as const).every((k) => found?.[k] === row[k]) &&
    boundsWithin(found?.bounds, row.bounds, BOUNDS_TOLERANCE)
  );
}

function actionOf(profile: PlanarFocusProfile): FurnitureAction {
  const { id, kind, sourceInstance, frame, caption, node, atlas, samples, row } = profile;
  return {
    id,
    kind,
    label: kind === "photo" ? "看挂毯" : "涂鸦",
    sourceInstance,
    sourceInstances: [sourceInstance],
    worldPosition: [...frame.center],
    frame: structuredClone(frame),
    ...(caption && { caption: { ...caption } }),
    evidence: {
      scope: "studio-calibrated-v15",
      node,
      atlas,
      originalTexture: true,
      sampledSurface: true,
      samples: samples.columns * samples.rows,
      ...(row && { instanceId: row.instanceId, assetId: row.assetId }),
      content: profile.content,
    },
  };
}

/**
 * The studio's tapestry and its clear wall, each only when the loaded model proves it ray by ray. Call
 * it once the atlases are bound. Room 1 is the studio's old number; without a `kind` both are tried.
 */
export function getObjectActions(
  world: FurnitureWorld,
  room: string | number | undefined = world.metadata.roomKey,
  kind?: FurnitureAction["kind"],
): FurnitureAction[] {
  const isStudio = (room === "studio" || room === 1) && world.metadata.roomKey === "studio";
  if (!isStudio || !isIdentityRoot(world.root)) return [];
  const meshes = roomMeshes(world.model);
  return PLANAR_PROFILES.filter((profile) => {
    const surface = world.model.getObjectByName(profile.node);
    return (
      (!kind || profile.kind === kind) &&
      isBakedMesh(surface, profile) &&
      isCatalogued(world, profile) &&
      sampleSurface(meshes, surface, profile)
    );
  }).map(actionOf);
}

function isUsableFrame(frame: ActionFrame | undefined): frame is ActionFrame {
  if (!frame || !isRoomPoint(frame.center) || !isRoomPoint(frame.normal)) return false;
  const { width, height, maxDistance = MIN_DISTANCE } = frame;
  const hasSize = [width, height].every((side) => side > 0 && side <= 100);
  return hasSize && Number.isFinite(maxDistance) && maxDistance >= MIN_DISTANCE;
}

/** How far an eye can step back from the frame before it nears a wall. */
function roomInFront(frame: ActionFrame, normal: Vector3, { min, max }: PlainBounds): number {
  const limits = normal.toArray().map((component, axis) => {
    if (Math.abs(component) < 1e-8) return Number.POSITIVE_INFINITY;
    const edge = component > 0 ? max[axis] - WALL_MARGIN : min[axis] + WALL_MARGIN;
    return (edge - frame.center[axis]) / component;
  });
  return Math.min(frame.maxDistance ?? Number.POSITIVE_INFINITY, ...limits);
}

/** The face-on view of an upright frame, from inside the room. Furniture in the way isn't looked for. */
export function planObjectFocus(request: {
  frame: ActionFrame | undefined;
  cameraAspect: number;
  roomBounds: PlainBounds;
}): PlanarFocusShot | undefined {
  const { frame, cameraAspect: aspect, roomBounds } = request;
  if (!isUsableFrame(frame) || !(aspect >= 0.15 && aspect <= 5) || !isSolidBounds(roomBounds))
    return;
  const normal = new Vector3(...frame.normal);
  if (normal.lengthSq() < 1e-8 || Math.abs(normal.y) > 0.02 * normal.length()) return;
  const centre = new Vector3(...frame.center);
  if (!boxOf(roomBounds).expandByScalar(0.02).containsPoint(centre)) return;
  const available = roomInFront(frame, normal.normalize(), roomBounds);
  if (!Number.isFinite(available) || available < MIN_DISTANCE) return;

  const half = Math.max(frame.height, frame.width / aspect) / FILL / 2;
  const wanted = Math.max(MIN_DISTANCE, half / Math.tan(MathUtils.degToRad(FOV / 2)));
  const fov = wanted > available ? MathUtils.radToDeg(2 * Math.atan(half / available)) : FOV;
  const eye = centre.addScaledVector(normal, Math.min(wanted, available));
  if (fov > MAX_FOV || !boxOf(roomBounds).expandByScalar(-0.015).containsPoint(eye)) return;
  return { eye: eye.toArray(), target: [...frame.center], fov };
}
