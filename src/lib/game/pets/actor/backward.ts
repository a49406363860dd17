/** How a pet backs away: with a backward gait of its library, or with its walk reversed in time. */
import type { PetMotion } from "../catalog/motion-records.ts";
import { type PetPoint, pointAhead } from "../ground/ground-step.ts";
import { createReversePetWalk, inspectReversePetWalk } from "../model/reverse-walk.ts";
import { bonesOf } from "../model/root-tracks.ts";
import type { LivePet, LoadedPet, PetReverse } from "./actor-state.ts";
import { blockTravel } from "./cancel.ts";
import { play, travelClip } from "./clips.ts";
import { motionTravel } from "./locomotion.ts";
import {
  beginMotionRequest,
  failMotionRequest,
  loadMotionClip,
  retainMotionPack,
} from "./packs.ts";

const REVERSED_WALK_PACE = 0.55;

export const NO_REVERSE: PetReverse = {
  gait: null,
  diagnostics: Object.freeze({ reason: "actor-unavailable", sourceTrackCount: 0, rootName: "" }),
};

function findReverse(actor: LoadedPet): PetReverse {
  const { clips, motionRoot, walkSpeed } = actor;
  const walk = clips.get("walk");
  const rootName = motionRoot?.name ?? "";
  const known = { sourceTrackCount: walk?.tracks.length ?? 0, rootName: rootName.slice(0, 80) };

  const entry = actor.motions.find(({ id }) => id === "Walk_B_RM" || id === "Walk_B_IP");
  const speed = (entry && motionTravel(actor, entry)?.speed) ?? 0;
  if (entry && speed > 0) {
    const gait = { id: entry.id, entry, speed, animationSpeed: speed, mode: "native" as const };
    return { gait, diagnostics: { reason: null, ...known } };
  }
  if (entry || !walk) {
    const reason = walk ? "walk-capability-unresolved" : "walk-clip-missing";
    return { gait: null, diagnostics: { reason, ...known } };
  }

  const limbs = bonesOf(actor.root).filter(({ uuid }) => uuid !== motionRoot?.uuid);
  const walkAndRig = [
    travelClip(actor, walk, { turn: true }),
    new Set(limbs.flatMap(({ name, uuid }) => [name, uuid])),
    rootName,
    motionRoot
      ? { names: new Set([rootName, motionRoot.uuid]), parent: motionRoot.parent }
      : undefined,
  ] as const;
  const diagnostics = { ...known, ...inspectReversePetWalk(...walkAndRig) };
  const clip = createReversePetWalk(...walkAndRig);
  if (!clip) return { gait: null, diagnostics };
  clips.set(clip.name, clip);
  const pace = { speed: REVERSED_WALK_PACE * walkSpeed, animationSpeed: walkSpeed };
  return { gait: { id: clip.name, ...pace, mode: "reversed-walk" }, diagnostics };
}

export function reverseOf(actor: LoadedPet): PetReverse {
  actor.reverse ??= findReverse(actor);
  return actor.reverse;
}

/** The point straight behind the pet that stands for `target`, if that lies nearly there. */
export function pointBehind({ position, heading }: LivePet, target: PetPoint): PetPoint | null {
  const [dx, dz] = [target.x - position.x, target.z - position.z];
  const behind = -(dx * Math.sin(heading) + dz * Math.cos(heading));
  const aside = Math.abs(dx * Math.cos(heading) - dz * Math.sin(heading));
  const fits =
    behind >= 0.08 && behind <= 1 && aside <= 0.12 && Math.atan2(aside, behind) <= Math.PI / 12;
  return fits ? pointAhead(position, heading, -behind) : null;
}

/** The travel waits for as long as `pendingMotion` names this gait. */
export async function loadBackwardClip(pet: LivePet, entry: PetMotion): Promise<void> {
  const load = beginMotionRequest(pet, entry.id);
  if (pet.transitionNext === null) play(pet, "idle");
  try {
    const clip = await loadMotionClip(pet, entry, load);
    if (!clip || !load.current()) return;
    pet.state.pendingMotion = undefined;
    retainMotionPack(pet, entry.group, clip);
  } catch (error) {
    if (!load.current()) return;
    failMotionRequest(pet, error);
    blockTravel(pet);
  }
}
