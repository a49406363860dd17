/** The resident's code. It is large, so the home imports it once its first room is under way. */
export { createRoomPresenceGroup } from "./room-presence-group.ts";
