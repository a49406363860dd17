/** The adaptive engine is large, and the page's own hosts don't use it: it comes with its first resident. */
import type { Host } from "../../host/host.ts";
import type { Engine } from "../engine.ts";
import { createInactiveHumanFurnitureRuntime } from "../legacy/presence-human-host-ports.ts";

function withoutResident(): never {
  throw new Error("The adaptive engine has no resident yet");
}

export function createAdaptiveEngine(getHost: () => Host): Engine {
  let isLoaded = false;
  const engine: Engine = {
    algorithm: "adaptive",
    evidence: "native-action-session",
    bed: createInactiveHumanFurnitureRuntime(),
    async makeMotion(run, character, report) {
      const { createAdaptiveOperations } = await import("./adaptive-engine.ts");
      run.check();
      if (!isLoaded) Object.assign(engine, createAdaptiveOperations(getHost()));
      isLoaded = true;
      return engine.makeMotion(run, character, report);
    },
    qualifySpawn: withoutResident,
    makeDirector: withoutResident,
    afterTick: withoutResident,
    command: withoutResident,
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
  return engine;
}
