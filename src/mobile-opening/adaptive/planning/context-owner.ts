import { Vector3 } from "three";
import { positionIn, updateWorld } from "../../../lib/game/character/rig-space.ts";
import type { PosedCharacter, PresenceMotion } from "../contact-pose/motion-types.ts";
import {
  capturePlanningActorSource,
  type PlanningActorSource,
} from "../planning-copy/actor-source.ts";
import {
  createPlanningPoseAuthority,
  type PlanningPoseAuthority,
} from "../planning-copy/pose-authority.ts";
import type { ActionRoom } from "./action-types.ts";

type PlanningSource = Pick<PresenceMotion, "planningOptions" | "getPlanningOptions"> & {
  applyPlanningCalibration(
    ...target: Parameters<PresenceMotion["applyPlanningCalibration"]>
  ): true | ReturnType<PresenceMotion["applyPlanningCalibration"]>;
};

/** Furniture is refused, with a reason, where it can't be copied for planning. */
export type VisibleMotion = Omit<PresenceMotion, keyof PlanningSource> & Partial<PlanningSource>;

export interface ActionContextOptions {
  character: PosedCharacter;
  room: ActionRoom;
  /** The resident's visible motion. */
  motion: VisibleMotion;
  /** The host's present resident and room. Once either is another, the context refuses everything. */
  getCharacter?(): object | null | undefined;
  getRoom?(): object | null | undefined;
}

/** The resident and room that a context was made for. Nothing is ever pinned anew. */
export interface ContextOwner {
  readonly authority: PlanningPoseAuthority;
  readonly source: PlanningActorSource;
  /** Where these joints were, in the root's frame, when the context was made. */
  readonly neutral: Record<"Head" | "LeftArm" | "RightArm", Vector3 | undefined>;
  /** Why the context can't serve any longer, or null. */
  failure(): string | null;
  isCurrent(): boolean;
  /** For the middle of a commit, when the bones hold scales that aren't accepted yet. */
  isCurrentButForPose(): boolean;
  dispose(): void;
}

const SCALE_TOLERANCE = 1e-8;
const scale = new Vector3();

export function pinContextOwner(options: ActionContextOptions): ContextOwner {
  const { character, room, motion, getCharacter = () => character, getRoom = () => room } = options;
  const { root, model, bones } = character;
  const { parent } = root;
  const { adaptiveMeasurements } = motion;
  updateWorld(root);
  const worldScale = root.getWorldScale(new Vector3());
  const authority = createPlanningPoseAuthority(character);
  const source = capturePlanningActorSource(character, { poseAuthority: authority });
  const at = (name: string) => bones[name] && positionIn(root, bones[name]);
  let disposed = false;

  const isServed = () =>
    !disposed &&
    !character.disposed &&
    getCharacter() === character &&
    getRoom() === room &&
    character.root === root &&
    character.model === model &&
    root.parent === parent;
  const isMeasured = () =>
    source.current() &&
    motion.adaptiveMeasurements === adaptiveMeasurements &&
    root.getWorldScale(scale).distanceTo(worldScale) <= SCALE_TOLERANCE;

  return {
    authority,
    source,
    neutral: { Head: at("Head"), LeftArm: at("LeftArm"), RightArm: at("RightArm") },
    failure() {
      if (!isServed()) return "action-owner-changed";
      return isMeasured() ? null : "character-measurements-changed";
    },
    isCurrent: () => isServed() && isMeasured(),
    isCurrentButForPose: () => isServed() && source.current({ ignorePoseScale: true }),
    dispose() {
      disposed = true;
    },
  };
}
