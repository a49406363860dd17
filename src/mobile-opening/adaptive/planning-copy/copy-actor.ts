import { type AnimationAction, AnimationClip, AnimationMixer, type Vector3 } from "three";
import { ActionBlend } from "../../../lib/game/action-blend.ts";
import type { Character } from "../../../lib/game/character/character.ts";
import { createCharacterAnatomy } from "../../../lib/game/character/character-anatomy.ts";
import { updateWorld } from "../../../lib/game/character/rig-space.ts";
import { type CopyTree, cloneData, type NodeCopies } from "./copy-tree.ts";
import type { PlanningTrialScope } from "./presence-planning-trials.ts";

/** Pure queries that the watering installs on a resident. */
export interface WateringHints {
  wateringApproach?(anchor: object): Vector3 | null | undefined;
  wateringToolReach?(anchor: object): WateringToolReach | null | undefined;
}

export interface WateringToolReach {
  /** The height to stand on. */
  floor?: number;
  /** Of the right wrist. */
  target?: Vector3;
  floorAnchor?: { floorY: number };
}

/** A character over nodes of its own. It has no gait before its native adapters are made. */
export interface PlanningActor extends Character, WateringHints {
  readonly planningSourceActor: Character;
  planningMotion?: { resetPlanningState(): { status: string; reason?: string } };
  planningTrialScope?: PlanningTrialScope;
}

/** What a body is doing, when it is doing nothing. */
export const NO_ACTIVITY = {
  currentMotion: "",
  currentLibraryAction: "",
  poseMode: "",
  actionId: "",
  actionTime: 0,
  kneelingWeight: 0,
  poseBlend: undefined,
  poseBlendTarget: undefined,
} satisfies Partial<Character>;

/** Tracks that address a node by its id are led to the copy; all others are shared. */
function copyAction(action: AnimationAction, mixer: AnimationMixer, nodes: NodeCopies) {
  const ids = new Map(Array.from(nodes, ([node, copy]) => [node.uuid, copy.uuid]));
  const clip = action.getClip();
  const tracks = clip.tracks.map((track) => {
    const [target] = track.name.split(".");
    const id = ids.get(target);
    return id
      ? Object.assign(track.clone(), { name: id + track.name.slice(target.length) })
      : track;
  });
  const copy = mixer.clipAction(
    new AnimationClip(clip.name, clip.duration, tracks, clip.blendMode),
  );
  copy.setLoop(action.loop, action.repetitions).clampWhenFinished = action.clampWhenFinished;
  return copy;
}

/** Motions are installed and evicted while a copy lives; the returned step brings it in line. */
export function followLibrary(visible: Character, actor: Character, nodes: NodeCopies): () => void {
  const copies = new Map<AnimationAction, AnimationAction>();
  return () => {
    const installed = new Set(visible.libraryActions.values());
    for (const [action, copy] of copies) {
      if (installed.has(action)) continue;
      actor.mixer.uncacheClip(copy.stop().getClip());
      copies.delete(action);
    }
    actor.libraryFloor = visible.libraryFloor;
    actor.libraryActions.clear();
    for (const [id, action] of visible.libraryActions) {
      const copy = copies.get(action) ?? copyAction(action, actor.mixer, nodes);
      copies.set(action, copy);
      actor.libraryActions.set(id, copy);
    }
  };
}

function copyBones(visible: Character, nodes: NodeCopies): Character["bones"] {
  const bones = Object.create(null);
  for (const [name, bone] of Object.entries(visible.bones)) {
    bones[name] = bone && nodes.get(bone);
    if (!bones[name]) throw new TypeError("Planning bone alias is outside the original root");
  }
  return bones;
}

/** The constructor would load and fit a model, so the fields are set one by one. */
export function copyActor(visible: Character, { root, nodes, skeletons }: CopyTree): PlanningActor {
  const { height, npc, unrealRig, contactMeasurements, base, rest, seatedFeet } = visible;
  const model = nodes.get(visible.model) ?? root;
  const bones = copyBones(visible, nodes);
  const mixer = new AnimationMixer(model);
  const actor: PlanningActor = Object.create(Object.getPrototypeOf(visible));
  Object.assign(actor, {
    ...cloneData({ height, npc, unrealRig, contactMeasurements, base, rest, seatedFeet }, nodes),
    ...NO_ACTIVITY,
    root,
    model,
    bones,
    mixer,
    anatomy: { ...createCharacterAnatomy(root, bones), target: visible.anatomy.target },
    locomotion: Object.fromEntries(
      Object.entries(visible.locomotion).map(([name, action]) => [
        name,
        copyAction(action, mixer, nodes),
      ]),
    ),
    locomotionBlend: new ActionBlend(),
    libraryActions: new Map(),
    ownedMaterials: new Set(),
    disposed: false,
    syncAppearance() {
      actor.localEffects?.sync();
      updateWorld(root);
      for (const skeleton of skeletons) skeleton.update();
    },
  } satisfies Partial<Character>);
  return Object.defineProperty(actor, "planningSourceActor", { value: visible });
}
