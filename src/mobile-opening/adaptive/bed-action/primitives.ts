/**
 * The door of this folder: pieces of a recorded way into bed. They fit together only through their
 * records, and nothing in the page puts them together yet.
 */
export {
  type BedWorld,
  createBedWorldFromSnapshot,
} from "./bed-world.ts";
export { runBedPreparation } from "./preparation.ts";
export { REAL_BED_ROOM, realBedObjects, realBedSnapshotSteps } from "./real-bed.ts";
export { type BedActor, createBedSkinSampler } from "./skin-sampler.ts";
export type { SupportWorld } from "./support-world.ts";
export {
  advanceSupportedMotion,
  createSupportedMotion,
  type SupportedMotionState,
  stepSupportedMotion,
} from "./supported-motion.ts";
export { createBedRecoveryWorld, createBedSupportedRecovery } from "./supported-recovery.ts";
export {
  applyBedTrackPose,
  assertBedTrackRig,
  BED_SCOPE,
  bedGeometryHash,
  bytesHash,
} from "./track.ts";
export {
  BED_TRACK_LIMITS,
  type BedTrack,
  type BedTrackRecovery,
  createBedTrajectoryPlayer,
} from "./trajectory-player.ts";
export {
  BED_WORLD_LIMITS,
  type BedWorldSnapshot,
  createBedWorldSnapshotSteps,
} from "./world-snapshot.ts";
