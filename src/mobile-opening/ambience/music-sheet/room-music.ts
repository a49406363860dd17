import { roomThumbnailUrl } from "../../feed/catalog-client.ts";
import type { MusicTrack, RoomEntry } from "../../feed/plaza-rooms.ts";
import { musicFor } from "../sound/scene-music.ts";

const musicOf = ({ community }: RoomEntry) => [community?.music?.day, community?.music?.night];

/** The music that the rooms carry, the given room's first, each address once. */
export function roomMusicTracks(
  room: RoomEntry | undefined,
  rooms: readonly RoomEntry[] = [],
): MusicTrack[] {
  const tracks = new Map<string, MusicTrack>();
  for (const one of room ? [room, ...rooms] : rooms)
    for (const track of musicOf(one))
      if (track?.url && isPlainWebAddress(track.url) && !tracks.has(track.url))
        tracks.set(track.url, track);
  return [...tracks.values()];
}

/** The cover of the room that brings the track, the given room before others; empty without one. */
export function musicCover(
  { url }: MusicTrack,
  room: RoomEntry | undefined,
  rooms: readonly RoomEntry[],
): string {
  const source = (room ? [room, ...rooms] : rooms).find((one) =>
    musicOf(one).some((track) => track?.url === url),
  );
  return source ? roomThumbnailUrl(source) : "";
}

function isPlainWebAddress(text: string): boolean {
  if (!URL.canParse(text)) return false;
  const url = new URL(text);
  return /^https?:$/.test(url.protocol) && !url.username && !url.password;
}

/** The visitor's own choice of song, which ends when they leave the room. */
export function createRoomMusicSelection() {
  let roomId: string | undefined;
  let chosen: MusicTrack | undefined;

  const visit = (room: RoomEntry | undefined) => {
    if (room?.id === roomId) return;
    roomId = room?.id;
    chosen = undefined;
  };

  return {
    current(room: RoomEntry | undefined, position: number) {
      visit(room);
      return chosen ?? musicFor(room?.community, position);
    },
    reset(room: RoomEntry | undefined, position: number) {
      visit(room);
      chosen = undefined;
      return musicFor(room?.community, position);
    },
    /** Undefined, and no change, when the track is not offered. */
    choose(
      room: RoomEntry | undefined,
      track: Pick<MusicTrack, "url">,
      offered: readonly MusicTrack[],
    ) {
      visit(room);
      const found = offered.find(({ url }) => url === track.url);
      if (found) chosen = found;
      return found;
    },
  };
}
