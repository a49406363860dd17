import type { Camera, Object3D } from "three";
import type { PresenceMenuTarget } from "./menu-records.ts";

export interface MenuContext {
  root?: Object3D;
  camera?: Camera;
  blocked?: boolean;
}

/** The menu from one `open` to its `close`, as its two forms see it. */
export interface MenuOpening {
  readonly viewport: HTMLElement;
  readonly panel: HTMLElement;
  readonly target: PresenceMenuTarget & { room: Object3D | undefined };
  getContext(): MenuContext;
  /** Whether the menu is still about this target. */
  isOpen(): boolean;
  /** Raised by all that the visitor does; a result counts only while it has the value of its start. */
  operation: number;
  open(target: PresenceMenuTarget): MenuForm | undefined;
  close(): void;
  update(): void;
}

/** The dialogue card or the plain panel. */
export interface MenuForm {
  /** The actor may be missing meanwhile. */
  readonly choosing: boolean;
  place?(): void;
  /** The visitor has come back to it. */
  resume?(message?: string): void;
  dispose(): void;
}
