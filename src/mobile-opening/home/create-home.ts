import { createCaption } from "./around/caption.ts";
import { createComments } from "./around/comments.ts";
import { createObservations } from "./around/observations.ts";
import { createPanels } from "./around/panels.ts";
import { createRoam } from "./around/roam.ts";
import { createShare } from "./around/share.ts";
import { createAuthorSpaces } from "./browse/author-spaces.ts";
import { createPlaza } from "./browse/plaza.ts";
import { createRoomList } from "./browse/room-list.ts";
import { type Collaborators, collaborators } from "./collaborators.ts";
import type { Home } from "./home.ts";
import { createAmbient } from "./life/ambient.ts";
import { createAudio } from "./life/audio.ts";
import { createContexts } from "./life/contexts.ts";
import { createFurnitureHooks } from "./life/furniture-hooks.ts";
import { createPresenceHost } from "./life/presence-host.ts";
import { createLifecycle } from "./lifecycle.ts";
import type { HomeOperations, PieceName } from "./operations.ts";
import { findPageElements } from "./page-elements.ts";
import { idlePeers } from "./peers.ts";
import { createAtlasMaps } from "./room/atlas-maps.ts";
import { createAttachedRoom } from "./room/attached-room.ts";
import { createReveal } from "./room/reveal.ts";
import { createRoomDownload } from "./room/room-download.ts";
import { createRoomLoad } from "./room/room-load.ts";
import { createRoomRecord } from "./room/room-record.ts";
import { createStatus } from "./room/status.ts";
import { initialHomeState } from "./state.ts";
import { createCameraView } from "./view/camera-view.ts";
import { createDraw } from "./view/draw.ts";
import { createLighting } from "./view/lighting-control.ts";
import { createTimePanel } from "./view/time-panel.ts";

/** Puts the pieces together. Nothing happens on the page until the steps of the start-up are run. */
export function createHome(make: Collaborators = collaborators): Home<PieceName> {
  const home: Home<PieceName> = {
    elements: findPageElements(),
    state: initialHomeState(),
    stage: { renderer: undefined, scene: undefined, camera: undefined, loader: undefined },
    peers: idlePeers(),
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
