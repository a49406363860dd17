import { Group } from "three";
import { clamp } from "../../../../lib/numbers.ts";
import { isRecord } from "../../../../lib/strict-records.ts";
import { isShownUnder, markRoomProp } from "../../../geometry/room-meshes.ts";
import type { FurnitureAction } from "../../world/furniture-action.ts";
import { parseStored, type RecordStorage } from "../guarded-record.ts";
import { CLOTH_VERTICES, createCurtainCloth, HANGING, WIND_AMPLITUDE } from "./curtain-cloth.ts";
import { type CurtainWorld, HEADER, verifyWindow, WINDOW } from "./curtain-window.ts";

const NAME = "home-linen-curtain";
const KEY = "marquil-curtain-v1:studio-window-1118";
const RECORD = { version: 1, roomKey: "studio", sourceInstance: WINDOW.sourceInstance };
const MAX_LENGTH = 1024;
const UNREADABLE = "窗帘状态暂时无法读取，原记录保留";
export const WIND_FRAMES_PER_SECOND = 20;

export interface HomeCurtainOptions {
  world: CurtainWorld;
  /** Without it the curtain remembers nothing. */
  storage?: RecordStorage;
  onChange?(snapshot: ReturnType<HomeCurtain["snapshot"]>): void;
  onError?(message: string): void;
}

function curtainAction(targetOpen: number): FurnitureAction {
  const { sourceInstance, node, atlas } = WINDOW;
  return {
    id: "studio-window-linen-1118",
    kind: "curtain",
    label: targetOpen > 0.5 ? "合上纱帘" : "拉开纱帘",
    sourceInstance,
    sourceInstances: [sourceInstance],
    worldPosition: [1.93, 1.85, -0.69],
    frame: { center: [HANGING.x, 1.615, -0.69], normal: [-1, 0, 0], width: 1.48, height: 1.53 },
    evidence: {
      scope: "studio-added-linen-v1",
      node,
      atlas,
      headerNode: HEADER.node,
      content: "new-independent-linen-prop",
      originalCurtain: false,
      originalWindowVerified: true,
    },
  };
}

function storedOpening(raw: string): number {
  const value = parseStored(raw, MAX_LENGTH, UNREADABLE);
  const record = isRecord(value) ? value : {};
  const { open } = record;
  const isOurs = Object.entries(RECORD).every(([field, fixed]) => record[field] === fixed);
  if (!isOurs || typeof open !== "number" || open < 0 || open > 1) throw new Error(UNREADABLE);
  return open;
}

/** Linen in the studio's tall window. It has no clock of its own, and remembers how far it is open. */
class HomeCurtain {
  readonly root = Object.assign(markRoomProp(new Group()), { name: NAME, visible: false });
  readonly #options: HomeCurtainOptions;
  readonly #window: ReturnType<typeof verifyWindow>;
  readonly #cloth: ReturnType<typeof createCurtainCloth> | undefined;
  #reason: "unverified-window" | "unreadable-state" | "source-changed" | undefined;
  /** The stored text as it was last read or written. */
  #raw: string | null = null;
  #open = 0;
  #targetOpen = 0;
  #time = 0;
  #disposed = false;

  constructor(options: HomeCurtainOptions) {
    const { world } = options;
    this.#options = options;
    this.#window = world.root.getObjectByName(NAME) ? undefined : verifyWindow(world);
    this.#reason = this.#window ? this.#recall() : "unverified-window";
    if (this.#reason) return;
    this.#cloth = createCurtainCloth(this.root);
    this.#cloth.pose(this.#open, 0);
    this.root.visible = this.#isWindowShown();
    world.root.add(this.root);
    this.root.updateMatrixWorld(true);
  }

  /** Once the window has changed under it, the curtain is gone for good. */
  get available(): boolean {
    if (this.#reason || this.#disposed) return false;
    if (this.#window?.isUnchanged()) return true;
    this.#reason = "source-changed";
    this.root.visible = false;
    this.#options.onError?.("窗边状态已变化，请重新打开空间");
    this.#report();
    return false;
  }

  get actions(): FurnitureAction[] {
    return this.available ? [curtainAction(this.#targetOpen)] : [];
  }

  setOpen(value: number): boolean {
    if (!Number.isFinite(value) || !this.available) return false;
    const open = clamp(value, 0, 1);
    if (open === this.#targetOpen) return true;
    const failure = this.#remember(open);
    if (failure) {
      this.#options.onError?.(failure);
      return false;
    }
    this.#targetOpen = open;
    this.#report();
    return true;
  }

  /** Seconds. True when the scene must be drawn again. */
  update(dt: number, { paused = false } = {}): boolean {
    if (!this.available) return false;
    const toggled = this.root.visible !== this.#isWindowShown();
    if (toggled) {
      this.root.visible = !this.root.visible;
      this.#report();
    }
    if (paused || !this.root.visible || !(Number.isFinite(dt) && dt > 0)) return toggled;
    return this.#advance(Math.min(dt, 0.1)) || toggled;
  }

  snapshot() {
    return {
      available: !this.#reason && !this.#disposed,
      disposed: this.#disposed,
      visible: this.root.visible,
      open: this.#open,
      targetOpen: this.#targetOpen,
      moving: this.#open !== this.#targetOpen,
      persistent: this.#options.storage !== undefined,
      reason: this.#reason,
      sourceInstance: WINDOW.sourceInstance,
      addedProp: true,
      originalCurtain: false,
      windAmplitude: WIND_AMPLITUDE,
      vertices: this.#cloth ? CLOTH_VERTICES : 0,
    };
  }

  dispose(): void {
    if (this.#disposed) return;
    this.#disposed = true;
    this.root.visible = false;
    this.#cloth?.dispose();
  }

  #advance(step: number): boolean {
    const windFrame = () => Math.floor(this.#time * WIND_FRAMES_PER_SECOND);
    const [open, frame] = [this.#open, windFrame()];
    this.#time += step;
    this.#open += (this.#targetOpen - open) * (1 - Math.exp(-7.5 * step));
    if (Math.abs(this.#targetOpen - this.#open) < 0.0003) this.#open = this.#targetOpen;
    const moved = this.#open !== open;
    if (!moved && windFrame() === frame) return false;
    this.#cloth?.pose(this.#open, this.#time);
    if (moved && this.#open === this.#targetOpen) this.#report();
    return true;
  }

  #recall(): "unreadable-state" | undefined {
    try {
      this.#raw = this.#options.storage?.getItem(KEY) ?? null;
      if (this.#raw !== null) this.#open = this.#targetOpen = storedOpening(this.#raw);
      return undefined;
    } catch {
      this.#options.onError?.(UNREADABLE);
      return "unreadable-state";
    }
  }

  /** Answers what went wrong. A slider can't wait for a lock, so another page is only compared with. */
  #remember(open: number): string | undefined {
    const { storage } = this.#options;
    if (!storage) return undefined;
    try {
      if ((storage.getItem(KEY) ?? null) !== this.#raw) return "窗帘状态已更新，请重新打开空间";
      const text = JSON.stringify({ ...RECORD, open });
      storage.setItem(KEY, text);
      this.#raw = text;
      return undefined;
    } catch {
      return "窗帘未保存，请重试";
    }
  }

  #isWindowShown(): boolean {
    return isShownUnder(this.#window?.node ?? null, this.#options.world.root);
  }

  #report(): void {
    this.#options.onChange?.(this.snapshot());
  }
}

export type { HomeCurtain };

export const createHomeCurtain = (options: HomeCurtainOptions) => new HomeCurtain(options);
