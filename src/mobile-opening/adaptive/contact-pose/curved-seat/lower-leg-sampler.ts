/** The skin below the knees: chosen once by its weights, and read again for every pose. */
import type { Mesh, SkinnedMesh } from "three";
import { SIDES, type Side, skinnedMeshes } from "../../../../lib/game/character/character-rig.ts";
import { updateWorld } from "../../../../lib/game/character/rig-space.ts";
import { type MeasuredActor, subtreeOf } from "../../../../lib/game/character/skin-samples.ts";
import type { SkinRef } from "../../../body/pose/anatomical-sole.ts";
import type { SkinVertex } from "../../../body/pose/body-skin.ts";
import { pinRig } from "../../../body/pose/rig-pins.ts";
import type { InvalidEnvelope } from "../../../body/surfaces/seat-envelope.ts";
import { invalid, isFiniteVertex, vertexReader, visitSlice } from "./curved-envelope.ts";
import type { Steps } from "./curved-records.ts";

interface Weighted {
  influences: { bone: string | undefined; weight: number }[];
}

interface LowerLegTag extends Weighted {
  side: Side;
  region: "original-lower-leg";
}

export type LowerLegRow = SkinVertex & LowerLegTag;

export interface LowerLegSampler {
  snapshotSteps(): Steps<LowerLegRow[] | InvalidEnvelope>;
}

const OWNED_WEIGHT = 0.65;
const LEAST_WEIGHT = 1e-5;

/** A weight that is no number is kept, for the caller to refuse. */
export function influencesOf(mesh: SkinnedMesh, index: number): Weighted["influences"] {
  const { skinIndex, skinWeight } = mesh.geometry.attributes;
  if (!skinIndex || !skinWeight) return [];
  return [0, 1, 2, 3]
    .map((slot) => ({
      bone: mesh.skeleton.bones[skinIndex.getComponent(index, slot)]?.name,
      weight: skinWeight.getComponent(index, slot),
    }))
    .filter(({ weight }) => !Number.isFinite(weight) || weight > LEAST_WEIGHT);
}

export function selectCurvedLowerLegRows<Row extends Weighted>(
  { bones }: Pick<MeasuredActor, "bones">,
  rows: readonly Row[],
): (Row & LowerLegTag)[] {
  const owners = SIDES.map(
    (side) => new Set(Array.from(subtreeOf(bones[`${side}Leg`]), ({ name }) => name)),
  );
  return rows.flatMap((row) => {
    const [left, right] = owners.map((names) =>
      row.influences.reduce(
        (sum, { bone = "", weight }) => sum + (names.has(bone) ? weight : 0),
        0,
      ),
    );
    if (Math.max(left, right) < OWNED_WEIGHT) return [];
    return [{ ...row, side: left >= right ? "Left" : "Right", region: "original-lower-leg" }];
  });
}

const isSound = ({ influences }: Weighted) =>
  influences.every(({ bone, weight }) => bone !== undefined && Number.isFinite(weight));

export function createOriginalCurvedLowerLegSampler(
  character: MeasuredActor,
  { current = (): boolean => true } = {},
): LowerLegSampler {
  const { root, model, bones } = character;
  const [meshes, hasRig] = [skinnedMeshes(model), pinRig(character)];
  const holds = () => current() && SIDES.every((side) => bones[`${side}Leg`]) && hasRig();
  const changed = invalid("original-lower-leg-source-changed");
  let refs: (SkinRef & LowerLegTag)[] | null = null;

  function* choose(): Steps<typeof refs> {
    const chosen: (SkinRef & LowerLegTag)[] = [];
    for (const mesh of meshes) {
      const { count } = mesh.geometry.attributes.position;
      for (let next = 0; next < count; ) {
        if (!holds()) return null;
        const rows: (SkinRef & Weighted)[] = [];
        next = visitSlice(next, count, (index) =>
          rows.push({ mesh, index, influences: influencesOf(mesh, index) }),
        );
        if (!rows.every(isSound)) return null;
        chosen.push(...selectCurvedLowerLegRows(character, rows));
        yield { stage: "curved-original-leg-source", vertices: next, refs: chosen.length };
      }
    }
    return holds() ? chosen : null;
  }

  return {
    *snapshotSteps() {
      const chosen = (refs ??= yield* choose());
      if (!chosen) return changed;
      const rows: LowerLegRow[] = [];
      while (rows.length < chosen.length) {
        if (!holds()) return changed;
        updateWorld(root);
        const readers = new Map<Mesh, ReturnType<typeof vertexReader>>();
        const before = rows.length;
        visitSlice(before, chosen.length, (at) => {
          const { mesh, index, ...tag } = chosen[at];
          if (!readers.has(mesh)) readers.set(mesh, vertexReader(mesh));
          rows.push({ ...readers.get(mesh)!(index), ...tag });
        });
        if (!rows.slice(before).every(isFiniteVertex)) return changed;
        yield { stage: "curved-original-leg-vertices", vertices: rows.length };
      }
      return holds() ? rows : changed;
    },
  };
}
