import { Matrix4, Vector3 } from "three";
import type { Clip } from "../figures/figure-glb.ts";
import { pictogram } from "../figures/pictogram.ts";
import { boneMatrices, type Point, turn } from "../figures/rig.ts";
import { tailBone } from "./anatomy.ts";
import { type Animal, scaled } from "./sculpt/animal.ts";

/** From the animal's right and slightly from above, so that its ears and legs stand apart. */
const VIEW = new Matrix4().makeRotationFromQuaternion(turn(8, 62));
const TAIL = [0, 1, 2, 3, 4].map(tailBone);

/** What begins or ends a posture shows it best at the other end of its clip. */
const momentOf = (name: string) => (/start/i.test(name) ? 0.85 : /end$/i.test(name) ? 0.2 : 0.4);

/** A pictogram of the animal in the middle of a motion. */
export function petGlyph({ anatomy, scale }: Animal, { name, pose }: Clip): string {
  const { turns, slides = {} } = pose(momentOf(name));
  const ownSlides = Object.entries(slides).map(([bone, slide]) => [bone, scaled(slide, 1 / scale)]);
  const moves = boneMatrices(anatomy.skeleton, { turns, slides: Object.fromEntries(ownSlides) });
  /** Where a bone has taken a point of the animal at rest, by default its own joint. */
  const seen = (bone: string, rest?: Point) => {
    const joint = anatomy.skeleton.findIndex(({ name }) => name === bone);
    const { at } = anatomy.skeleton[joint]!;
    const point = new Vector3(...(rest ?? at)).sub(new Vector3(...at));
    return point.applyMatrix4(moves[joint]!).applyMatrix4(VIEW);
  };
  const onHead = (...point: Point) => seen("head", anatomy.onHead(point));
  const skull = seen("head", anatomy.skull);
  return pictogram(
    [
      { through: ["hips", "spine", "chest"].map((bone) => seen(bone)), width: 3.8 },
      { through: [seen("chest"), skull], width: 3 },
      { through: [skull], width: 5 },
      { through: [skull, onHead(0, -0.25, 1.2)], width: 2.2 },
      ...[0.75, -0.75].map((x) => ({ through: [skull, onHead(x, 1.35, -0.1)], width: 1.6 })),
      ...anatomy.legs.map(({ bones }) => ({
        through: bones.map((bone) => seen(bone)),
        width: 1.7,
      })),
      { through: TAIL.map((bone) => seen(bone)), width: 1.5 },
    ],
    17,
  );
}
