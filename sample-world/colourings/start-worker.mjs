// Worker threads don't inherit the TypeScript loader of the thread that starts them.
import { parentPort, workerData } from "node:worker_threads";
import { register } from "tsx/esm/api";

register();
const { colourRoom } = await import("./colour-room.ts");
parentPort.postMessage(await colourRoom(workerData));
