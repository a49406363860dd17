import { type Mesh, type Object3D, Vector3 } from "three";

/** Where the water ends, as it is drawn. */
export function landing(scene: Object3D): Vector3 | undefined {
  const stream = scene.getObjectByName("presence-watering-stream");
  if (!stream?.visible) return undefined;
  const { position } = (stream.children[0] as Mesh).geometry.attributes;
  return new Vector3().fromBufferAttribute(position, position.count - 1);
}
