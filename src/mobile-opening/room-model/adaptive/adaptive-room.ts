/** The room of the adaptive engine: what it adds to the record that every engine is handed. */
import type { FurnitureContactSurface } from "../../body/surfaces/furniture-contact-surface.ts";
import type { GeometryQueries } from "../../geometry/presence-geometry-runtime.ts";
import type { EmptyFloorGraph, ProvedFloorGraph } from "../floor/floor-graph.ts";
import type { FootstepResolver } from "../footstep-surfaces.ts";
import type { BedAnchor, PlantAnchor, ResidentRoom, SeatAnchor } from "../resident-room.ts";
import type { SeatFrame } from "../seat-frame.ts";
import type { ContactSurfaceReport } from "./contact-report.ts";
import type { EnvironmentSurfaceReport } from "./environment-report.ts";

/** Its `yaw` faces the bed from the approach; its head is the local +y of `quaternion`. */
export interface AdaptiveBedAnchor extends BedAnchor {
  contactSurface: FurnitureContactSurface | null;
  orientationFrame: SeatFrame | null;
  orientationSource: "verified-profile" | "measured-headboard";
}

/** Its `yaw` is the seated facing: to the desk if it has one, else to the approach. */
export interface AdaptiveSeatAnchor extends SeatAnchor {
  sourceCategory: string | null;
  seatSurface: FurnitureContactSurface | null;
  seatFrame: SeatFrame | null;
  deskSurface: FurnitureContactSurface | null;
}

export interface AdaptivePlantAnchor extends PlantAnchor {
  poseGeometry: GeometryQueries;
}

export interface AdaptiveAnchors {
  beds: AdaptiveBedAnchor[];
  seats: AdaptiveSeatAnchor[];
  plants: AdaptivePlantAnchor[];
}

export interface AdaptiveRoom extends ResidentRoom {
  /** Tell the two apart with `hasFloor`. */
  graph: ProvedFloorGraph | EmptyFloorGraph;
  /** Hits name the building "floor" and all else "objects". */
  actionGeometry: GeometryQueries;
  triangles: number;
  footstepSurfaceAt: FootstepResolver;
  anchors: AdaptiveAnchors;
  readonly bed: AdaptiveBedAnchor | null;
  readonly work: AdaptiveSeatAnchor | null;
  readonly relax: AdaptiveSeatAnchor | null;
  readonly plant: AdaptivePlantAnchor | null;
  /** For developers; measured anew at every call. Neither report permits an action. */
  getContactSurfaceReport(): ContactSurfaceReport;
  getEnvironmentSurfaceReport(): EnvironmentSurfaceReport;
}
