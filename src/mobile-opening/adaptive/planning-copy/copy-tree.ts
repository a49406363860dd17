import { Bone, Color, Group, Mesh, type Object3D, Skeleton, SkinnedMesh } from "three";
import { placeAt } from "../../../lib/game/character/character-pose.ts";
import { isMathsValue, isNumberBuffer, isRecord } from "./borrowed.ts";
import { morphsOf } from "./pose-authority.ts";

/** From each visible node to its copy, a node before its children. */
export type NodeCopies = Map<Object3D, Object3D>;

/** A resident's nodes once more, over the same geometry and materials. It is never drawn. */
export interface CopyTree {
  root: Object3D;
  nodes: NodeCopies;
  skeletons: readonly Skeleton[];
  /** Places the copy where the visible root stands. */
  syncWorld(): void;
  syncMorphs(): void;
}

function copyNodes(node: Object3D, nodes: NodeCopies): Object3D {
  const copy = node.clone(false);
  nodes.set(node, copy);
  for (const child of node.children) copy.add(copyNodes(child, nodes));
  return copy;
}

function copySkeleton({ bones, boneInverses }: Skeleton, nodes: NodeCopies): Skeleton {
  const copies = bones.map((bone) => nodes.get(bone));
  if (!copies.every((copy) => copy instanceof Bone)) {
    throw new TypeError("Planning skeleton has a foreign bone");
  }
  return new Skeleton(
    copies,
    boneInverses.map((matrix) => matrix.clone()),
  );
}

export function copyTree(visible: Object3D): CopyTree {
  const nodes: NodeCopies = new Map();
  const root = copyNodes(visible, nodes);
  const parent = new Group().add(root);
  parent.matrixAutoUpdate = false;

  // What visible meshes share, their copies share too.
  const morphs = new Map<number[], number[]>();
  const skeletons = new Map<Skeleton, Skeleton>();
  for (const [node, copy] of nodes) {
    const weights = morphsOf(node);
    if (weights && copy instanceof Mesh) {
      copy.morphTargetInfluences = morphs.get(weights) ?? [...weights];
      morphs.set(weights, copy.morphTargetInfluences);
    }
    if (node instanceof Mesh && copy instanceof Mesh) copy.material = node.material;
    if (node instanceof SkinnedMesh && copy instanceof SkinnedMesh) {
      copy.skeleton = skeletons.get(node.skeleton) ?? copySkeleton(node.skeleton, nodes);
      skeletons.set(node.skeleton, copy.skeleton);
    }
  }

  return {
    root,
    nodes,
    skeletons: [...skeletons.values()],
    syncWorld() {
      visible.parent?.updateWorldMatrix(true, false);
      if (visible.parent) parent.matrix.copy(visible.parent.matrixWorld);
      else parent.matrix.identity();
      placeAt(root, visible);
      parent.updateMatrixWorld(true);
    },
    syncMorphs() {
      for (const [node, copy] of nodes) {
        const weights = morphsOf(node);
        if (weights && copy instanceof Mesh) {
          (copy.morphTargetInfluences ??= []).splice(0, Infinity, ...weights);
        }
      }
    },
  };
}

/** Only plain facts cross into the sandbox: functions and instances of classes are dropped. */
export function cloneData<Value>(value: Value, nodes: ReadonlyMap<unknown, Object3D>): Value {
  const copies = new Map<unknown, unknown>(nodes);
  const copy = (item: unknown): unknown => {
    if (!isRecord(item)) return typeof item === "function" ? undefined : item;
    if (copies.has(item)) return copies.get(item);
    const keep = <Made>(made: Made) => {
      copies.set(item, made);
      return made;
    };
    if (isMathsValue(item) || item instanceof Color) return keep(item.clone());
    if (isNumberBuffer(item)) return keep(item.slice());
    if (item instanceof Map) {
      const map = keep(new Map());
      for (const [key, entry] of item) map.set(nodes.get(key) ?? key, copy(entry));
      return map;
    }
    if (Array.isArray(item)) {
      const list = keep<unknown[]>([]);
      for (const entry of item) list.push(copy(entry));
      return list;
    }
    if (![Object.prototype, null].includes(Object.getPrototypeOf(item))) return undefined;
    const record = keep({});
    for (const [key, field] of Object.entries(item)) {
      const made = copy(field);
      if (made !== undefined) Reflect.set(record, key, made);
    }
    return record;
  };
  return copy(value) as Value;
}
