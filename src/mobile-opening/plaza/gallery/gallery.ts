import { roomThumbnailUrl } from "../../feed/catalog-client.ts";
import type { PlazaState } from "../plaza-state.ts";
import type { HexPlazaOptions } from "../plaza-types.ts";
import type { PlanetAudio } from "../sound/planet-audio.ts";
import { createStyleSphere, type SphereStatus } from "../sphere/style-sphere.ts";
import { COVER_CROP } from "./cover-framing.ts";
import { createFold, type Fold } from "./fold.ts";
import { Honeycomb } from "./honeycomb.ts";
import { createNavigator, type Navigator } from "./navigator.ts";
import type { PlazaElements } from "./panel.ts";
import { createPlanet, type Planet } from "./planet.ts";
import { createPlazaView, type PlazaView } from "./plaza-view.ts";
import { createRoomEntry, type RoomEntryFlow } from "./room-entry.ts";
import { bindSurfaceInput } from "./surface-input.ts";
import { createTravel, type Travel } from "./travel.ts";

export interface GalleryParts {
  options: HexPlazaOptions;
  elements: PlazaElements;
  state: PlazaState;
  audio: PlanetAudio;
  signal: AbortSignal;
  onRendered(): void;
  onFlightCancelled(): void;
  onEntryBegun(): void;
  onEntered(): void;
}

/** The plaza's two faces and the ways across them. Each piece uses only those above it here. */
export interface Gallery {
  comb: Honeycomb;
  planet: Planet;
  view: PlazaView;
  travel: Travel;
  fold: Fold;
  entry: RoomEntryFlow;
  navigator: Navigator;
}

export function createGallery(parts: GalleryParts): Gallery {
  const { options, elements, state, audio, signal, onRendered, onFlightCancelled } = parts;
  const { host, onEnter, rankRooms, sphereFactory = createStyleSphere } = options;
  const { panel, surface, sky } = elements;

  const createSphere = (onStatus: (status: SphereStatus) => void) =>
    sphereFactory({
      host: sky,
      rankRooms,
      getImageUrl: roomThumbnailUrl,
      getCrop: () => COVER_CROP,
      onStatus,
      onAudioMotion: (motion) => audio.motion(motion),
      onAudioGesture: (event) => audio.unlock(event),
      onZoom: (ratio, centre) => navigator.zoomPlanet(ratio, centre),
      onPick(room, event) {
        const press = event instanceof Event ? event : undefined;
        if (press) void audio.tap(press);
        navigator.pick(comb.cellOf(room.id), press);
      },
    });

  const comb = new Honeycomb(() => ({ width: host.clientWidth, height: host.clientHeight }));
  const planet = createPlanet({
    elements,
    state,
    comb,
    createSphere,
    onLost: () => view.render(),
  });
  const canLocate = options.onDistanceSettings !== undefined;
  const view = createPlazaView({ host, elements, state, comb, planet, canLocate, onRendered });
  const releasePointers = () => letGo();
  const travel = createTravel({ panel, comb, view, releasePointers, onFlightCancelled });
  const fold = createFold({ panel, state, comb, view, planet, travel, audio });
  const { onEntryBegun: onBegun, onEntered } = parts;
  const entry = createRoomEntry({
    elements,
    state,
    comb,
    view,
    travel,
    onEnter,
    onBegun,
    onEntered,
  });
  const navigator = createNavigator({
    state,
    comb,
    view,
    planet,
    travel,
    fold,
    enter: entry.start,
  });
  const letGo = bindSurfaceInput({ surface, state, comb, view, travel, navigator, audio, signal });
  return { comb, planet, view, travel, fold, entry, navigator };
}
