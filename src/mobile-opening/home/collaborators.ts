/**
 * Everybody outside this folder whom the home screen creates and keeps: how they are made, and the
 * one instance of each.
 */

import { createSceneScreensaver } from "../ambience/ambient-mode/scene-screensaver.ts";
import { createMusicSheet } from "../ambience/music-sheet/music-sheet.ts";
import { createRoomMusicSelection } from "../ambience/music-sheet/room-music.ts";
import { createSceneClock, renderSceneTime } from "../ambience/scene-clock.ts";
import { bindApprovedControls } from "../ambience/sound/approved-controls.ts";
import { createOpeningAudioLifecycle } from "../ambience/sound/audio-lifecycle.ts";
import { acquireLoadingAudio } from "../ambience/sound/loading-audio.ts";
import { createSceneMusic } from "../ambience/sound/scene-music.ts";
import { createSceneSoundscape } from "../ambience/sound/scene-soundscape.ts";
import { createTimeSnap } from "../ambience/time-snap.ts";
import { createWeatherPanel } from "../ambience/weather/weather-panel.ts";
import { createWeatherService } from "../ambience/weather/weather-service.ts";
import type { createOpeningCatalog } from "../feed/opening-catalog.ts";
import type { createRoomExposure } from "../feed/room-exposure.ts";
import type { createRoomFeed } from "../feed/room-feed.ts";
import type { createRoomPrefetch } from "../feed/room-prefetch.ts";
import type { createRoomRecommendations } from "../feed/room-recommendations.ts";
import { createFurnitureContextBridge } from "../furniture/furniture-context-bridge.ts";
import { createFurnitureSocialPort } from "../furniture/furniture-social-port.ts";
import { createRoomInteractions } from "../furniture/room-interactions.ts";
import { createSceneTransitionCovers } from "../furniture/scene-transition-covers.ts";
import { createHexPlaza } from "../plaza/hex-plaza.ts";
import { createHomeLocationFeed } from "../plaza/places/home-location.ts";
import { createLocationDiscoveryBridge } from "../plaza/places/location-discovery.ts";
import { createPlanetLaunch } from "../plaza/planet-launch.ts";
import { createCompanionFocusHandoff } from "../presence/companion-focus-handoff.ts";
import { createHomeDance } from "../presence/home-dance.ts";
import { createPresenceStartupPrefetch } from "../presence/presence-startup-prefetch.ts";
import type { RoomPresence } from "../presence/room-presence-group.ts";
import type { AtlasResidency } from "../room-files/atlas-residency.ts";
import type { createDrawingBufferOwner } from "../scene/drawing-buffer-owner.ts";
import type { createInteractionBudget } from "../scene/interaction-budget.ts";
import type { createOpeningRenderMetrics } from "../scene/render-metrics.ts";
import type { ModelGestures } from "../scene/scene-gestures.ts";
import { createAuthorProfile } from "../social/authors/author-profile.ts";
import { createAuthorSpaceScope } from "../social/authors/author-space-scope.ts";
import { createCommentStore } from "../social/comments/comment-store.ts";
import { createCommentTranslations } from "../social/comments/comment-translation.ts";
import { createPlazaComments } from "../social/comments/plaza-comments.ts";
import { createOpeningFavorite } from "../social/favorite/opening-favorite.ts";
import { createRoomSharePublisher } from "../social/mini-program/room-share-publisher.ts";
import { createOpeningRoamDispatch, createRoamHandoff } from "../social/roam-handoff.ts";
import { observeSocial, socialId } from "../social/social-observation.ts";
import type { createOpeningReadySource } from "./around/ready-source.ts";
import type { createOpeningRevealDiagnostics } from "./room/reveal-diagnostics.ts";

/** The makers; tests hand `createHome` their own in place of some. */
export const collaborators = {
  acquireLoadingAudio,
  bindApprovedControls,
  createAuthorProfile,
  createAuthorSpaceScope,
  createCommentStore,
  createCommentTranslations,
  createCompanionFocusHandoff,
  createFurnitureContextBridge,
  createFurnitureSocialPort,
  createHexPlaza,
  createHomeDance,
  createHomeLocationFeed,
  createLocationDiscoveryBridge,
  createMusicSheet,
  createOpeningAudioLifecycle,
  createOpeningFavorite,
  createOpeningRoamDispatch,
  createPlanetLaunch,
  createPlazaComments,
  createPresenceStartupPrefetch,
  createRoamHandoff,
  createRoomInteractions,
  createRoomMusicSelection,
  createRoomSharePublisher,
  createSceneClock,
  createSceneMusic,
  createSceneScreensaver,
  createSceneSoundscape,
  createSceneTransitionCovers,
  createTimeSnap,
  createWeatherPanel,
  createWeatherService,
  /** The resident's code is large and comes after the first room. */
  importPresence: () => import("../presence/room-presence.ts"),
  observeSocial,
  renderSceneTime,
  socialId,
};

export type Collaborators = typeof collaborators;
type Made<K extends keyof Collaborators> = ReturnType<
  Extract<Collaborators[K], (...args: never[]) => unknown>
>;

/** The instances. Those that may be undefined depend on the device or on code that comes later. */
export interface Peers {
  // The canvas (made by `draw` and `lifecycle`)
  drawingBuffer: ReturnType<typeof createDrawingBufferOwner>;
  metrics: ReturnType<typeof createOpeningRenderMetrics>;
  budget: ReturnType<typeof createInteractionBudget>;
  residency: AtlasResidency | undefined;
  revealDiagnostics: ReturnType<typeof createOpeningRevealDiagnostics>;
  // The feed (made by `room-list`, `observations` and `camera-view`)
  recommendations: ReturnType<typeof createRoomRecommendations>;
  prefetch: ReturnType<typeof createRoomPrefetch>;
  catalog: ReturnType<typeof createOpeningCatalog>;
  feed: ReturnType<typeof createRoomFeed>;
  gestures: ModelGestures;
  exposure: ReturnType<typeof createRoomExposure>;
  readySource: ReturnType<typeof createOpeningReadySource>;
  // Sound (made by `audio`)
  music: Made<"createSceneMusic">;
  musicSelection: Made<"createRoomMusicSelection">;
  musicSheet: Made<"createMusicSheet">;
  soundscape: Made<"createSceneSoundscape">;
  loadingAudio: Made<"acquireLoadingAudio">;
  audioLifecycle: Made<"createOpeningAudioLifecycle">;
  // Time, weather and companions (made by `ambient`)
  clock: Made<"createSceneClock">;
  weather: Made<"createWeatherPanel">;
  screensaver: Made<"createSceneScreensaver">;
  companionFocus: Made<"createCompanionFocusHandoff">;
  dance: Made<"createHomeDance">;
  presence: RoomPresence | undefined;
  // People and places (made by `caption`, `comments`, `plaza`, `author-spaces`, `roam`, `share`)
  favorite: Made<"createOpeningFavorite">;
  authorProfile: Made<"createAuthorProfile">;
  locationFeed: Made<"createHomeLocationFeed">;
  plaza: Made<"createHexPlaza">;
  planetLaunch: Made<"createPlanetLaunch">;
  authorSpace: Made<"createAuthorSpaceScope">;
  roam: Made<"createRoamHandoff">;
  sharePublisher: Made<"createRoomSharePublisher">;
  // Furniture (made by `furniture-hooks`; inactive without a renderer)
  furniture: Made<"createRoomInteractions">;
  furnitureBridge: Made<"createFurnitureContextBridge">;
  covers: Made<"createSceneTransitionCovers">;
}
