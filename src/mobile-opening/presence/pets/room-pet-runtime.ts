/** Loaded when a room first asks for pets: their runtime, and all of this folder that needs it. */
export { petCatalog } from "../../../lib/game/pets/pet-runtime.ts";
export { createPetModelPreparation } from "./bytes/pet-model-preparation.ts";
export { resumePetModelReads } from "./bytes/pet-model-read-recovery.ts";
export { pickPet } from "./squad/pet-interaction.ts";
export { createRoomSquad } from "./squad/room-squad.ts";
