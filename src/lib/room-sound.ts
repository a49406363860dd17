/** The one switch for music, room sounds, dances and the planet. It lasts as long as the tab. */
import { sendPageEvent } from "./page-events.ts";
import { tabStorage } from "./storage.ts";

const KEY = "marquil-room-sound-enabled";

export function roomSoundEnabled(): boolean {
  return tabStorage.get(KEY) !== "false";
}

/** Announces the value every time, changed or not. */
export function setRoomSoundEnabled(enabled: boolean): void {
  tabStorage.set(KEY, String(enabled));
  sendPageEvent("marquil:room-sound", enabled);
}
