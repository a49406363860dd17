import type { Side } from "../../../../lib/game/character/character-rig.ts";
import type { MeasuredActor } from "../../../../lib/game/character/skin-samples.ts";
import type { Triple } from "../../../../lib/numbers.ts";
import type { SavedBones } from "../../../body/pose/saved-bones.ts";
import type { FloorAnchor } from "../anchors.ts";
import type { FootSwing } from "./foot-swing.ts";
import type { SoleReading } from "./ground.ts";
import { type LegOverlay, NO_OVERLAY } from "./leg-overlay.ts";
import type { Footprints } from "./legs.ts";

export type Walker = MeasuredActor & { rigRevision?: unknown };

/** All that footprints depend on, to be compared part by part. */
export type SupportOwner = readonly unknown[];

export interface HandoffFrame {
  source: "accepted-native-standing-turn";
  key: unknown;
  supportSide: Side;
}

/** The end pose of a standing turn, from which a walk may start. */
export interface AcceptedStandingSupport {
  floor: FloorAnchor;
  owner: SupportOwner;
  isSamePose(options?: { ignoreRoot: boolean }): boolean;
  goals: Footprints;
  toes: Record<Side, SavedBones>;
  lateral: Record<Side, number>;
  side: Side;
  key: unknown;
  requestToken: unknown;
  verified: boolean;
}

export interface WalkContact {
  status: "contact";
  sourceHandoff?: HandoffFrame;
  /** The planted side after this frame, and during it. */
  stanceSide: Side;
  supportOwnerDuringFrame: Side;
  landedSide: Side | null;
  /** Metres that the planted foot has moved since the last frame. */
  supportFootDelta: number;
  supportHorizontalDelta: number;
  supportQueries: number;
  clearanceQueries: number;
  clearanceQueryBreakdown: { surfaceDown: number; verticalBoundary: number };
  soleWitnessCounts: Record<Side, number>;
  clearanceWitnessCounts: Record<Side, number>;
  stepProgress: number;
  swing: {
    side: Side;
    duration: number;
    elapsed: number;
    lift: number;
    from: Triple;
    to: Triple;
    trajectory?: "lift-traverse-lower";
    peak?: number;
  } | null;
  cpuMs: number;
  drop: number;
  soleGaps: Record<Side, SoleReading>;
  supporting: Side[];
  maxBoneLengthError: number;
  maxFootDelta: number;
  /** How far the root may go from `origin` in the next frame. */
  rootMotion: {
    origin: Triple;
    maxAdvanceDistance: number;
    completesRemainingPath: boolean;
    reason: "original-planted-leg-reach";
    swingRemaining: number;
  };
  goals: Record<Side, Triple>;
}

export interface WalkRefusal {
  status: "unsupported";
  reason: string;
  lift?: number;
  drop?: number;
  /** With `drop`: what the legs were asked to do. */
  reach?: object;
  side?: Side;
  soleGaps?: Record<Side, SoleReading>;
}

export type WalkTerrainDiagnostic = WalkContact | WalkRefusal;

/** Members are replaced, never edited, so a shallow copy is a checkpoint. */
export interface WalkState extends LegOverlay {
  /** Where the last frame with contact left the feet. */
  footprints: Footprints | null;
  stanceSide: Side | null;
  step: FootSwing | null;
  /** Each foot's x in the root's frame. */
  lateral: Record<Side, number> | null;
  owner: SupportOwner | null;
  /** As they were when their foot was planted. */
  stanceToes: Partial<Record<Side, SavedBones>>;
  diagnostic: WalkTerrainDiagnostic | null;
  accepted: AcceptedStandingSupport | null;
  handoff: HandoffFrame | null;
  /** The request whose turn the walk started from. */
  lease: unknown;
}

export const NOT_WALKING: Readonly<WalkState> = Object.freeze({
  ...NO_OVERLAY,
  footprints: null,
  stanceSide: null,
  step: null,
  lateral: null,
  owner: null,
  stanceToes: {},
  diagnostic: null,
  accepted: null,
  handoff: null,
  lease: null,
});

export function supportOwner(
  { root, model, rigRevision }: Walker,
  floor: FloorAnchor,
): SupportOwner {
  const { poseGeometry: geometry, navigationGraph: graph, floorY } = floor;
  root.parent?.updateWorldMatrix(true, false);
  return [
    geometry,
    geometry?.getRevision(),
    floorY,
    graph,
    graph?.nodes,
    graph?.nodes.length,
    graph?.maxStep,
    rigRevision ?? model.userData.rigRevision,
    root.parent,
    ...(root.parent?.matrixWorld.elements ?? []),
  ];
}

export const isSameOwner = (owner: SupportOwner | null, walker: Walker, floor: FloorAnchor) =>
  owner !== null && supportOwner(walker, floor).every((part, at) => part === owner[at]);
