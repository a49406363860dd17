/**
 * Records and restores the clocks of one actor: its mixer, its blends and its layers. The nodes'
 * transforms and morph weights are not part of it; whoever tries a pose saves those itself.
 */
import {
  type AnimationAction,
  type AnimationMixer,
  BufferGeometry,
  Material,
  Object3D,
  Skeleton,
  type SkinnedMesh,
} from "three";
import type { PlanningToken, PlanningTokens } from "./planning-tokens.ts";

const POSE_FIELDS = [
  "currentMotion",
  "currentLibraryAction",
  "poseMode",
  "actionId",
  "actionTime",
  "kneelingWeight",
  "libraryFloor",
  "poseBlend",
  "poseBlendTarget",
  "everyday",
] as const;

/** A `Character`, or a planning copy of one. */
export interface AnimatedActor extends Partial<Record<(typeof POSE_FIELDS)[number], unknown>> {
  root: Object3D;
  mixer: AnimationMixer;
  locomotionBlend?: object;
  disposed?: boolean;
  gait?: Partial<PlanningTokens> | null;
  idleLife?: Partial<PlanningTokens> | null;
}

export interface PlanningAnimationState {
  /** Null when the actor is disposed, has another mixer, or a layer can't record itself. */
  capture(): PlanningToken | null;
  /** True when everything came back. A token may be restored any number of times. */
  restore(token: PlanningToken): boolean;
  release(token: PlanningToken): boolean;
}

/** The lists that a mixer keeps to itself. */
interface MixerInternals {
  _actions: (AnimationAction & { _interpolants: unknown })[];
  _bindings: { buffer: unknown; binding: unknown }[];
  _controlInterpolants: { resultBuffer: unknown }[];
}

/**
 * What the recorded graph reaches but others own: node transforms, clips and shared scratch.
 * Track readers and node bindings are left out too: they hold nothing but caches, and walking them
 * would cost more than all the rest, at every frame that the planner samples.
 */
function borrowedValues({ root, mixer }: AnimatedActor): Set<unknown> {
  const borrowed = new Set<unknown>();
  root.traverse((node) => {
    const { position, quaternion, rotation, scale, matrix, matrixWorld } = node;
    const { morphTargetInfluences, material } = node as Partial<SkinnedMesh>;
    for (const part of [position, quaternion, rotation, scale, matrix, matrixWorld])
      borrowed.add(part);
    borrowed.add(morphTargetInfluences).add(material);
  });
  const { _actions, _bindings, _controlInterpolants } = mixer as unknown as MixerInternals;
  for (const action of _actions) borrowed.add(action.getClip()).add(action._interpolants);
  for (const { binding } of _bindings) borrowed.add(binding);
  for (const { resultBuffer } of _controlInterpolants) {
    if (!_bindings.some(({ buffer }) => buffer === resultBuffer)) borrowed.add(resultBuffer);
  }
  return borrowed;
}

/** One object as it was: what it holds, and how to make it so again without changing its identity. */
interface Saved {
  holds: Iterable<unknown>;
  restore(): void;
}

function saveRecord(record: object): Saved {
  const fields = { ...record };
  return {
    holds: Object.values(fields),
    restore() {
      for (const key of Object.keys(record)) {
        if (!(key in fields)) Reflect.deleteProperty(record, key);
      }
      // Unlike an assignment, this passes over getters and frozen fields.
      for (const [key, field] of Object.entries(fields)) Reflect.set(record, key, field);
    },
  };
}

function save(value: object): Saved {
  if (ArrayBuffer.isView(value)) {
    const buffer = value as Float64Array;
    const contents = buffer.slice();
    return { holds: [], restore: () => buffer.set(contents) };
  }
  if (Array.isArray(value) && !Object.isFrozen(value)) {
    const items = [...value];
    return { holds: items, restore: () => value.splice(0, Infinity, ...items) };
  }
  if (value instanceof Map) {
    const entries = [...value];
    const restore = () => {
      value.clear();
      for (const [key, entry] of entries) value.set(key, entry);
    };
    return { holds: entries.flat(), restore };
  }
  if (value instanceof Set) {
    const members = [...value];
    const restore = () => {
      value.clear();
      for (const member of members) value.add(member);
    };
    return { holds: members, restore };
  }
  return saveRecord(value);
}

const SCENE_CLASSES = [Object3D, Material, BufferGeometry, Skeleton];

/** Saves all that can be reached from `roots`, depth first. */
function saveGraph(roots: readonly unknown[], borrowed: ReadonlySet<unknown>): Saved[] {
  const saved = new Map<object, Saved>();
  const enter = (value: unknown) => {
    if (typeof value !== "object" || !value || borrowed.has(value) || saved.has(value)) return;
    if (SCENE_CLASSES.some((kind) => value instanceof kind)) return;
    const entry = save(value);
    saved.set(value, entry);
    for (const held of entry.holds) enter(held);
  };
  for (const root of roots) enter(root);
  return [...saved.values()];
}

interface LayerState {
  layer: Partial<PlanningTokens>;
  token: PlanningToken;
}

interface Capture {
  gait: AnimatedActor["gait"];
  idleLife: AnimatedActor["idleLife"];
  layers: LayerState[];
  /** The pose fields that the actor held as its own. */
  fields: Map<string, unknown>;
  graph: Saved[];
}

function releaseLayers(layers: readonly LayerState[]): void {
  for (const { layer, token } of layers) layer.releasePlanningState?.(token);
}

function captureLayers({ gait, idleLife }: AnimatedActor): LayerState[] | null {
  const layers: LayerState[] = [];
  for (const layer of [gait, idleLife]) {
    if (!layer) continue;
    const token = layer.capturePlanningState?.();
    if (!token) {
      releaseLayers(layers);
      return null;
    }
    layers.push({ layer, token });
  }
  return layers;
}

export function createPlanningAnimationState(actor: AnimatedActor): PlanningAnimationState {
  const { mixer } = actor;
  const captures = new WeakMap<PlanningToken, Capture>();
  const isBound = () => !actor.disposed && actor.mixer === mixer;
  return {
    capture() {
      const layers = isBound() && captureLayers(actor);
      if (!layers) return null;
      const own = POSE_FIELDS.filter((field) => Object.hasOwn(actor, field));
      const fields = new Map(own.map((field) => [field, actor[field]]));
      const roots = [mixer, actor.locomotionBlend, ...POSE_FIELDS.map((field) => actor[field])];
      const graph = saveGraph(roots, borrowedValues(actor));
      const token = Object.freeze({});
      captures.set(token, { gait: actor.gait, idleLife: actor.idleLife, layers, fields, graph });
      return token;
    },
    restore(token) {
      const capture = captures.get(token);
      if (!capture || !isBound()) return false;
      if (capture.gait !== actor.gait || capture.idleLife !== actor.idleLife) return false;
      for (const saved of capture.graph) saved.restore();
      for (const field of POSE_FIELDS) {
        if (capture.fields.has(field)) actor[field] = capture.fields.get(field);
        else delete actor[field];
      }
      return capture.layers.every((state) => state.layer.restorePlanningState?.(state.token));
    },
    release(token) {
      releaseLayers(captures.get(token)?.layers ?? []);
      return captures.delete(token);
    },
  };
}
