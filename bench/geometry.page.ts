import { Group, Mesh, TorusKnotGeometry } from "three";
import { yieldToTimers } from "../src/lib/yielding.ts";
import { createGeometryQueries } from "../src/mobile-opening/geometry/geometry-queries.ts";

export interface SliceTrial {
  /** How many meshes share the million triangles. */
  meshes: number;
  /** Without it, the page's thread does all the work. */
  workerScript?: string;
}

function openRoom(meshes: number) {
  const around = meshes === 1 ? 200 : 10;
  const shape = new TorusKnotGeometry(2, 0.6, 1_000_000 / 2 / around / meshes, around);
  const root = new Group().add(...Array.from({ length: meshes }, () => new Mesh(shape)));
  root.rotation.y = 1;
  return createGeometryQueries([{ kind: "furniture", nodes: [root], standable: false }]);
}

/**
 * The longest that a preparation kept the page's thread. A slice begins with the call, after a rest or
 * with the worker's reply; it ends with a rest, with a request to the worker or with the result.
 */
async function measure({ meshes, workerScript }: SliceTrial): Promise<number> {
  const geometry = openRoom(meshes);
  const address = workerScript && URL.createObjectURL(new Blob([workerScript]));
  // Making the room leaves litter, which is not the preparation's to clear away.
  await new Promise((resolve) => setTimeout(resolve, 300));
  let hadWorker = false;
  let longest = 0;
  let start = 0;
  const begin = () => {
    start = performance.now();
  };
  const end = () => {
    longest = Math.max(longest, performance.now() - start);
  };
  class TimedWorker extends Worker {
    override postMessage(message: unknown, transfer: unknown) {
      super.postMessage(message, transfer as Transferable[]);
      end();
    }
  }
  begin();
  await geometry.prepare({
    workerFactory() {
      if (!address) return null;
      const worker = new TimedWorker(address);
      worker.addEventListener("message", begin);
      return worker;
    },
    yieldControl() {
      end();
      return yieldToTimers().then(begin);
    },
    onProgress({ worker }) {
      hadWorker = worker;
    },
  });
  end();
  const isAsMeant = geometry.indexedMeshes === meshes && hadWorker === Boolean(address);
  if (!isAsMeant) throw new Error("The preparation took another way than the one to be measured");
  return longest;
}

declare global {
  var longestSliceMs: typeof measure;
}
globalThis.longestSliceMs = measure;
