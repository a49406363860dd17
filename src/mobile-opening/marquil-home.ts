/**
 * The start of the home screen, once for each page. The order matters: a step may use what earlier
 * ones created, and listeners of the same event run in this order. Nothing that is fetched is waited for.
 * Between some steps others have their turn, such as a touch or a script that has come: all in one task,
 * they would keep a phone from answering for half a second.
 */
import { dropSpentPresses } from "../lib/double-press.ts";
import { sendPageEvent } from "../lib/page-events.ts";
import { yieldToTimers } from "../lib/yielding.ts";
import { startTextRuntime } from "../localization/text-runtime.ts";
import { createHome } from "./home/create-home.ts";

// Its own script has done so already, unless it was lost on the way.
startTextRuntime();
dropSpentPresses(document);

async function start(): Promise<void> {
  await yieldToTimers();
  const home = createHome();
  const { ops } = home;

  await yieldToTimers();
  ops.startEntry();
  ops.sendForPlanet();
  ops.startRecommendations();
  ops.startCaption();
  ops.startLocationFeed();
  ops.startTimePanel();
  ops.startNotices();
  ops.startDialog();

  await yieldToTimers();
  ops.startAudio();
  ops.startFavorite();

  await yieldToTimers();
  ops.startRenderer();

  await yieldToTimers();
  ops.startFramePacing();
  ops.startAtlasResidency();
  ops.startLightingRetry();
  ops.startPrefetch();
  ops.startRevealDiagnostics();
  ops.startObservations();
  ops.startRetryButton();
  ops.startVisibility();

  await yieldToTimers();
  ops.startFeedButtons();
  ops.startPlaza();
  ops.startPlanetLaunch();
  ops.startGestures();
  ops.startCatalog();
  ops.startComments();
  ops.startAccountActions();
  ops.startRoam();
  ops.bindProductShell();
  ops.bindRoomActions();

  await yieldToTimers();
  ops.startFeed();
  ops.startAuthorSpaces();
  ops.startSceneContacts();

  await yieldToTimers();
  ops.startWeather();
  ops.startExposure();
  ops.startReadyObservation();
  ops.startFurniture();

  await yieldToTimers();
  ops.showFirstRoom();
  ops.startAvatarStudy();
  ops.startPresence();
  ops.startCompanionFocus();
  ops.startHomeDance();
  ops.startAmbientMode();
  ops.startSceneClock();
  ops.bindNativeBack();
  ops.bindOpeningRecovery();

  await yieldToTimers();
  await ops.preparePlanet();
  await yieldToTimers();
  home.elements.phone.dataset.roomEntryReady = "true";
  sendPageEvent("marquil:opening-ready");
  ops.offerPlanet();
}

/** Not awaited here: a module that waits gets no chunk in common with others. */
export const started = start();
