import type { Quaternion, Vector3 } from "three";
import { abortError, throwIfAborted, unlessAborted } from "../../../lib/abort.ts";
import type { CompanionFocusContext } from "../../presence/presence-context.ts";
import {
  type CameraOwner,
  cameraOwner,
  type ReadyContext,
  sameCameraOwner,
} from "./ambient-context.ts";
import type { CameraDirector } from "./camera/camera-director.ts";
import type { CompanionFocus } from "./companion/companion-focus.ts";
import type { AmbientRequest } from "./companion/focus-records.ts";
import type { AmbientShot } from "./shots/ambient-shot.ts";

/** Ends an entry with its message, a source text, for the visitor. */
export class Refusal extends Error {}

/** One stay in the ambient mode, from its request through its planning to its exit. */
export class Stay {
  readonly life = new AbortController();
  /** Shared with the motion, so that a replaced entry shows in the next frame. */
  shots: AmbientShot[] = [];
  /** The plain view from the floor point that the shots were planned from. */
  view: Pick<AmbientShot, "eye" | "look"> | undefined;
  focus: CompanionFocus | undefined;
  /** Present from the moment the planning is over. */
  director: CameraDirector | undefined;
  focusedBefore: Element | null = null;
  readonly #owner: CameraOwner;
  #camera: { position: Vector3; rotation: Quaternion; fov: number } | undefined;

  constructor(
    readonly request: AmbientRequest,
    /** The room as it was at the request. */
    readonly context: ReadyContext,
    readonly getContext: () => CompanionFocusContext,
  ) {
    const { focus, interaction } = request;
    const ofResident = !interaction || (Boolean(interaction.person) && !interaction.current);
    this.#owner = cameraOwner(context, focus !== undefined && ofResident);
  }

  ownerIsCurrent(context = this.getContext()): boolean {
    return sameCameraOwner(this.#owner, context);
  }

  /** The room is still the same and ready, and whoever is looked at is still there. */
  current(): boolean {
    const context = this.getContext();
    return (
      this.ownerIsCurrent(context) &&
      context.ready &&
      (this.focus?.targetIsCurrent(context) ?? true)
    );
  }

  /** Throws an abort error once the stay has ended or lost its room. */
  check(): void {
    throwIfAborted(this.life.signal);
    if (!this.current()) throw abortError();
  }

  /** The work's result, unless the stay ends first. */
  async wait<T>(work: Promise<T>): Promise<T> {
    const result = await unlessAborted(work, this.life.signal);
    this.check();
    return result;
  }

  /** Remembers the camera and the keyboard's place, the first time. */
  save(): void {
    if (this.#camera) return;
    const { position, quaternion, fov } = this.context.camera;
    this.#camera = { position: position.clone(), rotation: quaternion.clone(), fov };
    this.focusedBefore = document.activeElement;
  }

  /** False when nothing was saved, or the camera is another room's by now. */
  restoreCamera(): boolean {
    const context = this.getContext();
    if (!this.#camera || !context.ready || !this.ownerIsCurrent(context)) return false;
    const { camera } = this.context;
    camera.position.copy(this.#camera.position);
    camera.quaternion.copy(this.#camera.rotation);
    camera.fov = this.#camera.fov;
    camera.updateProjectionMatrix();
    return true;
  }
}
