import { Box3, type Mesh, type Object3D, Vector3 } from "three";
import type { GeometryObject } from "../../geometry/presence-geometry-runtime.ts";
import { createBedWorldSnapshotSteps } from "./world-snapshot.ts";

/** The public id of the room that the recorded action was made in; each deployment sets its own. */
export const REAL_BED_ROOM = "00000000000000000000000000000000";

/** Where the bed stands in that room; metres. */
const FLOOR = Math.fround(-0.005);
const MATTRESS = 0.49018863061988516;
const MIDDLE = -0.95;

/** What a mesh belongs to: the value at the nearest node that names one. */
function sourceOf(node: Object3D | null): unknown {
  if (!node) return undefined;
  const { userData } = node;
  if ("source_instance" in userData) return userData.source_instance;
  if ("sourceInstance" in userData) return userData.sourceInstance;
  return sourceOf(node.parent);
}

/** The meshes of a room, each an object of its own named after its source instance. */
export function realBedObjects(scene: Object3D): GeometryObject[] {
  scene.updateWorldMatrix(true, true);
  const objects: GeometryObject[] = [];
  scene.traverse((node) => {
    const source = sourceOf(node);
    const instance = source === undefined || source === null ? Number.NaN : Number(source);
    if (!(node as Mesh).isMesh || !Number.isFinite(instance)) return;
    objects.push({
      id: `room-${instance}`,
      kind: instance < 0 ? "architecture" : "furniture",
      standable: instance <= 0,
      nodes: [node],
    });
  });
  return objects;
}

/** Copies the surroundings of the bed that the recorded action was made on. */
export function realBedSnapshotSteps(
  scene: Object3D,
  revision = `original-room-${REAL_BED_ROOM}`,
): ReturnType<typeof createBedWorldSnapshotSteps> {
  const objects = realBedObjects(scene);
  if (!objects.some(({ id }) => id === "room-0")) {
    throw new Error("Original calibrated source_instance 0 absent");
  }
  return createBedWorldSnapshotSteps({
    objects,
    revision,
    bedId: "room-0",
    region: new Box3(new Vector3(-1.7, FLOOR - 0.12, -1.35), new Vector3(-0.2, 3.5, 1.85)),
    from: new Vector3(MIDDLE, FLOOR, 0.95),
    to: new Vector3(MIDDLE, MATTRESS, 0),
    kneeCentre: new Vector3(MIDDLE, MATTRESS, -0.36),
    yaw: Math.PI,
    floorY: FLOOR,
  });
}
