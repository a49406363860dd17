import { type InstancedMesh, Matrix4, type Object3D, type PerspectiveCamera, Vector3 } from "three";
import { isShownUnder } from "../../geometry/room-meshes.ts";
import type { FurnitureAction } from "../world/furniture-action.ts";
import { aboveBounds } from "../world/furniture-target.ts";
import type { FurnitureWorld } from "../world/furniture-world.ts";
import { isAttachedTo, isBounds, onlyStoryObject } from "../world/room-proofs.ts";
import { type DotEntry, dotKey } from "./dot-entry.ts";
import type { Marker } from "./marker-density.ts";

export interface DotWorld extends Pick<FurnitureWorld, "root" | "model" | "storyObjects"> {
  /** A chair that can be pulled out, and where it stood. */
  movable?: Object3D | { position: Vector3 };
  propInitial?: Vector3;
}

/** The layer's size, and the box of the canvas within it; CSS pixels. */
export interface DotArea {
  width: number;
  height: number;
  canvas: { x: number; y: number; width: number; height: number };
}

export interface MarkerCandidate extends Marker {
  entry: DotEntry;
  x: number;
  y: number;
}

const EDGE_MARGIN = 4;
const LEGACY_LIFT = 0.06;
/** Half of a head, metres, and half of a dot with its glow, CSS pixels. */
const FACE_RADIUS = 0.15;
const DOT_RADIUS = 11;

const point = new Vector3();
const instanceFrame = new Matrix4();

function measureArea(layer: HTMLElement, surface?: HTMLElement): DotArea | undefined {
  const { clientWidth: width, clientHeight: height } = layer;
  if (!width || !height) return undefined;
  if (!surface) return { width, height, canvas: { x: 0, y: 0, width, height } };
  const [own, drawn] = [layer.getBoundingClientRect(), surface.getBoundingClientRect()];
  if (!own.width || !own.height || !drawn.width || !drawn.height) return undefined;
  const [scaleX, scaleY] = [width / own.width, height / own.height];
  const [x, y] = [(drawn.left - own.left) * scaleX, (drawn.top - own.top) * scaleY];
  return {
    width,
    height,
    canvas: { x, y, width: drawn.width * scaleX, height: drawn.height * scaleY },
  };
}

/**
 * What answers the layer's area. Measuring makes the browser restyle the page in mid-frame, so it is done
 * only after a resize; a canvas that moves within the layer is measured every time.
 */
export function watchArea(
  layer: HTMLElement,
  surface: HTMLElement | undefined,
  signal: AbortSignal,
) {
  let area: DotArea | undefined;
  function forget() {
    area = undefined;
  }
  const sizes = new ResizeObserver(forget);
  sizes.observe(layer);
  signal.addEventListener("abort", () => sizes.disconnect());
  layer.ownerDocument.defaultView?.addEventListener("resize", forget, { signal });
  return () => {
    if (!area || surface) area = measureArea(layer, surface);
    return area;
  };
}

/** So a dot on a wall goes when the cut-away takes the wall. */
function isSourceShown(
  entry: DotEntry,
  { evidence, anchorNode }: FurnitureAction,
  model: Object3D,
) {
  if (!evidence?.node) return true;
  if (!anchorNode && (entry.source?.name !== evidence.node || !isAttachedTo(entry.source, model))) {
    entry.source = model.getObjectByName(evidence.node);
  }
  return isShownUnder(anchorNode ?? entry.source ?? null, model);
}

function readTargetPoint({
  worldPosition,
  anchorNode,
  anchorLocal,
  anchorInstance,
}: FurnitureAction) {
  if (!anchorNode || !anchorLocal) return point.fromArray(worldPosition);
  point.fromArray(anchorLocal);
  const instanced = anchorNode as InstancedMesh;
  if (instanced.isInstancedMesh && anchorInstance !== undefined) {
    if (anchorInstance < 0 || anchorInstance >= instanced.count) return undefined;
    instanced.getMatrixAt(anchorInstance, instanceFrame);
    point.applyMatrix4(instanceFrame);
  }
  return anchorNode.localToWorld(point);
}

function readLegacyPoint({ sourceInstance = -1 }: DotEntry, world: DotWorld) {
  const bounds = onlyStoryObject(world, sourceInstance)?.bounds;
  return isBounds(bounds) ? point.fromArray(aboveBounds(bounds, LEGACY_LIFT)) : undefined;
}

/** In the world; the vector is reused. Without a target it is the top of the kind's own object. */
function anchorPoint(entry: DotEntry, target: FurnitureAction | undefined, world: DotWorld) {
  if (target && !isSourceShown(entry, target, world.model)) return undefined;
  const anchor = target ? readTargetPoint(target) : readLegacyPoint(entry, world);
  const { movable, propInitial } = world;
  const follows = entry.kind === "chair" && (!target || target.followMovable);
  if (!anchor || !follows || !movable || !propInitial) {
    return target ? anchor : anchor?.applyMatrix4(world.root.matrixWorld);
  }
  anchor.sub(propInitial);
  return "isObject3D" in movable ? movable.localToWorld(anchor) : anchor.add(movable.position);
}

interface DotView {
  world: DotWorld;
  camera: PerspectiveCamera;
  area: DotArea;
  face: FaceInLayer | undefined;
  usesFurniture?(target: FurnitureAction): boolean;
}

/** CSS pixels of the layer. */
interface FaceInLayer {
  x: number;
  y: number;
  /** Nearer than that to its middle a dot touches it. */
  reach: number;
}

/** In the layer's CSS pixels, from normalized device coordinates. */
const inLayer = ({ x, y }: Vector3, { canvas }: DotArea) => ({
  x: canvas.x + ((x + 1) * canvas.width) / 2,
  y: canvas.y + ((1 - y) * canvas.height) / 2,
});

export function faceInLayer(
  face: Vector3 | undefined,
  camera: PerspectiveCamera,
  area: DotArea,
): FaceInLayer | undefined {
  const depth = face ? -face.applyMatrix4(camera.matrixWorldInverse).z : 0;
  if (!face || depth <= camera.near) return undefined;
  const pixels = (camera.projectionMatrix.elements[5] * area.canvas.height) / 2 / depth;
  const middle = inLayer(face.applyMatrix4(camera.projectionMatrix), area);
  return { ...middle, reach: FACE_RADIUS * pixels + DOT_RADIUS };
}

/** Whether the whole button lies in the layer. */
const fits = (
  { buttonWidth, buttonHeight }: DotEntry,
  { x, y }: { x: number; y: number },
  { width, height }: DotArea,
) =>
  Math.min(x, width - x) >= buttonWidth / 2 + EDGE_MARGIN &&
  Math.min(y, height - y) >= buttonHeight / 2 + EDGE_MARGIN;

/** Moves a dot off the face of whoever uses its furniture, to the side on which it first was if it fits there. */
function besideFace(
  entry: DotEntry,
  at: { x: number; y: number },
  target: FurnitureAction | undefined,
  { area, face, usesFurniture }: DotView,
) {
  const aside = face ? Math.sqrt(face.reach ** 2 - (at.y - face.y) ** 2) : 0;
  if (face && target && Math.abs(at.x - face.x) < aside && usesFurniture?.(target)) {
    const beside = (side: 1 | -1) => ({ x: face.x + side * aside, y: at.y });
    entry.side ??= at.x < face.x ? -1 : 1;
    if (!fits(entry, beside(entry.side), area)) entry.side = entry.side === 1 ? -1 : 1;
    return beside(entry.side);
  }
  entry.side = undefined;
  return at;
}

/** Nothing when the dot can't stand honestly on its furniture: it is never moved inwards. */
export function projectDot(
  entry: DotEntry,
  target: FurnitureAction | undefined,
  view: DotView,
): MarkerCandidate | undefined {
  const { world, camera, area } = view;
  const anchor = anchorPoint(entry, target, world);
  if (!anchor) return undefined;
  const worldPosition = anchor.toArray();
  if (anchor.applyMatrix4(camera.matrixWorldInverse).z >= -camera.near) return undefined;
  const seen = anchor.applyMatrix4(camera.projectionMatrix);
  if (!(Math.max(Math.abs(seen.x), Math.abs(seen.y), Math.abs(seen.z)) <= 1)) return undefined;
  const at = besideFace(entry, inLayer(seen, area), target, view);
  if (!fits(entry, at, area)) return undefined;
  return { entry, kind: entry.kind, key: dotKey(entry), worldPosition, ...at };
}
