/** Kept apart from `controller.ts`, which parts of this runtime import. */
export const loadPetRuntime = () => import("./room-pet-runtime.ts");
export type PetRuntime = Awaited<ReturnType<typeof loadPetRuntime>>;
