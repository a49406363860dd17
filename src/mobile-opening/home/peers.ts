/**
 * The one instance of each collaborator. Until its step of the start-up, and for good on a device
 * that can't have it, it is either absent or an idle form stands in its place. Such a form is also the
 * list of what the home may ask of it: any other member is a type error.
 */

import type { createSceneScreensaver } from "../ambience/ambient-mode/scene-screensaver.ts";
import type { MusicSheet } from "../ambience/music-sheet/music-sheet.ts";
import { currentSceneTime } from "../ambience/scene-clock.ts";
import type { RoomWeather } from "../ambience/weather/room-weather.ts";
import type { createOpeningCatalog } from "../feed/opening/opening-catalog.ts";
import type { createRoomExposure } from "../feed/order/room-exposure.ts";
import type { createRoomRecommendations } from "../feed/order/room-recommendations.ts";
import type { createRoomPrefetch } from "../feed/prefetch/room-prefetch.ts";
import type { createRoomFeed } from "../feed/swipe/room-feed.ts";
import type { HexPlaza } from "../plaza/hex-plaza.ts";
import type { createCompanionFocusHandoff } from "../presence/companion-focus-handoff.ts";
import type { RoomPresence } from "../presence/presence-operations.ts";
import type { AtlasResidency } from "../room-files/atlas-residency.ts";
import type { createDrawingBufferOwner } from "../scene/drawing-buffer-owner.ts";
import type { ModelGestures } from "../scene/input/scene-gestures.ts";
import type { createInteractionBudget } from "../scene/interaction-budget.ts";
import type { createOpeningRenderMetrics } from "../scene/render-metrics.ts";
import type { AuthorProfile } from "../social/authors/author-profile.ts";
import type { RoomSharePublisher } from "../social/mini-program/room-share-publisher.ts";
import type { createOpeningReadySource } from "./around/ready-source.ts";
import type { Collaborators } from "./collaborators.ts";
import type { createOpeningRevealDiagnostics } from "./room/reveal-diagnostics.ts";

type Made<K extends keyof Collaborators> = ReturnType<
  Extract<Collaborators[K], (...args: never[]) => unknown>
>;

/** The given members of a `T`, with the types that they have there. */
const idle =
  <T>() =>
  <K extends keyof T>(members: Pick<T, K>) =>
    members;

/** Operations that an idle form takes and ignores. One that owes an answer can't be among them. */
const ignoring = <K extends string>(...names: K[]) =>
  Object.fromEntries(names.map((name) => [name, () => {}])) as Record<K, () => void>;

const absent = <T>() => undefined as T | undefined;
const no = () => false;
const never = async () => false;

/** Made by `draw`, `lifecycle` and `reveal`. */
const canvasPeers = () => ({
  drawingBuffer: idle<ReturnType<typeof createDrawingBufferOwner>>()({
    suspended: false,
    diagnostics: { suspended: false, width: 0, height: 0, colorBytesEstimate: 0 },
    ...ignoring("resume", "suspend"),
  }),
  metrics: absent<ReturnType<typeof createOpeningRenderMetrics>>(),
  budget: idle<ReturnType<typeof createInteractionBudget>>()({
    active: no,
    wait: async () => {},
    ...ignoring("touch"),
  }),
  residency: absent<AtlasResidency>(),
  revealDiagnostics: null as ReturnType<typeof createOpeningRevealDiagnostics>,
});

/** Made by `browse/`, `observations` and `camera-view`. */
const feedPeers = () => ({
  recommendations: absent<ReturnType<typeof createRoomRecommendations>>(),
  prefetch: idle<ReturnType<typeof createRoomPrefetch>>()(
    ignoring("cancel", "confirm", "focus", "pause", "resume", "schedule"),
  ),
  catalog: absent<ReturnType<typeof createOpeningCatalog>>(),
  feed: absent<ReturnType<typeof createRoomFeed>>(),
  gestures: absent<ModelGestures>(),
  exposure: idle<ReturnType<typeof createRoomExposure>>()(ignoring("refresh", "reset")),
  readySource: absent<ReturnType<typeof createOpeningReadySource>>(),
});

/** Made by `audio`. */
const soundPeers = () => ({
  music: absent<Made<"createSceneMusic">>(),
  musicSelection: absent<Made<"createRoomMusicSelection">>(),
  musicSheet: absent<MusicSheet>(),
  soundscape: absent<Made<"createSceneSoundscape">>(),
  loadingAudio: absent<Made<"acquireLoadingAudio">>(),
  audioLifecycle: absent<Made<"createOpeningAudioLifecycle">>(),
});

/** Made by `ambient` and `presence-host`. */
const lifePeers = () => ({
  clock: idle<Made<"createSceneClock">>()({
    state: () => ({ mode: "live", ...currentSceneTime() }),
    ...ignoring("dispose", "preview", "resume", "wake"),
  }),
  weather: absent<RoomWeather>(),
  screensaver: idle<ReturnType<typeof createSceneScreensaver>>()({
    active: false,
    pending: false,
    enter: never,
    back: no,
    ...ignoring("exit", "updateSound", "updateTime"),
  }),
  companionFocus: idle<ReturnType<typeof createCompanionFocusHandoff>>()({
    enter: never,
    ...ignoring("cancel"),
  }),
  dance: absent<Made<"createHomeDance">>(),
  presence: absent<RoomPresence>(),
});

/** Made by `around/`, `plaza` and `author-spaces`. */
const socialPeers = () => ({
  favorite: absent<Made<"createOpeningFavorite">>(),
  authorProfile: absent<AuthorProfile>(),
  locationFeed: absent<Made<"createHomeLocationFeed">>(),
  plaza: absent<HexPlaza>(),
  planetLaunch: absent<Made<"createPlanetLaunch">>(),
  authorSpace: idle<Made<"createAuthorSpaceScope">>()({
    active: false,
    pending: false,
    returning: false,
    blocked: false,
    userId: undefined,
    token: undefined,
    epoch: 0,
    isDiscoveryEpoch: () => true,
    leave: never,
    open: never,
    snapshot: () => ({
      epoch: 0,
      phase: "discovery",
      userId: undefined,
      token: undefined,
      pendingToken: undefined,
      active: false,
      blocked: false,
    }),
    cancel: no,
    close: never,
    ...ignoring("dispose"),
  }),
  roam: absent<Made<"createRoamHandoff">>(),
  sharePublisher: absent<RoomSharePublisher>(),
});

/** Made by `furniture-hooks`; without a renderer only the bridge is. */
const furniturePeers = () => ({
  furniture: absent<Made<"createRoomInteractions">>(),
  furnitureBridge: absent<Made<"createFurnitureContextBridge">>(),
  covers: absent<Made<"createSceneTransitionCovers">>(),
});

export const idlePeers = () => ({
  ...canvasPeers(),
  ...feedPeers(),
  ...soundPeers(),
  ...lifePeers(),
  ...socialPeers(),
  ...furniturePeers(),
});

export type Peers = ReturnType<typeof idlePeers>;
