// Worker threads don't inherit the TypeScript loader of the thread that starts them.
import { parentPort, workerData } from "node:worker_threads";
import { register } from "tsx/esm/api";

register();
const { makePersonFiles } = await import("./person-files.ts");
parentPort.postMessage(await makePersonFiles(workerData));
