// Worker threads don't inherit the TypeScript loader of the thread that starts them.
import { parentPort, workerData } from "node:worker_threads";
import { register } from "tsx/esm/api";

register();
const { module, name, input } = workerData;
const { [name]: work } = await import(`./${module}`);
parentPort.postMessage(await work(input));
