/** Opening an action, and handing an open command of the resident over to another. */
import { Vector3 } from "three";
import { type CameraPose, poseAt } from "../camera/camera-pose.ts";
import { type CameraShot, isValidFov, shotEye, shotTarget } from "../camera/camera-shot.ts";
import type { PanelError } from "../panel/panel-records.ts";
import { errorText } from "../panel/panel-status.ts";
import type { FurnitureAction } from "../world/furniture-action.ts";
import { cameraSubjectForAction } from "./action-shots.ts";
import type { ObjectSessionAdapter } from "./object-session-adapter.ts";
import { planFocus } from "./view-focus.ts";
import {
  canEnter,
  dropCover,
  enterPhase,
  isActorFurnitureCommand,
  isInWorld,
  isSuspended,
  type ObjectView,
  type ObjectViewOptions,
  type OpenAction,
  stopFlight,
} from "./view-state.ts";

function homeShotOf({ getHomeShot }: ObjectViewOptions): CameraShot {
  try {
    return getHomeShot?.() ?? {};
  } catch {
    return {};
  }
}

/** Without a sound shot, home is where the camera stands. */
function captureHome(options: ObjectViewOptions): CameraPose {
  const { camera } = options;
  const shot = homeShotOf(options);
  const [eye, target, fov] = [shotEye(shot), shotTarget(shot), shot.fov ?? camera.fov];
  if (eye && target && eye.distanceToSquared(target) > 1e-8 && isValidFov(fov))
    return poseAt(eye, target, fov);
  const ahead = camera.getWorldDirection(new Vector3()).add(camera.position);
  return {
    eye: camera.position.clone(),
    target: ahead,
    quaternion: camera.quaternion.clone(),
    fov: camera.fov,
  };
}

function begin(
  view: ObjectView,
  adapter: ObjectSessionAdapter,
  kept: Pick<OpenAction, "world" | "owner" | "home">,
) {
  const { world, owner, home } = kept;
  const subject = cameraSubjectForAction(adapter, world);
  const awaitingContact = adapter.focusAfterContact === true;
  const { aspect } = view.options.camera;
  const open: OpenAction = {
    adapter,
    world,
    owner,
    home,
    subject,
    aspect,
    awaitingContact,
    returnClock: 0,
  };
  view.open = open;
  view.phase = awaitingContact ? "viewing" : "entering";
  view.focus = { status: "idle", attempts: [] };
  dropCover(view);
  stopFlight(view);
  view.orbit.start(subject);
  view.options.onOwnership?.(true, adapter.action);
  // The home may have resized the view, and has set the clipping under which shots are tested.
  open.aspect = view.options.camera.aspect;
  if (!awaitingContact) planFocus(view, open);
  enterPhase(view, open, view.phase, awaitingContact);
  // Also at a hand-over: the dot that had the focus has just gone.
  const { back, focus, panel } = view.options.elements;
  (back ?? focus ?? panel).focus({ preventScroll: true });
}

export function openAction(view: ObjectView, kind: string, id: string): boolean {
  const { options } = view;
  if (view.disposed || view.open || !canEnter(view)) return false;
  const [adapter, world] = [options.resolve(kind, id), options.getWorld()];
  if (!adapter?.action || !world || adapter.enter() === false) return false;
  begin(view, adapter, { world, owner: {}, home: captureHome(options) });
  return true;
}

const isResidents = ({ focusAfterContact, action }: ObjectSessionAdapter) =>
  focusAfterContact === true && isActorFurnitureCommand(action);

const mayAct = (view: ObjectView) => canEnter(view) && !isSuspended(view) && isInWorld(view);

/** Whether the open command may hand over: at all, or to this action. */
export function canSwitchCommand(view: ObjectView, action?: FurnitureAction): boolean {
  const { open } = view;
  if (!open || view.phase !== "viewing" || !isResidents(open.adapter) || !mayAct(view))
    return false;
  const { adapter } = open;
  const isMoving = view.cover || view.travel.active || open.refocusing || view.orbit.inputActive;
  if (isMoving || open.manualEntryReady || adapter.busy?.() || adapter.canHandover !== true)
    return false;
  return (
    !action || (isActorFurnitureCommand(action) && action.anchorKey !== adapter.action.anchorKey)
  );
}

function admits(view: ObjectView, open: OpenAction, candidate: ObjectSessionAdapter): boolean {
  if (!isResidents(candidate) || !canSwitchCommand(view, candidate.action)) return false;
  try {
    return candidate.enter() !== false && view.open === open && mayAct(view);
  } catch (error) {
    view.options.onError?.(errorText(error as PanelError) || "暂时无法切换");
    return false;
  }
}

/** The resident stays at its furniture until the new command replaces the old one. */
export function switchCommand(view: ObjectView, kind: string, id: string): boolean {
  const { open } = view;
  const candidate = canSwitchCommand(view) ? view.options.resolve(kind, id) : undefined;
  if (!open || !candidate || candidate === open.adapter) return false;
  if (!admits(view, open, candidate)) {
    candidate.release();
    return false;
  }
  const exit = open.adapter.captureCommandExit?.();
  open.adapter.ready(false);
  open.adapter.release();
  candidate.adoptCommandExit?.(exit);
  begin(view, candidate, open);
  return true;
}
