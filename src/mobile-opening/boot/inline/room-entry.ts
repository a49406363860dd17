import { startOpeningRoom } from "../room-entry.ts";

startOpeningRoom(async () => (await import("../../marquil-home.ts")).started, window);

/** Under the film and the sign-in there is time for the first room's files, once the page has its own. */
const fetchAhead = async () => {
  if (!document.querySelector(".dravenly-startup, .dravenly-startup-landing")) return;
  const { fetchFirstRoom } = await import("../../home/room/first-room.ts");
  await fetchFirstRoom();
};
window.addEventListener("load", () => fetchAhead().catch(() => {}));
