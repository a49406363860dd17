/** What a host tells about itself in `data-*` attributes of the viewport, by their dataset names. */

const LIGHT = [
  "presenceLightSource",
  "presenceLightLuminance",
  "presenceLightGain",
  "presenceLightProbes",
  "presenceLightRays",
  "presenceLightSamples",
  "presenceLightTextureReads",
  "presenceLightTextureFailures",
  "presenceLightProbeCpuMs",
  "presenceLightMaxRayMs",
] as const;

/** These go with the resident; all others outlast it. */
export const RESIDENT_STATUS = [
  ...LIGHT,
  "presence",
  "presenceActions",
  "presenceActivity",
  "presenceActorPosition",
  "presenceBed",
  "presenceCast",
  "presenceCommand",
  "presenceError",
  "presenceErrorDetail",
  "presenceFreeActivity",
  "presenceFurniturePreflight",
  "presenceGroundPreparation",
  "presenceHit",
  "presenceLastTap",
  "presenceName",
  "presenceNavigation",
  "presencePhrase",
  "presencePhraseKind",
  "presencePhraseTags",
  "presencePlantCare",
  "presencePlantWatering",
  "presencePosition",
  "presenceRouteDiagnostics",
  "presenceRoutine",
  "presenceSeat",
  "presenceTapResult",
  "presenceTapSequence",
] as const;

export type StatusName =
  | (typeof RESIDENT_STATUS)[number]
  | "petError"
  | "petMove"
  | "presenceAnimating"
  | "presenceBedAction"
  | "presenceBedActionReason"
  | "presenceCatalog"
  | "presenceColourMaps"
  | "presenceCpuP95Ms"
  | "presenceDance"
  | "presenceDanceFailure"
  | "presenceDecodedBytes"
  | "presenceDetailTextureSize"
  | "presenceDrawMs"
  | "presenceEnvironmentAction"
  | "presenceFps"
  | "presenceFrameMs"
  | "presenceFrames"
  | "presenceFurnitureExit"
  | "presenceFurnitureOccupancy"
  | "presenceHumanAlgorithm"
  | "presenceHumanEvidence"
  | "presenceIdentity"
  | "presenceIntervalP95Ms"
  | "presenceLoadingStages"
  | "presenceMovementPolicy"
  | "presenceNavigationArtifact"
  | "presencePetsReveal"
  | "presencePlacement"
  | "presencePlacementLastBodyContact"
  | "presencePlacementLastFailure"
  | "presencePrefetch"
  | "presencePrefetchError"
  | "presencePrepareMs"
  | "presenceRawBytes"
  | "presenceReleasedRawBytes"
  | "presenceResources"
  | "presenceRetiringLoads"
  | "presenceRevealFailure"
  | "presenceRouteInputs"
  | "presenceSelection"
  | "presenceSemanticsPreparation"
  | "presenceSource"
  | "presenceSpawnOccupancy"
  | "presenceStartup"
  | "presenceStartupImplementation"
  | "presenceStartupTasks"
  | "presenceTargetFps"
  | "presenceTextureSize";

/** A second host on one viewport writes under a prefix, as in `data-visitor-presence`. */
export function createPresenceStatus({ dataset }: HTMLElement, prefix = "") {
  const written = new Map<StatusName, string>();
  const keyOf = (name: StatusName) =>
    prefix ? prefix + name[0].toUpperCase() + name.slice(1) : name;

  /** Whoever observes the attribute hears of a repeat too. */
  function set(name: StatusName, value: string | number | boolean) {
    const text = String(value);
    written.set(name, text);
    dataset[keyOf(name)] = text;
  }

  return {
    keyOf,
    set,
    /** For what is told all the time, and by nobody else: a repeat doesn't touch the page. */
    keep(name: StatusName, value: string | number) {
      if (written.get(name) !== String(value)) set(name, value);
    },
    /** What this host wrote last, whatever others wrote since. */
    get: (name: StatusName) => written.get(name),
    json: (name: StatusName, value: unknown) => set(name, JSON.stringify(value ?? null)),
    clear(...names: StatusName[]) {
      for (const name of names) {
        written.delete(name);
        delete dataset[keyOf(name)];
      }
    },
  };
}

export type PresenceStatus = ReturnType<typeof createPresenceStatus>;
