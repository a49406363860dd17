// Not built yet: the local research view of one character.
import type { Box3, Camera, Object3D, Scene, WebGLRenderer } from "three";

export interface AvatarStudyContext {
  scene: Scene;
  root: Object3D | undefined;
  renderer: WebGLRenderer;
  camera: Camera;
  bounds: Box3 | undefined;
  roomId: string | undefined;
  blocked: boolean;
}

export function createAvatarStudy(_options: { getContext(): AvatarStudyContext; draw(): void }) {
  return { beforeDraw() {}, observeDraw() {}, detach() {} };
}

export type AvatarStudy = ReturnType<typeof createAvatarStudy>;
