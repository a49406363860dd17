/** The door to plant care for rooms, engines and the host. */
export {
  inspectPlantWateringReach,
  measurePlantCareSurface,
  type PlantCareProfile,
  plantCareProfile,
} from "./care-surface.ts";
export { createLegacyPlantCarePose } from "./legacy-plant-care-pose.ts";
export { nominatePlantWateringStation, plantApproachCandidates } from "./plant-approach.ts";
