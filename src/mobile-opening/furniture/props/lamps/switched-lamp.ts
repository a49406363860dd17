import type { Object3D, Vector3 } from "three";
import { clamp } from "../../../../lib/numbers.ts";
import type { CameraShot } from "../../camera/camera-shot.ts";
import type { FurnitureAction } from "../../world/furniture-action.ts";
import type { LampController } from "./lamp-controller.ts";

/** What the two kinds of lamp differ in. */
export interface LampBody {
  root: Object3D;
  action: FurnitureAction;
  subject: Object3D[];
  /** Whether it is still what it was built as. May refresh itself from the scene. */
  isIntact(): boolean;
  isShown(): boolean;
  glow(level: number): void;
  shots(aspect: number): CameraShot[];
  source(): Vector3;
  dispose(): void;
}

/** The level of a lamp, and all that keeps it from showing. */
export class SwitchedLamp implements LampController {
  readonly root: Object3D;
  readonly action: FurnitureAction;
  /** Grows with every change of the level. */
  protected revision = 0;
  protected paused = false;
  readonly #body: LampBody;
  #level = 0;
  #state: "usable" | "invalid" | "disposed" = "usable";

  constructor(body: LampBody, initialLevel: number) {
    this.#body = body;
    this.root = body.root;
    this.action = body.action;
    this.setLevel(initialLevel);
    this.sync();
  }

  get available() {
    return this.#state === "usable";
  }

  get actions() {
    return this.available ? [this.action] : [];
  }

  get level() {
    return this.#level;
  }

  setLevel(value: number): boolean {
    if (!Number.isFinite(value) || !this.available) return false;
    this.#level = clamp(value, 0, 1);
    this.revision += 1;
    this.#body.glow(this.shownLevel);
    return true;
  }

  pause(value: boolean): void {
    if (value === this.paused) return;
    this.paused = value;
    this.revision += 1;
    this.#body.glow(this.shownLevel);
  }

  sync(): boolean {
    if (this.available && !this.#body.isIntact()) this.#state = "invalid";
    this.#body.glow(this.shownLevel);
    return this.available;
  }

  snapshot() {
    return { available: this.available, level: this.#level, on: this.shownLevel > 0 };
  }

  cameraSubjectNodes() {
    return this.#isSeen ? this.#body.subject : undefined;
  }

  cameraShots(aspect: number) {
    return this.#isSeen ? this.#body.shots(aspect) : undefined;
  }

  sourcePosition() {
    return this.available ? this.#body.source() : undefined;
  }

  dispose(): void {
    if (this.#state === "disposed") return;
    this.#state = "disposed";
    this.#body.glow(0);
    this.#body.dispose();
  }

  protected get shownLevel() {
    return this.#isSeen && !this.paused ? this.#level : 0;
  }

  get #isSeen() {
    return this.available && this.#body.isShown();
  }
}
