/** Where rays meet a body as it is posed now. */
import {
  Box3,
  BufferAttribute,
  BufferGeometry,
  type Intersection,
  Mesh,
  type Object3D,
  type Raycaster,
  SkinnedMesh,
  Sphere,
  Vector3,
} from "three";
import { updateWorld } from "./rig-space.ts";

/** The skin as it is posed now. A skinned mesh's own ray test poses each vertex once per triangle. */
function posedCopy(mesh: SkinnedMesh): Mesh {
  const { index, groups, drawRange, attributes } = mesh.geometry;
  const posed = new Float32Array(3 * attributes.position.count);
  const vertex = new Vector3();
  for (let at = 0; at < attributes.position.count; at += 1)
    mesh.getVertexPosition(at, vertex).toArray(posed, 3 * at);
  const geometry = Object.assign(new BufferGeometry(), { index, groups, drawRange });
  geometry.setAttribute("position", new BufferAttribute(posed, 3));
  geometry.computeBoundingBox();
  geometry.boundingSphere = geometry.boundingBox!.getBoundingSphere(new Sphere());
  const copy = new Mesh(geometry, mesh.material);
  copy.matrixWorld = mesh.matrixWorld;
  return copy;
}

/**
 * Answers all hits along a ray, the nearest first. The skin is posed once, for the first ray that passes
 * within `reach` of the box around the joints; metres. So this holds for as long as the body stands still.
 */
export function bodyRays(body: Object3D, reach: number): (ray: Raycaster) => Intersection[] {
  updateWorld(body);
  const [near, joint] = [new Box3(), new Vector3()];
  body.traverse(({ type, matrixWorld }) => {
    if (type === "Bone") near.expandByPoint(joint.setFromMatrixPosition(matrixWorld));
  });
  const hasJoints = !near.isEmpty();
  near.expandByScalar(reach);
  let parts: Object3D[] | undefined;
  function pose() {
    const posed: Object3D[] = [];
    body.traverseVisible((node) => {
      posed.push(node instanceof SkinnedMesh ? posedCopy(node) : node);
    });
    return posed;
  }
  return (ray) => {
    if (hasJoints && !ray.ray.intersectsBox(near)) return [];
    parts ??= pose();
    return ray.intersectObjects(parts, false);
  };
}
