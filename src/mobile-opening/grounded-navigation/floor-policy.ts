/** Metres. Heights with `Offset` count from the room's floor height. */
export interface GroundedFloorPolicy {
  /** The evidence that every contact and proof carries. */
  readonly version: string;
  readonly footRadius: number;
  readonly bodyRadius: number;
  readonly minUpwardFaceNormalY: number;
  readonly maxFootprintSpread: number;
  readonly minFloorOffset: number;
  readonly maxFloorOffset: number;
  readonly rootSkin: number;
  /** Between two samples of a sweep. */
  readonly maxStep: number;
  /** Between a given root and the one that is measured. */
  readonly maxRootGap: number;
  readonly sweepSpacing: number;
  readonly sideContactDepth: number;
  /** Its absence marks the historical policy. The body queries here test the whole body regardless. */
  readonly lowFurnitureMaxHeight?: number;
}

export const GROUNDED_FLOOR_LEGACY_POLICY: GroundedFloorPolicy = Object.freeze({
  version: "legacy-grounded-floor/experiment-20261028-r2",
  footRadius: 0.18,
  bodyRadius: 0.23,
  minUpwardFaceNormalY: 0,
  maxFootprintSpread: 0.045,
  minFloorOffset: -0.08,
  maxFloorOffset: 0.062,
  rootSkin: 0.006,
  maxStep: 0.06,
  maxRootGap: 0.035,
  sweepSpacing: 0.005,
  sideContactDepth: 0.04,
});

export const GROUNDED_FLOOR_POLICY: GroundedFloorPolicy = Object.freeze({
  ...GROUNDED_FLOOR_LEGACY_POLICY,
  version: "tolvane-grounded-floor/playable-20261028-r1",
  maxFootprintSpread: 0.06,
  lowFurnitureMaxHeight: 0.5,
});

export const GROUNDED_FLOOR_POLICIES = [GROUNDED_FLOOR_POLICY, GROUNDED_FLOOR_LEGACY_POLICY];
