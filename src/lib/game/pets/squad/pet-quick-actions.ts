import type { PetBehavior } from "../actor/pet-actor.ts";
import { motionsForPet } from "../catalog/pet-motions.ts";

interface Labelled {
  id: string;
  label: string;
  en: string;
  /** "resume-world" hands the pet back to its own day. */
  interactionIntent?: "resume-world";
}

type BehaviorAction = Labelled & { type: "behavior"; value: PetBehavior };
type MotionAction = Labelled & { type: "motion"; value: string };
export type PetQuickAction = BehaviorAction | MotionAction;

const behavior = (value: PetBehavior, label: string, en: string): BehaviorAction => {
  return { id: `pet-${value}`, label, en, type: "behavior", value };
};

const motion = (name: string, value: string, label: string, en: string): MotionAction => {
  return { id: `pet-${name}`, label, en, type: "motion", value };
};

const BEHAVIORS: readonly BehaviorAction[] = [
  { ...behavior("auto", "自由活动", "Explore"), interactionIntent: "resume-world" },
  behavior("run", "跑一跑", "Run"),
  behavior("stay", "站好", "Stay"),
  behavior("sit", "坐下", "Sit"),
  behavior("rest", "休息", "Rest"),
];
const GROOM = motion("groom", "Lick", "舔舔毛", "Groom");
const HOWL = motion("howl", "Idle_6", "长啸", "Howl");
const BARK = motion("bark", "bark", "吠叫", "Bark");

/** A pet's menu: its behaviours, then what is typical of its kind, then all its other motions. */
export function petQuickActions(
  id: string | null,
  behaviors: readonly PetBehavior[] = [],
): PetQuickAction[] {
  const motions = motionsForPet(id);
  if (!id || !motions.length) return [];
  const has = ({ value }: MotionAction) => motions.some((each) => each.id === value);
  const typical = id.startsWith("cat-") ? GROOM : has(HOWL) ? HOWL : BARK;
  return [
    ...BEHAVIORS.filter(({ value }) => behaviors.includes(value)),
    ...(has(typical) ? [typical] : []),
    ...motions
      .filter((each) => each.id !== typical.value)
      .map((each) => motion(`motion-${each.id}`, each.id, each.name, each.id.replaceAll("_", " "))),
  ];
}
