// Not built yet: the adaptive engine. A host that asks for it reports its resident unavailable.
import { createInactiveHumanFurnitureRuntime } from "../commands/presence-human-host-ports.ts";
import type { Engine } from "./engine.ts";

function unavailable(): never {
  throw new Error("adaptive-engine-unavailable");
}

/** Its code is large: `makeMotion` is the place to import it, so that other visits never do. */
export function createAdaptiveEngine(): Engine {
  return {
    algorithm: "adaptive",
    evidence: "native-action-session",
    bed: createInactiveHumanFurnitureRuntime(),
    makeMotion: unavailable,
    qualifySpawn: unavailable,
    makeDirector: unavailable,
    afterTick() {},
    command: () => false,
    leaveFurniture: (director) => director.commandInPlace("idle", "放松一下"),
    readers: {
      furnitureState: () => null,
      atFurniture: () => false,
      canPrepareFurniture: () => false,
    },
    cancelPreparation() {},
    cancelTargets() {},
    reset() {},
    dispose() {},
  };
}
