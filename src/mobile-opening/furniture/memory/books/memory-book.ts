import { type Group, MathUtils, type Texture } from "three";
import { clamp, finiteOr } from "../../../../lib/numbers.ts";
import { markRoomProp } from "../../../geometry/room-meshes.ts";
import { createPageImages, showPicture } from "../../props/page-images.ts";
import { disposeProp } from "../../props/prop-scene.ts";
import type { FurnitureAction } from "../../world/furniture-action.ts";
import {
  buildBook,
  buildPages,
  orientPrintedTexture,
  PAGE,
  PAGE_COLOR,
  textureFor,
} from "./book-model.ts";
import type { MemoryProp, MemoryPropOptions } from "./memory-prop.ts";

const TURN_SECONDS = 0.78;
/** The share of a turn after which the leaf comes down again, with the new picture on it. */
const LIFT_POINT = 0.42;
const ALBUM_COVER = { axis: "x", angle: 2.55 } as const;
const GUESTBOOK_COVER = { axis: "z", angle: 0.6 } as const;

/** It closes by its updates alone, so that it doesn't snap shut while the camera is still there. */
class MemoryBookProp implements MemoryProp {
  readonly group: Group;
  readonly hinge: Group;
  readonly #print: Texture | undefined;
  /** A guestbook has none. */
  readonly #pages: ReturnType<typeof buildPages> | undefined;
  readonly #images: ReturnType<typeof createPageImages>;
  #entries: readonly { src: string }[] = [];
  #page = 0;
  #turn: { from: number; elapsed: number } | undefined;
  #disposed = false;

  constructor({ id, kind, frame, worldPosition }: FurnitureAction, options: MemoryPropOptions) {
    const { document = globalThis.document, imageLoader, onChange } = options;
    const { width, height: depth } = frame!;
    this.#print = textureFor(document, kind);
    const { group, hinge } = buildBook(kind, width, depth, this.#print);
    this.group = Object.assign(markRoomProp(group), { name: id });
    this.hinge = hinge;
    group.userData.memoryObject = kind;
    group.position.set(...worldPosition).y -= 0.0095;
    this.#pages = kind === "guestbook" ? undefined : buildPages(width, depth);
    if (this.#pages) group.add(this.#pages.page, this.#pages.leafHinge);
    this.#images = createPageImages({
      imageLoader,
      aspect: (PAGE.width * width) / (PAGE.depth * depth),
      onLoad: (texture) => {
        orientPrintedTexture(texture);
        this.#paint();
        onChange?.();
      },
    });
  }

  setEntries(entries: readonly { src: string }[]): void {
    if (this.#disposed) return;
    this.#entries = entries;
    this.#images.clear();
    this.#show(0, undefined);
  }

  setPage(index: number, { animate = true } = {}): boolean {
    if (this.#disposed || !this.#pages || !(index in this.#entries) || (animate && this.#turn))
      return false;
    const isOther = index !== this.#page;
    this.#show(index, animate && isOther ? { from: this.#page, elapsed: 0 } : undefined);
    return isOther;
  }

  update(dt: number, { open, paused }: { open: boolean; paused?: boolean }): boolean {
    if (this.#disposed || paused) return false;
    const step = clamp(finiteOr(dt, 0), 0, 0.1);
    const { axis, angle } = this.#pages ? ALBUM_COVER : GUESTBOOK_COVER;
    const { rotation } = this.hinge;
    const target = open || this.#turn ? angle : 0;
    const moves = rotation[axis] !== target || this.#turn !== undefined;
    const next = MathUtils.damp(rotation[axis], target, 6, step);
    rotation[axis] = Math.abs(next - target) < 0.0001 ? target : next;
    if (this.#turn) {
      this.#turn.elapsed += step;
      if (this.#turn.elapsed >= TURN_SECONDS) this.#turn = undefined;
      this.#paint();
    }
    return moves;
  }

  snapshot() {
    return {
      disposed: this.#disposed,
      page: this.#page,
      flipping: this.#turn !== undefined,
      flipProgress: this.#progress,
      loadedPages: this.#images.loadedPages(),
      paperFallback: this.#pages !== undefined && !this.#images.get(this.#page),
    };
  }

  dispose(): void {
    if (this.#disposed) return;
    this.setEntries([]);
    this.#disposed = true;
    disposeProp(this.group);
    this.#print?.dispose();
  }

  get #progress() {
    return (this.#turn?.elapsed ?? 0) / TURN_SECONDS;
  }

  #show(page: number, turn: { from: number; elapsed: number } | undefined): void {
    this.#page = page;
    this.#turn = turn;
    this.#images.centreOn(page, this.#entries);
    this.#paint();
  }

  #paint(): void {
    if (!this.#pages) return;
    const { page, leaf, leafHinge, lift } = this.#pages;
    const progress = this.#progress;
    const isRising = progress < LIFT_POINT;
    const phase = isRising ? progress / LIFT_POINT : (1 - progress) / (1 - LIFT_POINT);
    const onLeaf = isRising && this.#turn ? this.#turn.from : this.#page;
    showPicture(page.material, this.#images.get(this.#page), PAGE_COLOR);
    showPicture(leaf.material, this.#images.get(onLeaf), PAGE_COLOR);
    leafHinge.visible = this.#turn !== undefined;
    lift(MathUtils.smootherstep(phase, 0, 1) * 0.92 * Math.PI);
  }
}

export const createMemoryBookProp = (action: FurnitureAction, options: MemoryPropOptions = {}) =>
  new MemoryBookProp(action, options);
