import type { MusicTrack } from "../../feed/plaza-rooms.ts";
import { httpUrl } from "../../reads/share-locator.ts";
import {
  capabilityOf,
  type FurnitureAction,
  type FurnitureActionCapability,
} from "../world/furniture-action.ts";

type Named = Pick<FurnitureAction, "id" | "kind">;

interface OpenState {
  active?: boolean;
  loading?: boolean;
  error?: unknown;
}

export interface MediaFacts {
  memoryActions?: readonly Named[];
  soundActions?: readonly Named[];
  memoryState?: OpenState & { action?: Named; pageCount?: number; albumStatus?: string };
  soundState?: OpenState & { owner?: Named };
  soundTracks?: readonly MusicTrack[];
  publishedPhotos?: readonly unknown[];
  localImportAvailable?: boolean;
  computerVideoAvailable?: boolean;
}

export const isAlbumKind = (kind: unknown) => kind === "album" || kind === "digital-album";
const SOUND_KINDS = ["gramophone", "computer", "cd-player"];

/** The tracks that a device would play: those at a plain web address. */
export const safeSoundTracks = (tracks: readonly MusicTrack[] = []) =>
  tracks.filter(({ url }) => httpUrl(url));

function answer(action: Named, open: OpenState | undefined, content: boolean, operation: boolean) {
  if (open?.loading) return capabilityOf(action, { state: "loading", pending: true });
  const calm = content ? "ready" : "empty";
  return capabilityOf(action, { state: open?.error ? "error" : calm, content, operation });
}

/** What an album or a player has to offer, from facts that are there already. It opens nothing. */
export function memorySoundCapability(
  action: Named,
  facts: MediaFacts = {},
): FurnitureActionCapability | undefined {
  const { id, kind } = action;
  const { memoryState: memory, soundState: sound } = facts;
  const isAmong = (actions: readonly Named[] = []) =>
    Boolean(id) && actions.some((one) => one.id === id && one.kind === kind);
  if (isAlbumKind(kind) && isAmong(facts.memoryActions)) {
    const open = memory?.active && memory.action?.id === id ? memory : undefined;
    const pages = open ? open.pageCount : facts.publishedPhotos?.length;
    const canRetry = open?.albumStatus === "error" || open?.albumStatus === "login";
    return answer(action, open, Boolean(pages), facts.localImportAvailable === true || canRetry);
  }
  if (!SOUND_KINDS.includes(kind) || !isAmong(facts.soundActions)) return undefined;
  const open = sound?.active && sound.owner?.id === id ? sound : undefined;
  const content = safeSoundTracks(facts.soundTracks).length > 0;
  const hasVideo = kind === "computer" && facts.computerVideoAvailable === true;
  return answer(action, open, content, content || hasVideo);
}
