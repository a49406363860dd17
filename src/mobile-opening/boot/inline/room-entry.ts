import { namesRoom } from "../names-room.ts";
import { startOpeningRoom } from "../room-entry.ts";

const importFirstRoom = () => import("../../home/room/first-room.ts");

/** The 3D library and the readers of a room's files run in a task each, before what needs them. */
const importHome = async () => {
  await import("three");
  await importFirstRoom();
  return (await import("../../marquil-home.ts")).started;
};
startOpeningRoom(importHome, window);

const fetchAhead = async () => {
  const { fetchFirstRoom } = await importFirstRoom();
  await fetchFirstRoom();
};

/** Under the film and the sign-in there is time for the first room's files, once the page has its own. */
const fetchUnderFilm = async () => {
  if (document.querySelector(".dravenly-startup, .dravenly-startup-landing")) await fetchAhead();
};

/** The room of a link is all that its visitor waits for. */
if (namesRoom()) fetchAhead().catch(() => {});
else window.addEventListener("load", () => fetchUnderFilm().catch(() => {}));
