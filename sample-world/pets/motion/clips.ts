/** A clip for any motion of the tables, with strides that fit the speed that the actor gives it. */
import { catTravel } from "../../../src/lib/game/pets/catalog/cat-motions.ts";
import { huskyTravel } from "../../../src/lib/game/pets/catalog/husky-motions.ts";
import type { PetMotion } from "../../../src/lib/game/pets/catalog/motion-records.ts";
import type { PetChoice } from "../../../src/lib/game/pets/catalog/pet-catalog.ts";
import { mix } from "../../figures/fields.ts";
import type { Clip } from "../../figures/figure-glb.ts";
import type { Animal } from "../sculpt/animal.ts";
import { GAITS, striding, turning } from "./gaits.ts";
import { CROUCHING, standing } from "./postures.ts";
import { actFor } from "./repertoire.ts";
import { solve } from "./solve.ts";
import type { Act, Cue } from "./stance.ts";

/** The actor walks a husky faster than its table says. */
const HUSKY_WALK_SPEED = 0.8;
/** Keys a second. A planted paw wanders between keys, so what travels has more. */
const KEY_RATE = { travelling: 96, brief: 30, long: 20 };

/** The speeds that a model states, in metres a second. The husky states none: the actor's own are its. */
export function petLocomotion({ motionLibrary }: PetChoice, { anatomy, scale }: Animal) {
  if (motionLibrary === "husky") return undefined;
  if (motionLibrary === "cat-native") {
    const speed = (gait: string) => catTravel.get(`${gait}_F_RM`)!.speed;
    return { walkSpeed: speed("Walk"), trotSpeed: speed("Trot"), runSpeed: speed("Run") };
  }
  const leg = anatomy.spine * scale;
  // A walk lasts a second: one stride of long legs, two of short ones.
  return { walkSpeed: leg * (leg > 0.29 ? 1.5 : 2.3), trotSpeed: 4.4 * leg, runSpeed: 8 * leg };
}

function gaitTravel({ id, travel }: PetMotion, pet: PetChoice, animal: Animal) {
  if (travel) return travel;
  const own = petLocomotion(pet, animal);
  if (id === "walk" || id === "trot" || id === "run")
    return { speed: own![`${id}Speed`], offset: 0 };
  const { x, z, speed } = (pet.species === "cat" ? catTravel : huskyTravel).get(id)!;
  return { speed: id === "Walk_F_IP" ? HUSKY_WALK_SPEED : speed, offset: Math.atan2(x, z) };
}

function turnAct({ id, travel }: PetMotion, cue: Cue): Act {
  const posture = id.startsWith("Crouch") ? CROUCHING : standing(cue.anatomy);
  const values = travel?.heading?.values;
  if (!values)
    return turning(
      cue,
      (id.includes("_L") ? 1 : -1) * (id.includes("180") ? Math.PI : Math.PI / 2),
      posture,
    );
  return turning(cue, travel.turn, posture, (phase) => {
    const at = phase * (values.length - 1);
    return mix(values[Math.floor(at)]!, values[Math.ceil(at)]!, at % 1) / values.at(-1)!;
  });
}

function travellingAct(
  motion: PetMotion,
  pet: PetChoice,
  animal: Animal,
  cue: Cue,
): Act | undefined {
  if (/^(Crouch_?)?turn/i.test(motion.id)) return turnAct(motion, cue);
  const word = /^(walk|trot|run|crouch)(?:Fast)?(?:_[FBLR]+_(?:IP|RM))?$/i.exec(motion.id)?.[1];
  if (!word) return undefined;
  const { speed, offset } = gaitTravel(motion, pet, animal);
  const gait = GAITS[word.toLowerCase() as keyof typeof GAITS];
  return striding(cue, gait, speed / animal.scale / animal.anatomy.spine, offset);
}

export function motionClip(motion: PetMotion, pet: PetChoice, animal: Animal): Clip {
  const { id: name, duration: seconds } = motion;
  const cue = { anatomy: animal.anatomy, seconds, loop: motion.loop };
  const travelling = travellingAct(motion, pet, animal, cue);
  const act = travelling ?? actFor(name, cue);
  const rate = KEY_RATE[travelling ? "travelling" : seconds < 2 ? "brief" : "long"];
  return {
    name,
    seconds,
    keys: Math.round(rate * seconds) + 1,
    pose: (phase) => solve(animal.anatomy, act(phase), animal.scale),
  };
}
