import { startOpeningRoom } from "../room-entry.ts";

/** The 3D library and the readers of a room's files run in a task each, before what needs them. */
const importFirstRoom = async () => {
  await import("three");
  return import("../../home/room/first-room.ts");
};

const importHome = async () => {
  await importFirstRoom();
  return (await import("../../marquil-home.ts")).started;
};
startOpeningRoom(importHome, window);

/** Under the film and the sign-in there is time for the first room's files, once the page has its own. */
const fetchAhead = async () => {
  if (!document.querySelector(".dravenly-startup, .dravenly-startup-landing")) return;
  const { fetchFirstRoom } = await importFirstRoom();
  await fetchFirstRoom();
};
window.addEventListener("load", () => fetchAhead().catch(() => {}));
