/** The resident's code. It is large, so the home imports it only when it is needed. */

export { installOptionalAssetStatus } from "../../optional-assets/optional-asset-status.ts";
export { createRoomPresenceGroup } from "./room-presence-group.ts";
