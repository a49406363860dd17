import type { LoadedPet } from "./actor-state.ts";
import { findMotion } from "./clips.ts";
import { isNativeCat } from "./locomotion.ts";

/** Where a clip stands in sitting or lying, and the other clips of its family. */
export interface PetPoseInfo {
  kind: "sit" | "rest";
  phase: "enter" | "hold" | "sleep" | "wake" | "exit";
  start: string;
  hold: string;
  end: string;
  wake: string;
}

function poseLibrary(sit: string, lie: string, sleep: string) {
  const aliases = new Map([["sleep", sleep]]);
  for (const [name, family] of [
    ["sit", sit],
    ["rest", lie],
  ]) {
    aliases.set(name, `${family}_loop_1`);
    aliases.set(`${name}-start`, `${family}_start`);
    aliases.set(`${name}-end`, `${family}_end`);
  }
  return { sit, aliases };
}

const CAT = poseLibrary("Sit", "Lie_belly", "Lie_belly_sleep");
const DOG = poseLibrary("Sitting", "Lie", "Lie_Sleep_loop");
const TRANSFER = /^Trans_(?:LieBelly|LieSide|Sit)_(LieBelly|LieSide|Sit)$/;

const PHASES: [RegExp, PetPoseInfo["phase"]][] = [
  [TRANSFER, "enter"],
  [/_[sS]leep_end$/, "wake"],
  [/_[sS]leep(?:_loop)?$/, "sleep"],
  [/_end$/, "exit"],
  [/_start$/, "enter"],
];

function familyOf(id: string, sit: string): string | undefined {
  const target = TRANSFER.exec(id)?.[1];
  if (target === "Sit" || /^Sit(?:ting)?_/.test(id)) return sit;
  if (target) return target === "LieSide" ? "Lie_side" : "Lie_belly";
  return /^(Lie_side|Lie_belly|Lie)_/.exec(id)?.[1];
}

/** `name` is that of a clip or a motion. */
export function poseInfo(actor: LoadedPet, name: string): PetPoseInfo | null {
  const { sit, aliases } = isNativeCat(actor.choice) ? CAT : DOG;
  const id = aliases.get(name) ?? name;
  const family = familyOf(id, sit);
  if (!family) return null;
  const clip = (part: string) =>
    findMotion(actor, `${family}_${part}`)?.baseAlias ?? `${family}_${part}`;
  return {
    kind: family === sit ? "sit" : "rest",
    phase: PHASES.find(([pattern]) => pattern.test(id))?.[1] ?? "hold",
    start: clip("start"),
    hold: clip("loop_1"),
    end: clip("end"),
    wake: clip(family === "Lie" ? "Sleep_end" : "sleep_end"),
  };
}
