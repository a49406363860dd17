import type { Globe, Island } from "./sphere-globe.ts";
import { roomKey } from "./sphere-keys.ts";
import { buildSphereMapSurface } from "./sphere-map-surface.ts";
import { type GlobeView, projectedTiles } from "./sphere-picking.ts";
import type { TileRooms } from "./sphere-sample.ts";
import { REFERENCE_SIZE, sphereImageCrop, sphereThumbnailRequest } from "./sphere-thumbnails.ts";
import type { MapPlace, UnfoldTarget } from "./sphere-types.ts";

/** The globe's rooms, with those of the map that it lacks in the places of rooms the map doesn't show. */
function withRequiredRooms(globe: Globe, required: ReadonlySet<string>): TileRooms {
  const tileRooms = [...globe.tileRooms];
  const listed = new Map(globe.catalogue.map((room) => [roomKey(room), room]));
  for (const id of required) {
    const room = listed.get(id);
    if (!room || globe.thumbnails.has(id)) continue;
    const cell = tileRooms.findIndex((other) => other && !required.has(roomKey(other)));
    if (cell < 0) break;
    tileRooms[cell] = room;
  }
  return tileRooms;
}

/** Offsets from the centre as shares of the largest, so that layouts compare by shape, not size. */
function byShape<T extends MapPlace>(places: readonly T[], { width, height }: GlobeView): T[] {
  const offsets = places.map((p) => ({ ...p, x: p.x - width / 2, y: p.y - height / 2 }));
  const reach = Math.max(1, ...offsets.map(({ x, y }) => Math.hypot(x, y)));
  return offsets.map((place) => ({ ...place, x: place.x / reach, y: place.y / reach }));
}

/** Pairs the two layouts off greedily, the closest pair first. */
function closestPairs<A extends MapPlace>(sources: readonly A[], targets: readonly MapPlace[]) {
  const taken = new Set<MapPlace>();
  return sources
    .flatMap((source) =>
      targets.map((target) => {
        const distance = (source.x - target.x) ** 2 + (source.y - target.y) ** 2;
        return { source, target, distance };
      }),
    )
    .sort((a, b) => a.distance - b.distance)
    .filter(({ source, target }) => {
      if (taken.has(source) || taken.has(target)) return false;
      taken.add(source).add(target);
      return true;
    });
}

/** Rearranges the globe so that its front shows the map's rooms as they lie on the map. */
export function alignGlobe(view: GlobeView, targets: readonly MapPlace[]) {
  const tileRooms = withRequiredRooms(view.globe, new Set(targets.map(({ id }) => id)));
  const cellOf = (id: string) => tileRooms.findIndex((room) => room && roomKey(room) === id);
  const sources = projectedTiles(view);
  const wanted = targets.filter(({ id }) => cellOf(id) >= 0).slice(0, sources.length);
  for (const { source, target } of closestPairs(byShape(sources, view), byShape(wanted, view))) {
    const [from, to] = [cellOf(target.id), source.cellIndex];
    [tileRooms[from], tileRooms[to]] = [tileRooms[to], tileRooms[from]];
  }
  view.globe.rearrange(tileRooms);
  view.globe.atlas?.forceUpload();
}

/** An address of the page's own may lead on to a store that shows its pictures, and lets nobody read them. */
function isReadable(image: HTMLImageElement): boolean {
  const pixel = Object.assign(document.createElement("canvas"), { width: 1, height: 1 });
  const context = pixel.getContext("2d")!;
  context.drawImage(image, 0, 0, 1, 1);
  try {
    return context.getImageData(0, 0, 1, 1).data.length > 0;
  } catch {
    return false;
  }
}

/** Where a page image came from; null when copying it is refused or would make the atlas unreadable. */
function copyableSource(image: HTMLImageElement, configured: string): string | null {
  if (!image.complete || !image.naturalWidth) return null;
  if (!image.currentSrc) return configured;
  try {
    const { url, mode } = sphereThumbnailRequest(image.currentSrc);
    const isOpen = image.crossOrigin === "anonymous" || (mode !== "cors" && isReadable(image));
    return isOpen ? url : null;
  } catch {
    return null;
  }
}

/** Copies the page's own photograph, so that a fold never shows a placeholder where the map had one. */
function seedIsland(globe: Globe, island: Island, image: HTMLImageElement) {
  const source = copyableSource(image, globe.sources.getImageUrl(island.room));
  if (source === null) return;
  const held =
    globe.thumbnails.get(island.id) === "loaded" && globe.holdsPhoto(island.room, source);
  if (!held) globe.paintPhoto(island, image, source);
  globe.showAtOnce(island);
}

/** Puts the surface on the globe on which photographs travel to these tiles; answers their ids. */
export function mapGlobe(view: GlobeView, targets: readonly UnfoldTarget[]): string[] {
  const { globe, colony, width, height } = view;
  const framed = targets.map((target) => {
    const island = globe.islandOf(target.id);
    if (island && target.image) seedIsland(globe, island, target.image);
    const imageWidth = target.image?.naturalWidth || REFERENCE_SIZE;
    const imageHeight = target.image?.naturalHeight || REFERENCE_SIZE;
    const editorial = island && globe.sources.getCrop(island.room);
    const crop = sphereImageCrop(imageWidth, imageHeight, editorial);
    return { ...target, textureMap: { imageWidth, imageHeight, crop } };
  });
  if (globe.atlas?.dirty) globe.atlas.forceUpload();
  const { topology, tileRooms } = globe;
  const surface = buildSphereMapSurface(topology!, colony, tileRooms, framed, width, height);
  globe.setMapSurface(surface);
  return surface.mappedIds;
}
