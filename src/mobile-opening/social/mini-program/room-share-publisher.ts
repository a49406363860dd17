/*
 * Posts a JPEG cover of the shown room to the mini-program around the page. An attempt first
 * writes the scene and a ticket into the page's fragment, then loads the SDK and asks it about the
 * host, and only then captures the picture and posts it under the same ticket. Publishing and
 * clearing share one revision counter, so a newer call overtakes an older one that is still
 * waiting.
 */
import { writeFragment } from "../page-address.ts";
import { isLaunchedByMiniProgram, miniShareHost } from "./mini-host.ts";
import {
  askIsMiniProgram,
  type LoadMiniSdk,
  loadMiniShareSdk,
  type MiniHost,
  SDK_WAIT_MS,
} from "./mini-sdk.ts";
import { COVER_KEY, type MiniShareLocator } from "./mini-share-card.ts";

/**
 * Counts the whole data URL, prefix and base64 included: 307200 characters hold about 225 KiB of
 * JPEG.
 */
const MAX_COVER_CHARACTERS = 300 * 1024;

export const isCoverPicture = (picture: string) =>
  picture.startsWith("data:image/jpeg;base64,") && picture.length <= MAX_COVER_CHARACTERS;

export interface RoomCover {
  scene: MiniShareLocator & { env?: string };
  /** Changes with the room, its files and its revision. */
  key: string;
  capture(): string;
  /** The room is still the one to publish. */
  active(): boolean;
}

function randomDocumentId(): string {
  let bytes = new Uint8Array(8);
  try {
    crypto.getRandomValues(bytes);
  } catch {
    // Mapping a Uint8Array gives another one, which drops the fraction: 200.7 is stored as 200.
    bytes = bytes.map(() => Math.random() * 256);
  }
  return Array.from(bytes, (byte) => byte.toString(16).padStart(2, "0")).join("");
}

/** Hands the shown room's cover to the surrounding mini-program, once for each key. */
export function createRoomSharePublisher({
  root = window,
  load = loadMiniShareSdk,
  timeoutMs = SDK_WAIT_MS,
}: {
  root?: Window;
  load?: LoadMiniSdk;
  timeoutMs?: number;
} = {}) {
  const documentId = randomDocumentId();
  let revision = 0;
  let sentKey = "";
  let publishingKey = "";

  async function post(host: MiniHost, { scene, key, capture, active }: RoomCover) {
    const attempt = ++revision;
    const ticket = `${documentId}:${attempt}`;
    // Asked again after each wait, because a newer attempt, a clear or a change of room may have
    // come in between.
    const isWanted = () => revision === attempt && active();
    publishingKey = key;
    try {
      const address = { page: host.location, history: host.history };
      if (!writeFragment(address, { [COVER_KEY]: { scene, ticket } })) return false;
      const sdk = await load(host);
      if (!isWanted() || !sdk?.postMessage) return false;
      if ((await askIsMiniProgram(sdk, timeoutMs)) !== true || !isWanted()) return false;
      const jpeg = capture();
      if (!isWanted() || !isCoverPicture(jpeg)) return false;
      sdk.postMessage({ data: { type: "marquil-room-cover", version: 1, scene, ticket, jpeg } });
      // Set only after the post went through, so a failed attempt can be repeated with the same
      // key.
      sentKey = key;
      return true;
    } finally {
      // A newer attempt has put its own key here by now, and an older one must not erase it.
      if (revision === attempt) publishingKey = "";
    }
  }

  return {
    /** True when the cover was posted; never rejects. Without one the host uses its own. */
    async publish(cover: RoomCover): Promise<boolean> {
      if (["", sentKey, publishingKey].includes(cover.key)) return false;
      try {
        const host = miniShareHost(root);
        return isLaunchedByMiniProgram(host) && cover.active() && (await post(host, cover));
      } catch {
        return false;
      }
    },
    clear(): void {
      // The new revision stops an attempt that is still waiting; the emptied keys let the same
      // cover be published again.
      revision += 1;
      sentKey = publishingKey = "";
    },
  };
}

export type RoomSharePublisher = ReturnType<typeof createRoomSharePublisher>;
