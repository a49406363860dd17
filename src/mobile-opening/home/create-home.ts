import { createAmbient } from "./ambient.ts";
import { createAtlasMaps } from "./atlas-maps.ts";
import { createAttachedRoom } from "./attached-room.ts";
import { createAudio } from "./audio.ts";
import { createAuthorSpaces } from "./author-spaces.ts";
import { createCameraView } from "./camera-view.ts";
import { createCaption } from "./caption.ts";
import { type Collaborators, collaborators } from "./collaborators.ts";
import { createComments } from "./comments.ts";
import { createContexts } from "./contexts.ts";
import { createDraw } from "./draw.ts";
import { createFurnitureHooks } from "./furniture-hooks.ts";
import type { Home } from "./home.ts";
import { createLifecycle } from "./lifecycle.ts";
import { createLighting } from "./lighting-control.ts";
import { createObservations } from "./observations.ts";
import type { HomeOperations } from "./operations.ts";
import { findPageElements } from "./page-elements.ts";
import { createPanels } from "./panels.ts";
import { createPlaza } from "./plaza.ts";
import { createPresenceHost } from "./presence-host.ts";
import { createReveal } from "./reveal.ts";
import { createRoam } from "./roam.ts";
import { createRoomDownload } from "./room-download.ts";
import { createRoomList } from "./room-list.ts";
import { createRoomLoad } from "./room-load.ts";
import { createRoomRecord } from "./room-record.ts";
import { createShare } from "./share.ts";
import { inactivePeers } from "./stand-ins.ts";
import { initialHomeState } from "./state.ts";
import { createStatus } from "./status.ts";
import { createTimePanel } from "./time-panel.ts";

/** Puts the pieces together. Nothing happens on the page until the steps of the start-up are run. */
export function createHome(make: Collaborators = collaborators): Home {
  const home: Home = {
    elements: findPageElements(),
    state: initialHomeState(),
    stage: { renderer: undefined, scene: undefined, camera: undefined, loader: undefined },
    peers: inactivePeers(),
    make,
    ops: {} as HomeOperations,
  };
  const operations: HomeOperations = {
    ...createDraw(home),
    ...createStatus(home),
    ...createAtlasMaps(home),
    ...createAttachedRoom(home),
    ...createTimePanel(home),
    ...createLighting(home),
    ...createRoomLoad(home),
    ...createRoomDownload(home),
    ...createRoomRecord(home),
    ...createReveal(home),
    ...createLifecycle(home),
    ...createContexts(home),
    ...createPresenceHost(home),
    ...createAmbient(home),
    ...createRoomList(home),
    ...createCameraView(home),
    ...createPanels(home),
    ...createRoam(home),
    ...createShare(home),
    ...createCaption(home),
    ...createComments(home),
    ...createObservations(home),
    ...createPlaza(home),
    ...createAuthorSpaces(home),
    ...createFurnitureHooks(home),
    ...createAudio(home),
  };
  return Object.assign(home, { ops: Object.assign(home.ops, operations) });
}
