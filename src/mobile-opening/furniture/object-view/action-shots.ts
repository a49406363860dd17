/** How a camera looks at an action that brings no shots of its own. */
import { type Object3D, Vector3 } from "three";
import { type CameraShot, validPoint } from "../camera/camera-shot.ts";
import { type CameraSubject, sampleCameraSubject } from "../camera/camera-subject.ts";
import { fitShot } from "../camera/fitted-shot.ts";
import type { FurnitureAction } from "../world/furniture-action.ts";
import type { FurnitureWorld } from "../world/furniture-world.ts";
import type { ObjectSessionAdapter } from "./object-session-adapter.ts";

/** Kinds that have one face, of which the first are a mere patch of their mesh. */
const PATCHES = ["photo", "graffiti"];
const SCREENS = ["computer", "digital-album"];
const FACES = [...PATCHES, ...SCREENS, "curtain", "original-board"];

/** Radians off the viewing normal, in the order in which they are tried. */
const AROUND_A_FACE = [0, 0.35, -0.35, 0.6, -0.6];
const ALL_AROUND = [0.35, -0.35, 1, -1, 1.7, -1.7, 2.4, -2.4, Math.PI];

export function actionViewingNormal({ frame }: FurnitureAction): Vector3 | undefined {
  const normal = validPoint(frame?.normal);
  return normal && normal.lengthSq() > 1e-8 ? normal.normalize() : undefined;
}

/** The default normal of a box is no front, and must not hold the orbit. */
export const actionOrbitAxis = (action: FurnitureAction) =>
  FACES.includes(action.kind) ? actionViewingNormal(action) : undefined;

export function objectSessionShots(action: FurnitureAction, aspect: number): CameraShot[] {
  const normal = actionViewingNormal(action);
  if (!normal || !action.frame) return [];
  const { center, width, height } = action.frame;
  const target = new Vector3(...center);
  const reach = new Vector3(width / 2, height / 2, width / 2);
  const points = action.subjectPoints?.map((point) => new Vector3(...point)) ?? [
    target.clone().sub(reach),
    target.clone().add(reach),
  ];
  const isFlat = normal.y > 0.7;
  const isFace = !isFlat && FACES.includes(action.kind);
  const rises = isFlat ? [0.95, 1.25] : isFace ? [0.08, 0.4] : [0.4, 0.85];
  const front = Math.atan2(normal.x, normal.z);
  return rises.flatMap((rise) =>
    (isFace ? AROUND_A_FACE : ALL_AROUND).map((turn) =>
      fitShot(points, target, { yaw: front + turn, rise, aspect }),
    ),
  );
}

/** The action with its frame moved onto what was really sampled. */
export function framedAction(
  action: FurnitureAction,
  subject: CameraSubject | undefined,
): FurnitureAction {
  if (!subject || !action.frame) return action;
  const center = subject.center.toArray();
  const { x: width, y: height } = subject.bounds.getSize(new Vector3());
  const subjectPoints = subject.points.map((point) => point.toArray());
  return {
    ...action,
    worldPosition: center,
    frame: { ...action.frame, center, width, height },
    subjectPoints,
  };
}

function furnitureNodes(action: FurnitureAction, world: FurnitureWorld): readonly Object3D[] {
  const item = world.furniture.find(({ key }) => key === String(action.sourceInstance));
  const named = action.evidence?.node && world.model.getObjectByName(action.evidence.node);
  return item?.nodes ?? (named ? [named] : []);
}

export function cameraSubjectForAction(
  adapter: Pick<ObjectSessionAdapter, "action" | "cameraSubjectNodes" | "cameraSubjectBounds">,
  world: FurnitureWorld,
): CameraSubject | undefined {
  const { action } = adapter;
  const own = adapter.cameraSubjectNodes?.();
  const subject = sampleCameraSubject(own?.length ? own : furnitureNodes(action, world), {
    patch: PATCHES.includes(action.kind) ? action.frame : undefined,
    screenFacing: SCREENS.includes(action.kind) ? actionViewingNormal(action) : undefined,
    bounds: adapter.cameraSubjectBounds?.(),
  });
  return subject && { ...subject, viewingNormal: actionOrbitAxis(action) };
}
