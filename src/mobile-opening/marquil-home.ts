/**
 * The start of the home screen, once for each page. The order matters: a step may use what earlier
 * ones created, and listeners of the same event run in this order. Nothing is waited for but the code
 * of a planet on which the start lands, and the ends of tasks: in one, the steps would keep a phone from
 * answering for half a second.
 */
import { sendPageEvent } from "../lib/page-events.ts";
import { yieldTask } from "../lib/yielding.ts";
import { startTextRuntime } from "../localization/text-runtime.ts";
import { createHome } from "./home/create-home.ts";

// Its own script has done so already, unless it was lost on the way.
startTextRuntime();

async function start(): Promise<void> {
  await yieldTask();
  const home = createHome();
  const { ops } = home;

  await yieldTask();
  ops.startEntry();
  ops.startRecommendations();
  ops.startCaption();
  ops.startLocationFeed();
  ops.startTimePanel();
  ops.startNotices();
  ops.startDialog();

  await yieldTask();
  ops.startAudio();
  ops.startFavorite();

  await yieldTask();
  ops.startRenderer();

  await yieldTask();
  ops.startFramePacing();
  ops.startAtlasResidency();
  ops.startLightingRetry();
  ops.startPrefetch();
  await ops.startRevealDiagnostics();
  ops.startObservations();
  ops.startRetryButton();
  ops.startVisibility();

  await yieldTask();
  ops.startFeedButtons();
  await ops.startPlaza();
  ops.startPlanetLaunch();
  ops.startGestures();
  ops.startCatalog();
  ops.startComments();
  ops.startAccountActions();
  ops.startRoam();
  ops.bindProductShell();
  ops.bindRoomActions();

  await yieldTask();
  ops.startFeed();
  ops.startAuthorSpaces();
  ops.startSceneContacts();

  await yieldTask();
  ops.startWeather();
  ops.startExposure();
  ops.startReadyObservation();
  ops.startFurniture();

  await yieldTask();
  ops.showFirstRoom();
  ops.startAvatarStudy();
  ops.startPresence();
  ops.startHomeDance();
  ops.startAmbientMode();
  ops.startSceneClock();
  ops.bindNativeBack();
  ops.bindOpeningRecovery();

  await yieldTask();
  await ops.preparePlanet();
  await yieldTask();
  home.elements.phone.dataset.roomEntryReady = "true";
  sendPageEvent("marquil:opening-ready");
  ops.offerPlanet();
}

/** Not awaited here: a module that waits gets no chunk in common with others. */
export const started = start();
