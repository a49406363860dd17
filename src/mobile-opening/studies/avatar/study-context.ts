import type { Box3, Camera, Object3D, Scene, WebGLRenderer } from "three";
import type { LightingBlendState } from "../../scene/light/lighting.ts";

export interface AvatarStudyContext {
  scene: Scene;
  root: Object3D | undefined;
  renderer: WebGLRenderer;
  camera: Camera;
  bounds: Box3 | undefined;
  roomId: string | undefined;
  /** A product panel is open, or the roaming view takes over. */
  blocked: boolean;
  /** The room's baked light, and its place on the axis from day (0) to night (2). */
  lighting?: LightingBlendState;
  lightPosition?: number;
}

/** What a frame holds: the room alone, the person in its light, or that with the illustration style. */
export type RenderMode = "room" | "lit" | "illustrated";
