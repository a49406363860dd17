import { startOpeningRoom } from "../room-entry.ts";

startOpeningRoom(() => import("../../marquil-home.ts"), window);
