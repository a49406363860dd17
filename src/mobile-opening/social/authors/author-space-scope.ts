// Not built yet: entering the rooms of one author. Nobody's space can be opened.
import type { RoomEntry } from "../../feed/plaza-rooms.ts";

export interface AuthorSpaceRequest {
  token: string;
  userId: string;
  rooms: RoomEntry[];
  /** Position of the chosen room in `rooms`. */
  index: number;
}

export interface AuthorSpaceSnapshot {
  epoch: number;
  phase: "discovery" | "preparing" | "author" | "returning" | "return-error";
  userId: string | undefined;
  token: string | undefined;
  pendingToken: string | undefined;
  active: boolean;
  blocked: boolean;
}

export interface AuthorSpaceOptions<Origin, Prepared> {
  /** What to come back to. */
  capture(): Origin;
  /** Reads and checks the chosen room; a failure changes nothing on screen. */
  prepare(request: AuthorSpaceRequest, options: { signal: AbortSignal }): Promise<Prepared>;
  install(request: AuthorSpaceRequest, prepared: Prepared): void;
  restore(origin: Origin, isCurrent: () => boolean): Promise<boolean>;
  onResult(detail: { token: string; status: "ready" | "error"; message?: string }): void;
  onReturn(detail: { token: string }): void;
  onChange(snapshot: AuthorSpaceSnapshot): void;
}

export interface AuthorSpaceScope {
  open(detail: unknown): Promise<void>;
  cancel(token: string): void;
  close(token: unknown): void;
  leave(): Promise<boolean>;
  snapshot(): AuthorSpaceSnapshot;
  dispose(): void;
  /** An author's rooms are shown. */
  readonly active: boolean;
  /** An entry is being prepared. */
  readonly pending: boolean;
  readonly returning: boolean;
  /** Active, pending or returning. */
  readonly blocked: boolean;
  readonly userId: string | undefined;
  readonly token: string | undefined;
  /** Changes on every entry, cancel and return. */
  readonly epoch: number;
  /** Whether what was begun at `epoch` still belongs to the discovery list. */
  isDiscoveryEpoch(epoch: number): boolean;
}

export function createAuthorSpaceScope<Origin, Prepared>(
  options: AuthorSpaceOptions<Origin, Prepared>,
): AuthorSpaceScope {
  const state = {
    active: false,
    pending: false,
    returning: false,
    blocked: false,
    userId: undefined,
    token: undefined,
    epoch: 0,
  };
  return {
    ...state,
    open: async (detail) => {
      const token = (detail as { token?: unknown } | undefined)?.token;
      if (typeof token === "string")
        options.onResult({ token, status: "error", message: "空间暂时无法打开，请重试" });
    },
    cancel() {},
    close() {},
    leave: async () => false,
    snapshot: () => ({ ...state, phase: "discovery", pendingToken: undefined }),
    dispose() {},
    isDiscoveryEpoch: (epoch) => epoch === 0,
  };
}

/** Lets no room pass as an author's as long as nobody can prove it. */
export function assertAuthorSpaceOwner(
  _share: unknown,
  _room: RoomEntry,
  _userId: string | undefined,
): void {
  throw new Error("这个空间已撤回或不再属于该作者");
}

/** The room one step on; past an end only with `loop`. */
export function authorSpaceNeighbor(
  rooms: readonly RoomEntry[],
  index: number,
  direction: number,
  { loop = false } = {},
): RoomEntry | undefined {
  if (rooms.length < 2 || !rooms[index] || (direction !== 1 && direction !== -1)) return undefined;
  const next = index + direction;
  return rooms[loop ? (next + rooms.length) % rooms.length : next];
}
