import type { PetSnapshot } from "../../../lib/game/pets/actor/pet-actor.ts";
import type { PetFootprintProfile } from "../../../lib/game/pets/model/footprint.ts";

function summarize({ schema, size, feet, turnEnvelope }: PetFootprintProfile) {
  const sweptFeet = turnEnvelope?.feet.map(({ points, ...foot }) => ({
    ...foot,
    pointCount: points.length,
  }));
  const envelope = turnEnvelope && { ...turnEnvelope, feet: sweptFeet };
  return {
    schema,
    size,
    feet,
    diagnostic: "summary",
    fullData: "petFootprints",
    turnEnvelope: envelope,
  };
}

export type PetFootprintDiagnostics = ReturnType<typeof createPetFootprintDiagnostics>;

/** Whole profiles are long, so they have an attribute of their own, written only when they change. */
export function createPetFootprintDiagnostics({ dataset }: HTMLElement) {
  const summaries = new WeakMap<PetFootprintProfile, ReturnType<typeof summarize>>();
  let shown: { id: string; profile: PetFootprintProfile }[] = [];

  function clear(): void {
    shown = [];
    delete dataset.petFootprints;
  }

  clear();
  return {
    summary(profile?: PetFootprintProfile | null) {
      if (!profile) return null;
      if (!summaries.has(profile)) summaries.set(profile, summarize(profile));
      return summaries.get(profile);
    },
    update(members: readonly PetSnapshot[]): void {
      const profiles = members.flatMap(({ selectedId: id, footprintProfile: profile }) =>
        id && profile ? { id, profile } : [],
      );
      const isShown = ({ id, profile }: (typeof shown)[number], at: number) =>
        shown[at].id === id && shown[at].profile === profile;
      if (profiles.length === shown.length && profiles.every(isShown)) return;
      shown = profiles;
      if (profiles.length) dataset.petFootprints = JSON.stringify({ profiles });
      else clear();
    },
    clear,
  };
}
