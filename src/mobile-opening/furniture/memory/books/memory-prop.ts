import type { Group } from "three";
import type { ImageLoader } from "../../props/page-images.ts";

/** An album or a guestbook on its desk. Its group bears the id of its action. */
export interface MemoryProp {
  readonly group: Group;
  setEntries(entries: readonly { src: string }[]): void;
  setPage(index: number, options?: { animate?: boolean }): boolean;
  /** Seconds. True while something of it moves. */
  update(dt: number, options: { open: boolean; paused?: boolean }): boolean;
  snapshot(): { flipping: boolean };
  dispose(): void;
}

export interface MemoryPropOptions {
  document?: Document;
  imageLoader?: ImageLoader;
  /** A picture has arrived. */
  onChange?(): void;
}
