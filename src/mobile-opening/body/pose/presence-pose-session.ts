import { type Mesh, type Object3D, Quaternion } from "three";
import { nodesOf } from "../../../lib/game/character/character-rig.ts";
import { updateWorld } from "../../../lib/game/character/rig-space.ts";
import {
  capturePresenceLocalTransforms,
  morphWeights,
  TRANSFORM_NUMBERS,
} from "./presence-local-transform-stamp.ts";
import { type PinnedActor, pinBones } from "./rig-pins.ts";
import { blocked, newToken, type Refusal, type Token } from "./verdict.ts";

/** A whole pose that belongs to no actor: any actor of the same rig can take it. */
export type PoseCandidate = Token;

/** Root first, then every node below it, morph weights included. */
type Pose = readonly number[];

interface Exported {
  /** Tells whether two actors have the same nodes in the same tree. */
  rig: string;
  pose: Pose;
  metadata?: object;
}

export interface EvaluateOptions<Result, Metadata> {
  /** Leaves a ready pose on the actor. */
  commit?: boolean;
  check(): Result;
  candidateMetadata?(result: Extract<Result, { status: "ready" }>): Metadata | undefined;
}

export type Evaluated<Result> =
  | (Extract<Result, { status: "ready" }> & { candidate: PoseCandidate; committed?: true })
  | Exclude<Result, { status: "ready" }>
  | Refusal;

export interface PoseSession<Metadata extends object = object> {
  /** Null when the pose isn't finite or the rig has changed. */
  capture(): Token | null;
  restore(token: Token): boolean;
  release(token: Token): boolean;
  canRestore(token: Token): boolean;
  isCurrent(): boolean;
  /** Of the present pose without a token; null when there is no such pose. */
  exportCandidate(token?: Token | null, metadata?: Metadata): PoseCandidate | null;
  metadata(candidate: PoseCandidate): Metadata | undefined;
  applyCandidate(candidate: PoseCandidate, options?: { preserveRoot?: boolean }): boolean;
  interpolateCandidates(from: PoseCandidate, to: PoseCandidate, t: number): PoseCandidate | null;
  /** The actor gets its pose back unless a ready one is committed, also when something throws. */
  evaluate<Result extends { status: string }>(
    candidate: PoseCandidate | (() => void),
    options: EvaluateOptions<Result, Metadata>,
  ): Evaluated<Result>;
  dispose(): void;
}

const candidates = new WeakMap<PoseCandidate, Exported>();

function exported(record: Exported): PoseCandidate {
  const candidate = newToken();
  candidates.set(candidate, record);
  return candidate;
}

const describeRig = (nodes: readonly Object3D[]) =>
  nodes
    .slice(1)
    .map((node) => `${node.name}/${nodes.indexOf(node.parent!)}/${morphWeights(node).length}`)
    .join();

function writePose(nodes: readonly Object3D[], pose: Pose, preserveRoot = false): void {
  let at = 0;
  for (const node of nodes) {
    if (!preserveRoot || node !== nodes[0]) {
      node.position.fromArray(pose, at);
      node.quaternion.fromArray(pose, at + 3);
      node.scale.fromArray(pose, at + 7);
    }
    at += TRANSFORM_NUMBERS;
    const weights = (node as Mesh).morphTargetInfluences ?? [];
    for (let target = 0; target < weights.length; target += 1) weights[target] = pose[at++];
  }
  updateWorld(nodes[0]);
}

/** What both poses share stays bit for bit. */
function blendPoses(nodes: readonly Object3D[], from: Pose, to: Pose, t: number): Pose {
  if (t === 0 || t === 1) return t ? to : from;
  const pose = from.map((value, at) => value + (to[at] - value) * t);
  const [start, end] = [from as number[], to as number[]];
  let at = 3;
  for (const node of nodes) {
    Quaternion.slerpFlat(pose, at, start, at, end, at, t);
    at += TRANSFORM_NUMBERS + morphWeights(node).length;
  }
  return pose;
}

/** Captures, puts back and exchanges whole poses of one actor. */
export function createPresencePoseSession<Metadata extends object = object>(
  actor: PinnedActor,
): PoseSession<Metadata> {
  const nodes = nodesOf(actor.root);
  const parents = nodes.map(({ parent }) => parent);
  const rig = describeRig(nodes);
  const hasBones = pinBones(actor);
  let held: WeakMap<Token, Pose> | null = new WeakMap();

  const isCurrent = () =>
    held !== null && hasBones() && nodes.every((node, at) => !at || node.parent === parents[at]);

  function read(): Pose | undefined {
    const pose = capturePresenceLocalTransforms(nodes);
    return isCurrent() && pose.every(Number.isFinite) ? pose : undefined;
  }

  function write(pose: Pose | undefined, preserveRoot = false): boolean {
    if (!pose || !isCurrent()) return false;
    writePose(nodes, pose, preserveRoot);
    return true;
  }

  function poseOf(candidate: PoseCandidate): Pose | undefined {
    const record = candidates.get(candidate);
    return record?.rig === rig ? record.pose : undefined;
  }

  function evaluate<Result extends { status: string }>(
    candidate: PoseCandidate | (() => void),
    { commit, check, candidateMetadata }: EvaluateOptions<Result, Metadata>,
  ): Evaluated<Result> {
    const before = read();
    if (!before) return blocked("pose-session-source-changed");
    let isKept = false;
    try {
      if (typeof candidate === "function") candidate();
      else if (!write(poseOf(candidate))) return blocked("pose-candidate-rig-mismatch");
      const result = check();
      if (result.status !== "ready") return result as Evaluated<Result>;
      const pose = read();
      if (!pose) return blocked("pose-session-source-changed");
      const ready = result as Extract<Result, { status: "ready" }>;
      const proved = exported({ rig, pose, metadata: candidateMetadata?.(ready) });
      isKept = commit === true;
      return { ...ready, candidate: proved, ...(isKept && { committed: true as const }) };
    } finally {
      if (!isKept) write(before);
    }
  }

  return {
    capture() {
      const pose = read();
      if (!pose) return null;
      const token = newToken();
      held?.set(token, pose);
      return token;
    },
    restore: (token) => write(held?.get(token)),
    release: (token) => held?.delete(token) ?? false,
    canRestore: (token) => isCurrent() && held!.has(token),
    isCurrent,
    exportCandidate(token, metadata) {
      const pose = token ? held?.get(token) : read();
      return pose ? exported({ rig, pose, metadata }) : null;
    },
    metadata: (candidate) => candidates.get(candidate)?.metadata as Metadata | undefined,
    applyCandidate: (candidate, options) => write(poseOf(candidate), options?.preserveRoot),
    interpolateCandidates(from, to, t) {
      const [start, end] = [poseOf(from), poseOf(to)];
      if (!start || !end || !(t >= 0 && t <= 1)) return null;
      return exported({ rig, pose: blendPoses(nodes, start, end, t) });
    },
    evaluate,
    dispose() {
      held = null;
    },
  };
}
