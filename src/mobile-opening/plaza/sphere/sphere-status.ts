import { roomCuration } from "../../feed/order/room-curation.ts";
import type { Globe, ThumbnailState } from "./sphere-globe.ts";
import { roomKey } from "./sphere-keys.ts";
import type { CoverLoader } from "./sphere-loader.ts";
import { SHUFFLE_MS, SPHERE_AMBIENT, sphereShuffleFrame } from "./sphere-motion.ts";
import type { AmbientPanels } from "./sphere-panels.ts";
import { SPHERE_LIMITS, sphereRadiusForCount } from "./sphere-sample.ts";
import type { SphereStage } from "./sphere-stage.ts";
import type { SphereState } from "./sphere-state.ts";
import type { SphereStatus } from "./sphere-types.ts";

const THROTTLE_MS = 250;
const HEAT_FIELDS = Object.freeze([
  "community.favorites",
  "community.comments.length",
  "community.comments[].likes",
  "curation.priority",
  "curation.preview_favorites",
]);

export interface StatusSources {
  state: SphereState;
  globe: Globe;
  loader: CoverLoader;
  panels: AmbientPanels;
  stage: SphereStage | null;
  framePending: boolean;
}

export function describeSphere(sources: StatusSources): SphereStatus {
  const { state, globe, loader, panels, stage } = sources;
  const { catalogue, batch, tileRooms, topology, colony } = globe;
  const { minRooms, maxRooms, minRadius, maxRadius } = SPHERE_LIMITS;
  const thumbnails = [...globe.thumbnails.values()];
  const count = (wanted: ThumbnailState) => thumbnails.filter((one) => one === wanted).length;
  const occupied = tileRooms.filter(Boolean).length;
  const { shuffle } = state;
  return {
    visible: state.visible,
    paused: state.paused,
    destroyed: state.destroyed,
    available: stage !== null && !state.contextLost && !state.error,
    error: state.error,
    phase: state.motion.phase,
    totalRooms: catalogue.length,
    capacity: tileRooms.length,
    radiusScale: sphereRadiusForCount(catalogue.length),
    radiusRange: [minRadius, maxRadius],
    roomThresholds: [minRooms, maxRooms],
    sampleLimit: maxRooms,
    uniqueCount: batch.length,
    occupiedCount: occupied,
    emptyCount: tileRooms.length - occupied,
    batchIds: batch.map(roomKey),
    tileRoomIds: tileRooms.map(roomKey),
    detail: topology?.detail ?? -1,
    hexagons: topology?.hexagons ?? 0,
    pentagons: topology?.pentagons ?? 0,
    atlasSize: globe.atlas?.size ?? 0,
    zoomFactor: state.zoom,
    loading: loader.loading,
    loadedCount: count("loaded"),
    failedCount: count("failed"),
    pendingCount: count("pending"),
    imagesInFlight: loader.inFlight,
    maxImagesInFlight: loader.maxInFlight,
    batchVersion: globe.batchVersion,
    bag: globe.deck.status,
    lastPickId: state.lastPickId,
    drawCalls: stage?.renderer.info.render.calls ?? 0,
    rafActive: sources.framePending,
    contextLost: state.contextLost,
    blurred: state.blurred,
    pageSuspended: state.pageSuspended,
    autoRotating: state.active && state.ambient,
    autoRotationSpeed: SPHERE_AMBIENT.speed,
    ambientMode: catalogue.length > maxRooms ? "replace-outside-sample" : "regrow-existing",
    ambientPanels: panels.swap?.cells.length ?? 0,
    ambientPhase: panels.swap?.phase ?? "idle",
    ambientReplacementCount: panels.replacements,
    visualMode: "transparent-shell-colony",
    surfaceBody: false,
    rearFaces: "dim-photographic-hemisphere",
    backgroundMotion: "quaternion-parallax",
    glowStyle: "thumbnail-dominant-color",
    breathing: state.active && state.motionAllowed,
    breathPeriodRange: [3, 5],
    dustCount: colony?.dustCount ?? 0,
    tileScaleRange: [colony?.minSize ?? 0, colony?.maxSize ?? 0],
    sizeBins: { ...colony?.sizeBins },
    heatSources: [...new Set(colony?.profiles.map(({ source }) => source))],
    heatFields: HEAT_FIELDS,
    curatedCount: batch.filter(roomCuration).length,
    transitionPhase: shuffle ? sphereShuffleFrame(performance.now() - shuffle.start).phase : "idle",
    transitionMs: shuffle ? SHUFFLE_MS : 0,
  };
}

/** Tells the owner of a shown sphere its status: once a microtask at most, and only what is new. */
export class StatusPublisher {
  builds = 0;
  private builtAt = -Infinity;
  private queued = false;
  private delivered = "";

  constructor(
    private readonly state: SphereState,
    private readonly describe: () => SphereStatus,
    private readonly deliver?: (status: SphereStatus) => void,
  ) {}

  private get shown() {
    return this.state.visible && !document.hidden;
  }

  publish(throttled = false) {
    if (throttled && performance.now() - this.builtAt < THROTTLE_MS) return;
    if (this.queued || !this.shown) return;
    this.queued = true;
    queueMicrotask(() => {
      this.queued = false;
      if (this.shown) this.build();
    });
  }

  private build() {
    this.builtAt = performance.now();
    this.builds++;
    const status = this.describe();
    const text = JSON.stringify(status);
    if (text === this.delivered) return;
    this.delivered = text;
    this.deliver?.(status);
  }
}
