import type { Box3, Object3D } from "three";
import type { CameraShot } from "../camera/camera-shot.ts";
import type { ClosePrompt, ObjectViewPhase, PanelFacts } from "../panel/panel-records.ts";
import type { FurnitureAction } from "../world/furniture-action.ts";

/** Lets the resident get up; false when it can't now. */
export type CommandExit = () => boolean;

/** Photos that an open album still had to take in when the GPU was lost, one list for each choice. */
export interface LeftPhotos {
  readonly viewer: string | undefined;
  readonly choices: File[][];
}

/**
 * The content of one opened action. The object view owns the camera and calls, in this order: `enter`,
 * `ready(true)` once the camera has arrived, `ready(false)` and `finish` (or `abort` in place of
 * both), and `release`.
 */
export interface ObjectSessionAdapter {
  readonly action: FurnitureAction;
  /** False refuses the view. */
  enter(): boolean;
  /** Whether the content may be operated. */
  ready(value: boolean): void;
  /** The visitor asks to leave; false or an error keeps the view open. */
  finish(): boolean | Promise<boolean>;
  /** The view ends without asking. */
  abort(): unknown;
  release(): void;

  /** Best first. Without it the camera looks at the action's `frame`. */
  shots?(aspect: number): readonly CameraShot[] | undefined;
  /** What must be seen; without it, the meshes of the action's piece of furniture. */
  cameraSubjectNodes?(): readonly Object3D[] | undefined;
  cameraSubjectBounds?(): Box3 | undefined;
  /** In every frame, before and after the camera moves; seconds. */
  beforeUpdate?(): void;
  update?(dt: number, phase: ObjectViewPhase): void;
  /** Holds the idle orbit and the departure. */
  busy?(): boolean;
  /** Something has covered the room, or has gone again. */
  suspend?(value: boolean): void;
  panelState?(): PanelFacts;
  closePrompt?(): ClosePrompt | undefined;
  /** Of an album that goes with a lost GPU, and not by the visitor's will: it opens again, and adopts them. */
  leftPhotos?(): LeftPhotos | undefined;
  adoptPhotos?(left: LeftPhotos | undefined): void;

  /** These belong to a command for the resident, which is framed only at contact. */
  readonly focusAfterContact?: boolean;
  /** The resident has arrived, and was measured for its picture. */
  readonly hasContactFocus?: boolean;
  readonly canHandover?: boolean;
  captureCommandExit?(): CommandExit | undefined;
  adoptCommandExit?(exit: CommandExit | undefined): void;
}
