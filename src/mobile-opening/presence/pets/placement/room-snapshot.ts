/** All that a search for a place depends on, as it was when the search began. */
import type { Box3, Mesh, Object3D, PerspectiveCamera } from "three";
import {
  geometryIndexSignature,
  sameIndexSignature,
} from "../../../geometry/presence-geometry-runtime.ts";
import type { PresenceContext } from "../../presence-context.ts";
import { sameStage } from "../../shown-stage.ts";

export type PlaceableContext = PresenceContext & {
  root: Object3D;
  bounds: Box3;
  camera: PerspectiveCamera;
};

export const isPlaceable = (context: PresenceContext): context is PlaceableContext =>
  Boolean(context.root && context.bounds && context.camera);

const castOf = ({ room }: PresenceContext) => JSON.stringify(room?.companions?.pets ?? []);

function cameraState(camera: PerspectiveCamera): unknown[] {
  const { position, quaternion, scale, layers } = camera;
  const matrices = [
    camera.matrix,
    camera.matrixWorld,
    camera.projectionMatrix,
    camera.projectionMatrixInverse,
  ];
  return [
    layers.mask,
    ...position,
    ...quaternion,
    ...scale,
    ...matrices.flatMap(({ elements }) => elements),
  ];
}

function nodeState(node: Object3D): unknown[] {
  const { sourceInstance, source_instance, interactionRoot } = node.userData;
  return [
    ...("geometry" in node ? geometryIndexSignature(node as Mesh) : []),
    ...[node.matrixAutoUpdate, node.matrixWorldAutoUpdate, node.visible],
    ...[sourceInstance, source_instance, interactionRoot],
    ...node.matrix.elements,
    ...node.matrixWorld.elements,
  ];
}

/** `key` names the pets that are asked for. */
export function takeRoomSnapshot(context: PlaceableContext, key: string) {
  const { root, camera, room } = context;
  const [bounds, cast] = [context.bounds.clone(), castOf(context)];
  const nodes: Object3D[] = [];
  root.traverse((node) => nodes.push(node));

  function readStates(): unknown[][] {
    root.updateWorldMatrix(true, true);
    camera.updateWorldMatrix(true, false);
    return [cameraState(camera), ...nodes.map(nodeState)];
  }

  const pinned = readStates();
  return {
    matches: (live: PresenceContext, liveKey: string) =>
      sameStage(context, live) &&
      live.room === room &&
      live.bounds?.equals(bounds) === true &&
      liveKey === key &&
      castOf(live) === cast,
    /** Neither the camera nor any node has changed. */
    isIntact: () => readStates().every((state, at) => sameIndexSignature(state, pinned[at])),
  };
}
