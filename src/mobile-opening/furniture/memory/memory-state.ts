import { codePoints } from "../props/guarded-record.ts";
import { isAlbumKind } from "../props/media-capability.ts";
import type { FurnitureAction } from "../world/furniture-action.ts";
import type { AlbumShelf } from "./album/album-shelf.ts";
import type { MemoryProp } from "./books/memory-prop.ts";
import type { Notebook } from "./notebook/notebook.ts";
import { MAX_TEXT } from "./notebook/notebook-record.ts";

/** The object that is open. Only a guestbook has a notebook. */
export interface OpenMemory {
  action: FurnitureAction;
  prop: MemoryProp;
  notebook: Notebook | undefined;
  /** The camera has arrived. */
  ready: boolean;
  /** The photos that the prop was last given. */
  entries?: readonly unknown[];
}

const NO_NOTES = {
  busy: false,
  unpersisted: false,
  sessionDirty: false,
  savedText: "",
  hasDraft: false,
};

export type MemoryObjectsState = ReturnType<typeof memoryState>;

export function memoryState(open: OpenMemory | undefined, paused: boolean, shelf: AlbumShelf) {
  const { action, prop, notebook, ready = false } = open ?? {};
  const isAlbum = isAlbumKind(action?.kind);
  const albums = shelf.snapshot();
  const { page, pageCount, image, status, error, zoom, playing } = shelf.player.snapshot();
  const notes = notebook?.facts() ?? NO_NOTES;
  const text = notebook?.text ?? "";
  return {
    ...albums,
    ...notes,
    active: open !== undefined,
    kind: action?.kind,
    action: structuredClone(action),
    ready,
    paused,
    busy: notes.busy || albums.busy,
    error: isAlbum ? error || albums.localAlbumError : notebook?.error,
    localOnly: notebook !== undefined || albums.albumMode === "local",

    page,
    pageCount,
    image,
    albumStatus: status,
    albumError: error,
    zoom,
    playing,
    loading: status === "loading",
    flipping: prop?.snapshot().flipping ?? false,

    text,
    characterCount: codePoints(text),
    maxText: MAX_TEXT,
    status: notebook?.status ?? "",
    finalizing: notebook?.finalizing ?? false,
    conflicted: notebook?.conflicted ?? false,
    canSave: ready && !paused && notebook?.canSave === true,
  };
}
