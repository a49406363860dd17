import type { Object3D, Vector3 } from "three";
import type { EnvironmentEffect } from "../../../presence/commands/environment-effect.ts";
import type { CameraShot } from "../../camera/camera-shot.ts";
import type { FurnitureAction } from "../../world/furniture-action.ts";

/** What the resident's hand does to a lamp. It is good for one touch, and only while nothing changes. */
export interface LampTouchAction extends EnvironmentEffect {
  id: string;
  kind: "lamp-base-touch";
  roomRoot: Object3D;
  evidence: { source: string; contact: string; physicalSwitch: false; modelSha256: string };
  target(): { point: Vector3; normal: Vector3; node: Object3D } | undefined;
}

export interface LampController {
  readonly available: boolean;
  /** Its name identifies the lamp. */
  readonly root: Object3D;
  readonly action: FurnitureAction;
  readonly actions: readonly FurnitureAction[];
  /** 0 to 1. */
  readonly level: number;
  setLevel(value: number): boolean;
  /** A paused lamp shows as off, and keeps its level. */
  pause(value: boolean): void;
  /** Holds the lamp against the live scene; false once it can't be used any more. */
  sync(): boolean;
  snapshot(): { available: boolean; level: number; on: boolean };
  cameraSubjectNodes(): Object3D[] | undefined;
  cameraShots(aspect: number): CameraShot[] | undefined;
  sourcePosition(): Vector3 | undefined;
  createTouchAction?(level: number): LampTouchAction | undefined;
  dispose(): void;
}
