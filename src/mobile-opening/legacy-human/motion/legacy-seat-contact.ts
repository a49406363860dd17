import { Matrix4, type Object3D, Quaternion, Vector3 } from "three";
import type { Character } from "../../../lib/game/character/character.ts";
import { SIDES } from "../../../lib/game/character/character-rig.ts";
import type { GeometryQueries } from "../../geometry/presence-geometry-runtime.ts";
import { type ActionAnchor, anchorRotation } from "../../room-model/action-request.ts";
import { createRestFrame, pinRestSkin, type RestVertex, restVertices } from "../rest-frame.ts";
import type { SeatContactFit, SeatedLegChain } from "./motion-types.ts";

const MIN_POINTS = 3;
const MAX_POINTS = 96;
const PASSES = 3;
/** Left between the deepest skin and the cushion; metres. */
const GAP = 0.006;

/** The height of this seat's own cushion between two heights. */
export function cushionAt(
  geometry: Pick<GeometryQueries, "down">,
  { key }: Pick<ActionAnchor, "key">,
  { x, z }: { x: number; z: number },
  maxY: number,
  minY: number,
): number | undefined {
  return geometry.down(x, z, maxY, minY, true, 0.55).find(({ id }) => `${id}` === `${key}`)?.y;
}

/** The skin that one sits on: the buttocks and the backs of the upper thighs. */
function sampleSeatedSkin(character: Character) {
  const { bones, height } = character;
  const matrixOf = createRestFrame(character);
  const restPoint = (bone: Object3D) => new Vector3().setFromMatrixPosition(matrixOf(bone));
  const thighs = SIDES.flatMap((side) => {
    const [bone, shin] = [bones[`${side}UpLeg`], bones[`${side}Leg`]];
    return bone && shin ? [{ side, bone, hip: restPoint(bone), knee: restPoint(shin) }] : [];
  });
  const carriers = new Set<unknown>([bones.Hips, ...thighs.map(({ bone }) => bone)]);
  const isSatOn = ({ point, influences }: RestVertex) =>
    influences.reduce((sum, { bone, weight }) => sum + (carriers.has(bone) ? weight : 0), 0) >
      0.8 &&
    thighs.some(
      ({ hip, knee }) =>
        point.z < hip.z && point.y < hip.y + 0.02 * height && point.y > (hip.y + knee.y) / 2,
    );
  const all = [...restVertices(character, 3000, matrixOf)].filter(isSatOn);
  const vertices = all.filter((_, at) => at % Math.ceil(all.length / MAX_POINTS) === 0);

  /** Those points in the root's frame, with the thighs turned as these legs have them. */
  return (legs: readonly SeatedLegChain[]) => {
    const turns = new Map<Object3D, Matrix4>();
    for (const { side, bone, hip, knee } of thighs) {
      const leg = legs.find((chain) => chain.side === side);
      if (!leg) continue;
      const from = knee.clone().sub(hip).normalize();
      const turn = new Quaternion().setFromUnitVectors(from, leg.knee.clone().sub(hip).normalize());
      const pivot = hip.clone().sub(hip.clone().applyQuaternion(turn));
      turns.set(bone, new Matrix4().makeRotationFromQuaternion(turn).setPosition(pivot));
    }
    return vertices.map(({ mesh, index, influences }) => {
      const posed = new Vector3();
      for (const { bone, weight, point } of influences) {
        const turn = turns.get(bone);
        posed.addScaledVector(turn ? point.clone().applyMatrix4(turn) : point, weight);
      }
      return { mesh: mesh.name, index, point: posed };
    });
  };
}

export type LegacySeatContact = ReturnType<typeof createLegacySeatContact>;

/** Finds the seat height at which this actor's own skin just rests on a cushion. */
export function createLegacySeatContact(character: Character) {
  const isCurrent = pinRestSkin(character);
  const seatedSkin = sampleSeatedSkin(character);

  /** Null when too little skin is over the seat, or it would take too large a correction. */
  function fit(
    anchor: ActionAnchor,
    point: Vector3,
    given: number,
    clearance: number,
    hipHeight: number,
    geometry: Pick<GeometryQueries, "down">,
    project: (surface: number) => SeatedLegChain[],
  ): SeatContactFit | null {
    if (!isCurrent()) return null;
    const rotation = anchorRotation(anchor);
    let correction = 0;
    let samples: SeatContactFit["samples"] = [];
    for (let pass = 0; pass < PASSES; pass += 1) {
      const origin = point.clone().setY(given + correction + clearance - hipHeight);
      samples = seatedSkin(project(given + correction)).flatMap((row) => {
        const skin = row.point.applyQuaternion(rotation).add(origin);
        const surface = cushionAt(geometry, anchor, skin, given + 0.12, given - 0.2);
        if (surface === undefined) return [];
        return { ...row, point: skin.toArray(), surface, correction: surface + GAP - skin.y };
      });
      if (samples.length < MIN_POINTS) return null;
      const delta = Math.max(...samples.map((sample) => sample.correction));
      correction += delta;
      const share = correction / character.height;
      if (!(share >= -0.05 && share <= 0.025)) return null;
      if (Math.abs(delta) < 0.002) break;
    }
    const surface = given + correction;
    return { surface, correction, samples, source: "original-legacy-seated-skin" };
  }

  return { fit, isCurrent };
}
