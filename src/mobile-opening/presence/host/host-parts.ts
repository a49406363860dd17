/** What a host hands each of its parts. None of them may call back while it is being made. */

import { Vector3 } from "three";
import { danceStageFrame, motionCatalog } from "../../../lib/game/motion/motion-catalog.ts";
import { loadCapturedMotion } from "../../../lib/game/motion/motion-library.ts";
import { deferPetLoading } from "../admission/startup-run.ts";
import { createPresenceFreeActivity } from "../commands/presence-free-activity.ts";
import type { DanceReport } from "../dance/dance-records.ts";
import { createPresenceDanceSession } from "../dance/presence-dance.ts";
import { createPresenceLoadingDiagnostics } from "../diagnostics/presence-loading-diagnostics.ts";
import { tasksRequested, unnoticed } from "../diagnostics/presence-tasks.ts";
import { createPublishedRouteInputDiagnostics } from "../diagnostics/published-route-input-diagnostics.ts";
import { createStartupTrace } from "../diagnostics/startup-trace.ts";
import { createPresenceHumanActions } from "../menu/presence-human-actions.ts";
import { createRoomPets } from "../pets/room-pets.ts";
import type { RoomPresenceOptions } from "../presence-operations.ts";
import { createPresenceResourceOwner } from "../resources/presence-resource-owner.ts";
import { createResourceSet } from "../resources/resource-set.ts";
import { roamUrl } from "../roam-assets.ts";
import { createPresenceActorHitTest } from "../taps/actor-hits.ts";
import { prepareManualFurniture } from "./commands.ts";
import { changed, type Host, visible } from "./host.ts";
import { interruptForFreeActivity } from "./interrupts.ts";
import type { PresenceStatus } from "./status.ts";

type GetHost = () => Host;

const assetsBaseUrl = () => roamUrl("assets/");

export function createObservers(
  getHost: GetHost,
  { viewport, getContext }: RoomPresenceOptions,
  status: PresenceStatus,
) {
  const enabled = tasksRequested(viewport);
  if (enabled) status.set("presenceStartupImplementation", "R8-owned-preparation-retry-1");
  const getOwner = () => {
    const { loadGeneration, root } = getContext();
    return { generation: getHost().startup.generation, loadGeneration, root };
  };
  const datasetKey = status.keyOf("presenceLoadingStages");
  const stages = createPresenceLoadingDiagnostics({ viewport, getOwner, datasetKey });
  return {
    loading: stages?.observer("human"),
    traceStartup: enabled ? createStartupTrace(getHost) : () => {},
    routeInputs: createPublishedRouteInputDiagnostics({
      enabled,
      viewport,
      datasetKey: status.keyOf("presenceRouteInputs"),
      getCharacter: () => getHost().resident?.character,
      getPetStatus: () => ({ ...getHost().pets.revealStatus(), active: getHost().pets.active }),
    }),
    observeSet: (resourceOwner: number) =>
      stages?.observer("human-resources", () => ({ ...getOwner(), resourceOwner })),
  };
}

export function createResources(
  { getContext }: RoomPresenceOptions,
  observeSet: ReturnType<typeof createObservers>["observeSet"],
) {
  let sets = 0;
  return createPresenceResourceOwner({
    create: () => createResourceSet(assetsBaseUrl(), getContext().renderer, observeSet(++sets)),
  });
}

const motionOptions = (getHost: GetHost) => ({
  catalog: motionCatalog,
  load: loadCapturedMotion,
  assetsBaseUrl: assetsBaseUrl(),
  active: () => visible(getHost()),
  changed: () => changed(getHost()),
});

export const createCatalogue = (getHost: GetHost) =>
  createPresenceHumanActions({
    ...motionOptions(getHost),
    getCharacter: () => getHost().resident?.character,
    getDirector: () => getHost().resident?.director,
    getActionContext: () => getHost().resident?.actionContext,
    runEnvironmentRequest: (request) => prepareManualFurniture(getHost(), request, true),
    onCancelPreparation() {
      const { road, engine } = getHost();
      if (!road.places) engine.cancelPreparation("manual-superseded");
    },
  });

function dancingOf({ resident, reducedMotion }: Host, frame: DanceReport): Host["dancing"] {
  if (!frame || "error" in frame || !frame.stage) return undefined;
  const { stage, elapsed } = frame;
  const petCue = resident && {
    id: "score" in frame ? frame.score.id : frame.asset,
    elapsed,
    beat: stage.beat,
    anchor: resident.character.root.getWorldPosition(new Vector3()),
    reducedMotion: reducedMotion.matches,
  };
  return { stage, petCue };
}

function onDanceFrame(host: Host, frame: DanceReport) {
  if (frame && "elapsed" in frame && frame.elapsed === 0) {
    const { id } = host.dance.state ?? {};
    host.speech.say(motionCatalog.find((dance) => dance.id === id)?.label ?? "");
  }
  host.dancing = dancingOf(host, frame);
  host.options.onDanceFrame?.(frame, host.dancing?.petCue);
}

export const createDance = (getHost: GetHost) =>
  createPresenceDanceSession({
    ...motionOptions(getHost),
    getOwner() {
      const { resident, options } = getHost();
      const { root, loadGeneration } = options.getContext();
      const { character, director, choice } = resident ?? {};
      return { character, director, gender: choice?.gender, root, generation: loadGeneration };
    },
    stageFrame: (elapsed, duration, definition) =>
      danceStageFrame(elapsed, duration, definition, false, getHost().reducedMotion.matches),
    onFrame: (frame) => onDanceFrame(getHost(), frame),
  });

export const createPets = (getHost: GetHost, options: RoomPresenceOptions) =>
  createRoomPets({
    enabled: options.enablePets !== false,
    viewport: options.viewport,
    getContext: options.getContext,
    getHuman: () => getHost().resident?.character.root.position,
    getHumanHead() {
      const { character } = getHost().resident ?? {};
      return character?.root.localToWorld(new Vector3(0, character.height, 0));
    },
    getCharacterLighting: () => getHost().resident?.light.last,
    deferLoading: () => deferPetLoading(getHost()),
    onSoundFrame: (frame) => options.onSoundFrame?.(frame),
    onChange() {
      getHost().menu.update();
      changed(getHost());
      unnoticed(() => options.onPetsChange?.());
    },
  });

export const createFreeActivity = (getHost: GetHost) =>
  createPresenceFreeActivity({
    getCharacter: () => getHost().resident?.character,
    getDirector: () => getHost().resident?.director,
    busy: () => getHost().engine.bed.busy,
    release: () => getHost().engine.bed.cancel(),
    prepare: () => interruptForFreeActivity(getHost()),
    changed: () => changed(getHost()),
  });

const createHitTest = (getHost: GetHost, { getContext, viewport }: RoomPresenceOptions) =>
  createPresenceActorHitTest({
    getContext,
    getRect: () => viewport.getBoundingClientRect(),
    getCharacter() {
      const { resident } = getHost();
      return resident?.stage.root === getContext().root ? resident?.character : undefined;
    },
    pickPet: (ray, reach) => (getHost().pets.active ? getHost().pets.pick(ray, reach) : null),
    isActive: () => visible(getHost()),
  });

/** The group, the host's actor tap and its room tap all ask; the skin is posed for the first only. */
export function createActorHits(
  getHost: GetHost,
  options: RoomPresenceOptions,
): Host["actorHitAt"] {
  const test = createHitTest(getHost, options);
  let last: { tap: object; hit: ReturnType<typeof test> } | undefined;
  return (tap) => {
    if (last?.tap !== tap) {
      last = { tap, hit: test(tap) };
      queueMicrotask(() => {
        last = undefined;
      });
    }
    return last.hit;
  };
}
