import { Box3, Vector3 } from "three";
import type {
  GeometryPreparationOptions,
  GeometryQueries,
} from "../geometry/presence-geometry-runtime.ts";
import { MAX_STEP } from "./floor-graph-port.ts";
import type { PresencePreparation } from "./presence-preparation.ts";

/** All that the samples around a standing body can touch. */
export const standingColumn = (
  x: number,
  z: number,
  lowestY: number,
  floorY: number,
  maxStep = MAX_STEP,
  reach = 0.55,
) =>
  new Box3(
    new Vector3(x - reach, lowestY - 0.1, z - reach),
    new Vector3(x + reach, floorY + Math.max(2.2, maxStep + 1.78), z + reach),
  );

/**
 * Indexes a room's meshes only as a search comes near them, each once. It owns a geometry session, and
 * with it perhaps a worker: dispose it.
 */
export function createColumnPreparer(
  geometry: GeometryQueries,
  pace: Pick<PresencePreparation, "current" | "owner" | "check" | "paint" | "resetBudget">,
  options: Omit<GeometryPreparationOptions, "meshKeys" | "current" | "yieldControl">,
) {
  const meshes = geometry.meshDescriptors().map(({ meshKey, bounds }) => ({ meshKey, bounds }));
  const { current, paint } = pace;
  const session = geometry.beginPreparation({ ...options, current, yieldControl: paint });
  const prepared = new Set<string>();
  return {
    /** Answers the keys of the meshes that reach into the box, once they are indexed. */
    async prepare(box: Box3): Promise<string[]> {
      pace.owner();
      const keys = meshes
        .filter(({ bounds }) => bounds.intersectsBox(box))
        .map(({ meshKey }) => meshKey);
      const missing = keys.filter((key) => !prepared.has(key));
      if (!missing.length) return keys;
      await session.prepare(missing);
      pace.check();
      pace.resetBudget();
      for (const key of missing) prepared.add(key);
      return keys;
    },
    dispose: () => session.dispose(),
  };
}
